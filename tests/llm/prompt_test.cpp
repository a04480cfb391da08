#include "llm/prompt/fit.h"

#include "base/text.h"
#include "llm/prompt/texts.h"
#include "llm/prompt/token_estimate.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::llm;
using records::ChatCitation;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {
constexpr std::string_view NOTHING = "No direct citations were found in the local vault for this query.\n";

ChatCitation passage(uint64_t index, float score, std::string artifact, std::string snippet = "It ends in June.")
{
    return {.citation_index = index,
        .source_kind = "Document",
        .title = "t" + std::to_string(index),
        .file_path_or_url = "/p",
        .snippet = std::move(snippet),
        .score = score,
        .artifact_id = std::move(artifact)};
}

// The numbers of the passages in the order in which the model reads them.
std::string order_of(std::string const& prompt)
{
    std::string order;
    for (std::string_view const line :
        text::lines(std::string_view(prompt).substr(prompt.find("=== GROUNDED LOCAL MEMORY CITATIONS ===\n")))) {
        if (line.starts_with('['))
            order += line.substr(1, line.find(']') - 1);
    }
    return order;
}
} // namespace

TEST(SystemPrompt, says_what_the_question_is_after)
{
    ChatCitation const document = passage(1, 1, "a");
    ChatCitation decision = document;
    decision.source_kind = "decision";
    struct Case {
        char const* question;
        std::vector<ChatCitation> citations;
        rag::TaskArchetype archetype;
        std::string block;
    };
    using enum rag::TaskArchetype;
    std::vector<Case> const cases = {
        {"list decisions", {document}, DirectLookup, prompt::NO_DECISIONS},
        {"list decisions", {decision}, DirectLookup, prompt::DECISIONS},
        {"what files did I edit", {document}, DirectLookup, prompt::NO_CODE_EDITS},
        {"describe the architecture", {document}, DirectLookup, prompt::WORKSPACE},
        {"when does it end", {document, document, document}, DirectLookup, "Active Document Title: t1\n"},
        {"when does it end", {document}, Comparison, prompt::MULTI_DOCUMENT},
        {"when does it end", {document, passage(2, 1, "b")}, DirectLookup, prompt::MULTI_DOCUMENT},
    };
    for (Case const& c : cases) {
        PromptInputs const inputs {.question = c.question, .classification = {.archetype = c.archetype}};
        EXPECT_THAT(system_prompt_unbudgeted(inputs, c.citations), HasSubstr(c.block)) << c.question;
    }
}

TEST(SystemPrompt, ends_at_once_where_a_scope_found_nothing)
{
    PromptInputs inputs {.question = "@active what is this", .asks_for_active_window = true, .zone = TimeZone::utc()};
    EXPECT_THAT(system_prompt_unbudgeted(inputs, {}),
        AllOf(HasSubstr("Active window scope (@active) was requested"), EndsWith("fabricate results.\n")));
    inputs.diagnostic = "No such branch.";
    EXPECT_THAT(system_prompt_within_budget(inputs, {}, 0), HasSubstr("===\nNo such branch.\n"));

    inputs = {.question = "why", .diagnostic = "  ", .now_ms = 1'735'650'300'000, .zone = TimeZone::utc()};
    std::string const prompt = system_prompt_unbudgeted(inputs, {});
    EXPECT_THAT(prompt, EndsWith("Tuesday, December 31, 2024, 01:05 PM (UTC+00:00)\n\n" + std::string(NOTHING)));
}

TEST(SystemPrompt, constraints_hold_even_without_a_question)
{
    PromptInputs inputs {.question = " ", .classification = {.format = rag::AnswerFormat::MarkdownTable}};
    EXPECT_THAT(system_prompt_unbudgeted(inputs, {}), Not(HasSubstr("SCAFFOLD")));
    inputs.constraints.output_format = rag::AnswerFormat::Unspecified;
    inputs.constraints.exclusions = {"prices", "names"};
    EXPECT_THAT(system_prompt_unbudgeted(inputs, {}),
        HasSubstr("clean Markdown table.\n=== ACTIVE CONVERSATION CONSTRAINTS ===\n- Output Format: auto\n"
                  "- Exclude / Do NOT include: prices; names\n\nCurrent Date"));
}

TEST(SystemPrompt, the_best_passages_stand_at_both_ends_and_all_tell_their_dates)
{
    std::vector<ChatCitation> citations;
    for (uint64_t i = 1; i <= 10; ++i)
        citations.push_back(passage(i, 1 - float(i) / 20, "d" + std::to_string(i)));
    PromptInputs const inputs {.question = "q", .zone = TimeZone::utc()};
    EXPECT_EQ(order_of(system_prompt_within_budget(inputs, std::span(citations).first(6), 0)), "135642");
    EXPECT_EQ(order_of(system_prompt_within_budget(inputs, citations, 0)), "13578642"); // eight, whatever the budget

    ChatCitation const marked {.citation_index = 1,
        .source_kind = " Pdf ",
        .title = "t",
        .locator_label = "NO-LOCATOR",
        .snippet = "a <b>word</b>\r\n\n\n\n\nend ",
        .timestamp_ms = 1'735'650'300'000};
    EXPECT_THAT(system_prompt_within_budget(inputs, std::vector {marked}, 9000),
        HasSubstr("\n[1] t (Pdf, 2024-12-31)\na word\n\nend\n=== END"));
}

TEST(PromptFitting, leaves_room_for_the_answer)
{
    std::vector<ChatCitation> const long_ones(8, passage(1, 1, "a", std::string(3000, 'x') + " end"));
    std::string const question = "Compare the leases";
    std::vector<ChatTurn> const talk = {{"user", std::string(1200, 'a')}, {"assistant", std::string(1200, 'b')},
        {"user", std::string(1200, 'c')}, {"assistant", "d"}, {"user", question}};
    PromptInputs inputs {.question = question, .classification = {.archetype = rag::TaskArchetype::Comparison}};

    FittedPrompt const roomy = fit_prompt_to_context(inputs, long_ones, talk, 1500, 16384);
    EXPECT_EQ(roomy.turns, talk);
    EXPECT_EQ(roomy.answer_token_cap, 1500);
    FittedPrompt const tight = fit_prompt_to_context(inputs, long_ones, talk, 1500, 4096);
    EXPECT_FALSE(tight.overflow);
    EXPECT_LE(tight.prompt_tokens + tight.answer_token_cap, 4096);
    EXPECT_EQ(tight.turns.back().content, question);
    EXPECT_TRUE(fit_prompt_to_context(inputs, long_ones, {}, 1500, 500).overflow);

    struct Case {
        uint32_t max_tokens;
        rag::AnswerStyle style;
        uint32_t cap;
    };
    for (Case const c : {Case {0, rag::AnswerStyle::Standard, 1024}, Case {0, rag::AnswerStyle::Concise, 384},
             Case {50, rag::AnswerStyle::Standard, 128}, Case {10'000, rag::AnswerStyle::Standard, 4096}}) {
        inputs.classification.style = c.style;
        EXPECT_EQ(fit_prompt_to_context(inputs, {}, {}, c.max_tokens, 32768).answer_token_cap, c.cap);
    }
}

TEST(Conversation, is_told_as_models_want_it)
{
    EXPECT_EQ(normalize_chat_history({{"assistant", "A"}, {"user", "Q"}, {" User ", "Q "}, {"user", "R"},
                  {"system", "x"}, {"assistant", "S"}, {"assistant", " "}}),
        (std::vector<ChatTurn> {{"user", "Q\n\nR"}, {"assistant", "S"}}));

    std::vector<records::ChatMessage> history(30, {.role = "user", .content = std::string(900, 'x')});
    for (size_t i = 1; i < history.size(); i += 2)
        history[i].role = "assistant";
    history[29].content = "### ⚠️ Scoped Retrieval Returned 0 Results (Fail-Closed)";
    auto const turns = select_history_turns(history, "And now?", {4096, 100, true});
    ASSERT_EQ(turns.size(), 5); // of a quarter of the window
    EXPECT_EQ(turns[3].content, "[Prior query had no matching vault records.]");
    EXPECT_EQ(turns[4], (ChatTurn {"user", "And now?"}));
}

TEST(TokenEstimate, cuts_at_characters_and_words)
{
    EXPECT_EQ(estimate_tokens("ab cd"), 2);
    EXPECT_EQ(estimate_tokens("{} () [];"), 7); // marks are tokens of their own
    EXPECT_EQ(truncate_snippet("öffnung am Montag", 12), "öffnung am...");
    EXPECT_EQ(truncate_snippet("a öööööööööö", 8), "a öööööö...");
    EXPECT_EQ(truncate_snippet("öööö", 4), "öööö");
}
