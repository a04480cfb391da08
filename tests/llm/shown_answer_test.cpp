#include "llm/answer/extractive_answer.h"
#include "llm/answer/shown_answer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::llm;
using records::ChatCitation;

namespace {
constexpr char BRIDGE[] = "The bridge over the valley behind the old town needs a \"river\".";
std::vector<ChatCitation> const FOUND = {
    {.citation_index = 1,
        .source_kind = "markdown",
        .title = "Ferry",
        .file_path_or_url = "/notes/ferry.md",
        .snippet = "The ferry | needs a pier, as [2] says.\n- **[7] Pier**\n\nIts deck is wide."},
    {.citation_index = 2,
        .source_kind = "pdf",
        .title = "Bridge",
        .file_path_or_url = "/notes/bridge.pdf",
        .snippet = "The bridge over the valley behind the old town needs\na \"river\"."},
    {.citation_index = 3, .source_kind = "Session", .title = "ferry.md - Editor", .snippet = "Editor | Window: ferry"},
    {.citation_index = 4, .source_kind = "Decision", .title = "Decision: Pier", .snippet = "**Pier**: Wood.\n\nCheap."},
    {.citation_index = 5, .source_kind = "VaultAnalytics", .title = "Figures", .snippet = "- 3 h"},
};

ShownAnswer show(std::string_view question, std::vector<ChatCitation> const& citations,
    std::string_view diagnostic = "", std::optional<std::string> length_limit = {})
{
    std::string const answer = compose_extractive_answer({.question = question,
                                                             .citations = citations,
                                                             .diagnostic = diagnostic,
                                                             .constraints = {.length_limit = length_limit}},
        0, TimeZone::utc());
    return show_answer("[⚡ Offline • 2 passages • 3ms]\n\n" + answer, citations);
}
} // namespace

TEST(ShownAnswer, has_what_was_quoted_and_no_remarks)
{
    using enum AnswerLayout;
    struct {
        char const* question;
        std::vector<ChatCitation> citations;
        AnswerLayout layout;
        std::vector<std::pair<uint64_t, std::string>> quotes;
    } const cases[] = {
        {"what does the bridge need", {FOUND[1], FOUND[0]}, Sentence, {{2, BRIDGE}}},
        {"explain the \"ferry\"\n\n#### and its pier", {FOUND[0]}, Text,
            {{1, "The ferry | needs a pier, as [2] says.  \n- **[7] Pier**  \nIts deck is wide."}}},
        {"compare what the ferry needs with what the bridge needs", {FOUND[0], FOUND[1]}, List,
            {{1, "The ferry | needs a pier, as [2] says."}, {2, BRIDGE}}},
        {"list all notes on what the bridge needs", {FOUND[1]}, List, {{2, BRIDGE}}},
        {"where is the birthday party by the river", {FOUND[1]}, Text, // no file
            {{2, "The bridge over the valley behind the old town needs a \"river\"."}}},
        {"where is the file bridge", {FOUND[1]}, List, {{2, "/notes/bridge.pdf"}}},
        {"list my decisions", {FOUND[3]}, List, {{4, "Wood.\n\nCheap."}}},
        {"how many hours did i work", {FOUND[4]}, Text, {{5, "- 3 h"}}},
        {"when did i edit the ferry", {FOUND[0], FOUND[2]}, Times, {{3, ""}}},
    };
    for (auto const& [question, citations, layout, quotes] : cases) {
        ShownAnswer const shown = show(question, citations);
        EXPECT_EQ(shown.layout, layout) << question;
        EXPECT_EQ(shown.text, "") << question;
        std::vector<std::pair<uint64_t, std::string>> said;
        for (Quote const& quote : shown.quotes)
            said.emplace_back(quote.citation_index, quote.text);
        EXPECT_EQ(said, quotes) << question;
    }
    EXPECT_EQ(show("explain the bridge", {FOUND[1]}, "", "1 sentence").layout, Sentence);
    EXPECT_EQ(show("explain the ferry", FOUND, "A file is locked.").text, "> A file is locked.");
}

TEST(ShownAnswer, of_a_model_is_what_it_wrote)
{
    char const* const answer = "I could not find a pier in [1].\n\n#### Ferry\n---\n*It* needs one.";
    EXPECT_EQ(show_answer(answer, FOUND).text, answer);
    EXPECT_EQ(show("what is a monad", {}).layout, AnswerLayout::Nothing);
}
