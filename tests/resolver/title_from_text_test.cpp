#include "resolver/title_from_text.h"

#include <gtest/gtest.h>

using vembra::resolver::title_from_text;

TEST(TitleFromText, finds_what_a_document_calls_itself)
{
    struct Case {
        char const* text;
        char const* title; // null for none
    };
    constexpr Case CASES[] = {
        {"Dear Ann,\nRe: Renewal of the lease agreement.\nAs we said", "Renewal of the lease agreement"},
        {"To whom it may concern. Subject: Funding for the river park Dear Sir,", "Funding for the river park"},
        {"x\nACM Reference Format:\nJane Doe. 2023. Fast algo- rithms for maps. In Proceedings of X.",
            "Fast algorithms for maps"},
        {"Page 1\nA Study of Urban\nTraffic Networks\nwe show", "A Study of Urban"},
        {"A Survey of Models for\nTraffic Networks and Roads\nwe show",
            "A Survey of Models for Traffic Networks and Roads"},
        {"Jane Doe\nJohn Roe", nullptr},
        {"Article Fast Maps Under Load Networks Jane Doe1, John Roe2 write here that all is well.",
            "Fast Maps Under Load Networks"},
        {"small things that matter to everybody Abstract We show that they do.",
            "small things that matter to everybody"},
        {"one two.", nullptr},
        {" ", nullptr},
    };
    for (Case const& c : CASES)
        EXPECT_EQ(title_from_text(c.text).value_or("none"), c.title ? c.title : "none") << c.text;
}
