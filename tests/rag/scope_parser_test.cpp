#include "base/text.h"
#include "rag/query/document_references.h"
#include "rag/query/named_dates.h"
#include "rag/query/quoted_phrases.h"
#include "rag/query/scope_parser.h"
#include "rag/query/scope_tokens.h"
#include "rag/query/time_window.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::rag;

using Texts = std::vector<std::string>;
using Views = std::vector<std::string_view>;

namespace {
TimeZone const BERLIN = TimeZone::named("Europe/Berlin").value();
int64_t const NOW = BERLIN.ms({2026, 7, 15, 14, 30}); // a Wednesday
int64_t const TODAY = BERLIN.ms({2026, 7, 15});

ScopeDirectives parse(std::string_view question)
{
    return parse_scope_directives(question, NOW, BERLIN);
}
} // namespace

TEST(ScopeTokens, keep_quoted_titles_whole_and_tell_apostrophes_from_quotes)
{
    std::pair<char const*, Views> const cases[] = {
        {"a  b\u00a0c", {"a", "b", "c"}},
        {R"(say "two words" now)", {"say", R"("two words")", "now"}},
        {R"(5" screen)", {"5\"", "screen"}},
        {R"(@doc:"My Plan" x)", {R"(@doc:"My Plan")", "x"}},
        {"don't stop the users' guide", {"don't", "stop", "the", "users'", "guide"}},
        {"@doc:'the users' guide' now", {"@doc:'the users' guide'", "now"}},
        {"@doc:'the users' @docs 'x y'", {"@doc:'the users'", "@docs", "'x y'"}},
        {"@file:'it isn't here' x", {"@file:'it isn't here'", "x"}},
        {R"("a "b c" d" e)", {R"("a "b c" d")", "e"}},
        {R"(@docs,@code a,b)", {"@docs", "@code", "a,b"}},
        {R"(x,("@docs" y)", {"x", R"(("@docs")", "y"}},
    };
    for (auto const& [question, tokens] : cases)
        EXPECT_EQ(scope_token_split(question), tokens) << question;
    EXPECT_EQ(normalize_scope_token(R"(("@doc:x",))"), "@doc:x");
    EXPECT_EQ(normalize_scope_token(R"("plain")"), R"("plain")");
    EXPECT_EQ(clean_scope_value(" 'My Plan'. "), "My Plan");
    EXPECT_EQ(clean_scope_value("'half open),"), "half open");
}

TEST(QuotedPhrases, open_only_where_a_quotation_can)
{
    std::pair<char const*, Views> const cases[] = {
        {"the 'first one', and \u201csecond one\u201d", {"first one", "second one"}},
        {"don't say users' guide", {}},
        {R"(see "a "b" c" here)", {R"(a "b" c)"}},
        {"an \"open one", {}},
        {"'it isn't so'", {"it isn't so"}},
        {"\" \"", {}},
    };
    for (auto const& [text, phrases] : cases)
        EXPECT_EQ(extract_quoted_phrases(text), phrases) << text;
}

TEST(ScopeParser, reads_directives_and_leaves_the_question)
{
    auto const with = [](std::string query, auto const& change) {
        ScopeDirectives scope;
        scope.clean_query = std::move(query);
        change(scope);
        return scope;
    };
    std::pair<std::string, ScopeDirectives> const cases[] = {
        {"", with("", [](auto&) {})},
        {"  what   is it ", with("what is it", [](auto&) {})},
        {"@Today what did I do", with("what did I do", [](auto& s) { s.start_ms = TODAY; })},
        {"@todaywhat did I do", with("what did I do", [](auto& s) { s.start_ms = TODAY; })},
        {"@yesterday: x", with("x", [](auto& s) { s.start_ms = TODAY - DAY_MS, s.end_ms = TODAY; })},
        {"@yesterday @week x", with("x", [](auto& s) { s.start_ms = TODAY - 7 * DAY_MS; })},
        {"@doc:\"My Plan\" why", with("why", [](auto& s) { s.doc_scopes = {"My Plan"}; })},
        {"@doc: \"My Plan\" why", with("why", [](auto& s) { s.doc_scopes = {"My Plan"}; })},
        {"@doc: summary", with("summary", [](auto&) {})},
        {"@docs,@code compare", with("compare", [](auto& s) { s.docs_only = s.code_only = true; })},
        {"@workspace D:\\src\\x go",
            with("go", [](auto& s) { s.current_workspace = true, s.workspace_scopes = {"D:\\src\\x"}; })},
        {"@workspace notes", with("notes", [](auto& s) { s.current_workspace = true; })},
        {"@workspace: notes @branch: main",
            with("", [](auto& s) { s.workspace_scopes = {"notes"}, s.branch_scopes = {"main"}; })},
        {"notes in C:\\work", with("notes", [](auto& s) { s.workspace_scopes = {"C:\\work"}; })},
        {"see https://a.org/b", with("see https://a.org/b", [](auto&) {})},
        {"@branch feature-x", with("", [](auto& s) { s.branch_scopes = {"feature-x"}; })},
        {"fix it @branch", with("fix it", [](auto&) {})},
        {"@active:'My Title' of 'My Title'",
            with("of 'My Title'", [](auto& s) { s.active_window = true, s.doc_scopes = {"My Title"}; })},
        {"the 'abcd' key", with("the 'abcd' key", [](auto&) {})},
        {"@act @colleague", with("@act @colleague", [](auto&) {})},
        {"@project:alpha, @file:a.rs?",
            with("", [](auto& s) { s.project_scopes = {"alpha"}, s.file_scopes = {"a.rs"}; })},
        {"read notes.md earlier today",
            with("read notes.md earlier today",
                [](auto& s) { s.doc_scopes = {"notes.md"}, s.start_ms = TODAY, s.end_ms = NOW; })},
    };
    for (auto const& [question, expected] : cases)
        EXPECT_EQ(parse(question), expected) << question << " | " << parse(question).clean_query;
    auto const knows = [](std::string_view folder) { return folder == "/home/ann"; };
    EXPECT_EQ(parse_scope_directives("notes in /home/ann", NOW, BERLIN, knows).workspace_scopes, Texts {"/home/ann"});
    EXPECT_EQ(
        parse_scope_directives("how does /v1/clip work", NOW, BERLIN, knows).clean_query, "how does /v1/clip work");
}

TEST(DocumentReferences, are_file_names_or_one_title)
{
    std::pair<char const*, Texts> const cases[] = {
        {"Compare Budget Plan Q3.xlsx with the forecast", {"Budget Plan Q3.xlsx"}},
        {"compare budget plan.xlsx", {"plan.xlsx"}},
        {"open notes.md and tasks.txt, then Notes.MD", {"notes.md", "tasks.txt"}},
        {"see http://x.org/a.pdf www.b.org/c.pdf d@e.org.md 2024.pdf archive.tar.gz", {}},
        {"what is this paper about", {}},
        {"summarize this", {}},
        {"notes in the paper Deep Residual Learning for Image Recognition",
            {"Deep Residual Learning for Image Recognition"}},
        {"findings about Raft Consensus for storage", {"Raft Consensus"}},
        {"in the paper Attention Is All", {"Attention"}},
        {"notes about the weather", {}},
        {"notes in Sprint planning", {}},
        {"notes in ProjectX planning", {"ProjectX"}},
        {"what is said in the document \"the long one\"?", {"the long one"}},
        {"in the paper Scaling Laws. Nothing Else", {"Scaling Laws"}},
    };
    for (auto const& [question, references] : cases)
        EXPECT_EQ(infer_doc_scopes(question), references) << question;
}

TEST(TimeWindow, finds_the_time_a_question_speaks_of)
{
    struct Case {
        char const* question;
        char const* label; // nothing when no time is meant
        int64_t start;
        int64_t end;
        bool long_horizon;
    };
    Case const cases[] = {
        {"", nullptr, 0, 0, false},
        {"yesterday, recently, in the past week", nullptr, 0, 0, false},
        {"past 3 months or 400 days ago", nullptr, 0, 0, false},
        {"a couple of weeks ago, 3 days ago", "couple of weeks ago", NOW - 21 * DAY_MS, NOW - 7 * DAY_MS, true},
        {"2 hours ago or 3 days ago", "2 hours ago", NOW - 3 * HOUR_MS, NOW - HOUR_MS, false},
        {"A day ago", "1 days ago", NOW - 2 * DAY_MS, NOW, false},
        {"three days ago", "3 days ago", NOW - 4 * DAY_MS, NOW - 2 * DAY_MS, true},
        {"two months ago", "2 months ago", NOW - 70 * DAY_MS, NOW - 50 * DAY_MS, true},
        {"past 6 days", "past 6 days", NOW - 6 * DAY_MS, NOW, false},
        {"the last 2 weeks", "last 2 weeks", NOW - 14 * DAY_MS, NOW, true},
        {" Last FRIDAY ", "last friday", TODAY - 5 * DAY_MS, TODAY - 4 * DAY_MS, true},
        {"last wed", "last wed", TODAY - 7 * DAY_MS, TODAY - 6 * DAY_MS, true},
        {"last week's notes", "last week", TODAY - 14 * DAY_MS, TODAY - DAY_MS, true},
        {"last month", "last month", BERLIN.ms({2026, 6, 1}), BERLIN.ms({2026, 7, 1}), true},
        {"this quarterly plan", "this quarter", BERLIN.ms({2026, 7, 1}), NOW, true},
        {"before lunch", "before lunch", TODAY + 5 * HOUR_MS, TODAY + 13 * HOUR_MS, false},
        {"this afternoon", "this afternoon", TODAY + 12 * HOUR_MS, NOW, false},
    };
    for (Case const& one : cases) {
        TemporalWindow const expected =
            one.label ? TemporalWindow {one.start, one.end, one.label, one.long_horizon} : TemporalWindow {};
        EXPECT_EQ(parse_temporal_window(one.question, NOW, BERLIN), expected) << one.question;
    }
    int64_t const january = BERLIN.ms({2026, 1, 20});
    EXPECT_EQ(parse_temporal_window("last month", january, BERLIN).start_ms, BERLIN.ms({2025, 12, 1}));
}

TEST(NamedDates, reach_from_the_first_to_the_last_day_that_a_text_names)
{
    struct Case {
        char const* text;
        CivilTime first;
        CivilTime end; // after the last
        char const* rest = "";
    };
    Case const cases[] = {
        {"2026-06-14 to 2026-06-20", {2026, 6, 14}, {2026, 6, 21}},
        {"roof 2026-06", {2026, 6, 1}, {2026, 7, 1}, "roof"},
        {"from 14 to 20 june", {2026, 6, 14}, {2026, 6, 21}},
        {"june 14-20", {2026, 6, 14}, {2026, 6, 21}},
        {"14.6. bis 20.6.", {2026, 6, 14}, {2026, 6, 21}},
        {"december 2025", {2025, 12, 1}, {2026, 1, 1}},
        {"the roof in december", {2025, 12, 1}, {2026, 1, 1}, "the roof"},
        {"28 december to 3 january", {2025, 12, 28}, {2026, 1, 4}},
        {"28 to 3 january", {2025, 12, 28}, {2026, 1, 4}},
        {"3 march to 10 april 2024", {2024, 3, 3}, {2024, 4, 11}},
        {"between christmas and new year", {2025, 12, 25}, {2026, 1, 1}},
        {"since christmas", {2025, 12, 25}, {2026, 7, 15, 14, 30}},
        {"after 12 july", {2026, 7, 13}, {2026, 7, 15, 14, 30}},
        {"choir december", {2025, 12, 1}, {2026, 1, 1}, "choir"},
        {"last week", {2026, 7, 6}, {2026, 7, 13}},
        {"this month", {2026, 7, 1}, {2026, 8, 1}},
    };
    for (Case const& one : cases) {
        auto const named = named_dates(one.text, NOW, BERLIN);
        ASSERT_TRUE(named) << one.text;
        EXPECT_EQ(named->start_ms, BERLIN.ms(one.first)) << one.text;
        EXPECT_EQ(named->end_ms, BERLIN.ms(one.end)) << one.text;
        EXPECT_EQ(text::collapse_white_space(named->rest), one.rest) << one.text;
    }
    for (char const* const text : {"the christmas party", "it may rain", "chapter 14 to 20", "accounts-2025-26.md"})
        EXPECT_FALSE(named_dates(text, NOW, BERLIN)) << text;
}
