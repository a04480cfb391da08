#include "storage/search/query_terms.h"

#include "base/text.h"
#include "storage/search/snippet.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage::documents;
using testing::ElementsAre;

TEST(QueryTerms, keywords_carry_the_meaning)
{
    struct Case {
        std::string_view text;
        std::string_view keywords;
    };
    Case const cases[] = {
        {"Where is the config file for the auth-service?", "config auth service"},
        {"who is it", "it"},
        {"who are you", "who are you"},
        {"C# and c++ (or F#)", "c# c++ f#"},
        {".rs in src/main.rs", "rs src main"},
        {"my/file.md", "my file md"},
        {"a b c d e f g h i j k l m n o", "b c d e f g h i j k l m"},
        {"!?", ""},
    };
    for (auto const& [text, keywords] : cases)
        EXPECT_EQ(text::join(query_keywords(text), " "), keywords) << text;
    EXPECT_THAT(query_keywords("who are you", false), testing::IsEmpty());
}

TEST(QueryTerms, every_question_becomes_quoted_terms)
{
    struct Case {
        std::string_view question;
        std::string_view expression;
    };
    Case const cases[] = {
        {"release notes of gpt4", R"("release"* AND "notes"* AND ("gpt4"* OR ("gpt"* AND "4")))"},
        {"gpt 4", R"(("gpt4"* OR ("gpt"* AND "4")))"},
        {"auth-service", R"(("auth-service"* OR ("auth"* AND "service"*)))"}, {"find .pdf", R"(".pdf"*)"},
        {"\"config.yaml\" \"release notes\"", R"(("config.yaml" OR "config.yaml.") AND "release notes")"},
        {"src/main.rs:12", R"("src"* AND ("main.rs"* OR ("main"* AND "rs"*)) AND "12"*)"},
        {"x OR NEAR(a\"b) -c* ^d", ""}, // whatever it gives, nothing outside quotes comes from the question
    };
    for (auto const& [question, expression] : cases) {
        std::string const found = fts_and_expression(question).value_or("");
        EXPECT_TRUE(expression.empty() || found == expression) << question << ": " << found;
        std::string outside;
        bool inside = false;
        for (char c : found) {
            inside ^= c == '"';
            outside += inside || c == '"' ? "" : std::string(1, c);
        }
        for (std::string_view allowed : {"AND", "OR", "(", ")", "*", " "})
            outside = text::replace_all(outside, allowed, "");
        EXPECT_EQ(outside, "") << found;
    }
    EXPECT_EQ(fts_and_expression(" ?! "), std::nullopt);
    EXPECT_EQ(fts_or_expression("budget"), std::nullopt);
    EXPECT_THAT(fts_word_terms("database migrations", 2, 3), ElementsAre("\"databa\"*", "\"migr\"*"));
}

TEST(QueryTerms, a_whole_word_may_end_a_sentence_but_not_go_on)
{
    for (std::string_view text : {"the api.", "api, then", "(api)", "api", "apis api"})
        EXPECT_TRUE(contains_whole_word(text, "api")) << text;
    for (std::string_view text : {"apis", "my_api", "api.v2", "éapi", "api-x", ""})
        EXPECT_FALSE(contains_whole_word(text, "api")) << text;
}

TEST(QueryTerms, a_search_without_the_index_takes_names_as_they_stand)
{
    EXPECT_THAT(like_search_terms("“the My_File report”"), ElementsAre("the my_file report", "my_file", "report"));
    EXPECT_EQ(like_pattern(" 50%_A\\ "), "%50\\%\\_a\\\\%");
}

TEST(Snippet, shows_the_place_of_the_match_in_a_long_text)
{
    EXPECT_EQ(build_highlighted_snippet("  Our Database holds data.  ", "data database"),
        "Our <b>Database</b> holds <b>data</b>.");
    std::string text;
    for (int i = 0; i < 1000; ++i)
        text += i == 500 ? "needle " : "ü ";
    std::string const snippet = build_highlighted_snippet(text, "needle?");
    EXPECT_EQ(text::char_len(snippet), 3 + 419 + 7 + 3); // one character went to begin with a whole word
    EXPECT_THAT(snippet,
        testing::AllOf(testing::StartsWith("...ü "), testing::HasSubstr("<b>needle</b>"), testing::EndsWith("...")));
    EXPECT_EQ(build_highlighted_snippet(" ", "x"), "");
}
