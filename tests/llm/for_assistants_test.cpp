#include "llm/answer/for_assistants.h"

#include "support/repeated.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::llm;
using ::testing::ElementsAre;
using ::testing::StartsWith;

namespace {
constexpr int64_t NOON = 1'770'120'000'000; // 2026-02-03

records::ChatCitation passage(uint64_t index, std::string kind, std::string title, std::string path, std::string text)
{
    return {.citation_index = index,
        .source_kind = std::move(kind),
        .title = std::move(title),
        .file_path_or_url = std::move(path),
        .snippet = std::move(text),
        .timestamp_ms = NOON};
}

std::vector<std::string> written(std::string_view question, std::vector<records::ChatCitation> const& passages)
{
    return write_for_assistants(storage::question_words(question), passages, TimeZone::utc());
}
} // namespace

TEST(ForAssistants, tell_nothing_twice)
{
    auto window = passage(3, "Session", "firefox - Slate prices", "https://slate.example", "firefox | Window: …");
    auto again = window;
    again.citation_index = 4;
    again.timestamp_ms += DAY_MS;
    auto letter =
        passage(1, "Email", "Slate roof", "/home/ann/a.eml", "Subject: Slate roof\nIt costs 90 a square metre.");
    letter.locator_label = "Section";
    auto more = passage(2, "Email", "Slate roof", "/home/ann/a.eml", "It costs 90 a square metre.\nIda");
    more.locator_label = "Page 2";
    EXPECT_THAT(written("slate roof", {letter, more, window, again}),
        ElementsAre("[1] (2026-02-03) /home/ann/a.eml\nSubject: Slate roof\nIt costs 90 a square metre.",
            "[2] in [1] (Page 2)\nIda",
            "[3] firefox - Slate prices (2026-02-03 12:00, 2026-02-04 12:00) https://slate.example"));
}

TEST(ForAssistants, get_the_nearest_passages_whole_and_of_others_what_says_most)
{
    std::string const filling = test::repeated("Words that say nothing. ", 30);
    auto const near = passage(1, "Markdown", "Roof", "/a", filling + "The slate roof of the chapel costs 90.");
    auto second = near;
    second.file_path_or_url = "/b";
    auto far = passage(3, "Markdown", "Boat", "/c", filling + "The roof of a boat. " + filling);
    far.chunk_id = "c#7";
    std::vector<std::string> const texts = written("slate roof chapel", {near, second, far});
    EXPECT_THAT(texts[1], testing::EndsWith(near.snippet));
    EXPECT_THAT(texts[2], StartsWith("[3] (2026-02-03, from_chunk 7) /c\nThe roof of a boat. Words"));
    EXPECT_LT(texts[2].size(), 250u);
}
