#include "rag/query/document_names.h"

#include <gtest/gtest.h>

using namespace vembra::rag;

TEST(DocumentNames, match_by_path_title_words_or_a_near_miss)
{
    struct Case {
        char const* name;
        char const* path;
        char const* title;
        bool matches;
    };
    Case const cases[] = {
        {"Plan.docx", "C:\\Work\\plan.docx", "", true},
        {"budget plan", "/x/budget_plan-v2.xlsx", "", true},
        {"budgetplan", "/x/y", "Budget Plan 2026", true},
        {"the Budget Plan 2026 please", "/x/y", "Budget Plan 2026", true},
        {"recieved.pdf", "/x/received.pdf", "", true},
        {"rfc9110_http.html", "/web/rfc-9110/http-semantics", "", true},
        {"plan", "/x/other.md", "Other", false},
        {"CAs", "/x/gnucash/README", "README", false},
        {"CAs", "/x/list of cas.txt", "", true},
        {"a1.pdf", "/x/b1.pdf", "", false},
    };
    for (Case const& one : cases)
        EXPECT_EQ(DocumentNames(std::vector<std::string> {one.name}).match(one.path, one.title), one.matches)
            << one.name;
    EXPECT_FALSE(DocumentNames().match("a", "a"));
}
