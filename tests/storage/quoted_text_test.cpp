#include "storage/search/quoted_text.h"

#include "base/text.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

TEST(QuotedText, quotation_marks_hold_phrases_and_apostrophes_do_not)
{
    struct Case {
        std::string_view text;
        std::string_view phrases;
        std::string_view rest;
    };
    Case const cases[] = {
        {"say \" two words \" now", "two words", "say  now"},
        {"‘a’ “b” 'c' ’d’", "a|b|c|d", "   "},
        {"what's in Ann's notes", "", "what's in Ann's notes"},
        {"the users' files and the teams' notes", "", "the users' files and the teams' notes"},
        {"'it's here' or", "it's here", " or"},
        {"an \"open end", "", "an \"open end"},
        {"\"\" x", "", " x"},
    };
    for (auto const& [text, phrases, rest] : cases) {
        QuotedText const found = split_quoted_phrases(text);
        EXPECT_EQ(text::join(found.phrases, "|"), phrases) << text;
        EXPECT_EQ(found.rest, rest) << text;
    }
}
