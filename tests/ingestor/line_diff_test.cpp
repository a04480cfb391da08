#include "ingestor/edit_action.h"
#include "ingestor/line_diff.h"

#include <gtest/gtest.h>

using vembra::ingestor::compare_lines;

TEST(LineDiff, counts_changed_lines_and_shows_one_hunk)
{
    struct Case {
        std::string before;
        std::string after;
        size_t added;
        size_t removed;
        std::optional<std::string> signature;
        std::optional<std::string> patch;
    };
    Case const CASES[] = {
        {"a\nb\n", "a\r\nb", 0, 0, {}, {}},
        {"A\nB\nC", "A\nX\nC", 1, 1, {}, "@@ -1,3 +1,3 @@\n A\n-B\n+X\n C"},
        {"A\nB", "A\nB\nC", 1, 0, {}, "@@ -2,1 +2,2 @@\n B\n+C"},
        {"", "A\nB\nC", 3, 0, {}, "@@ -1,0 +1,3 @@\n+A\n+B\n+C"},
        {"A\nB", "B\nA", 0, 0, {}, "@@ -1,2 +1,2 @@\n-A\n-B\n+B\n+A"},
        {"fn old<T: Copy>()", "  class New: Base", 1, 1, "class New",
            "@@ -1,1 +1,1 @@\n-fn old<T: Copy>()\n+  class New: Base"},
    };
    for (Case const& c : CASES) {
        auto const diff = compare_lines(c.before, c.after);
        EXPECT_EQ(diff.lines_added, c.added) << c.after;
        EXPECT_EQ(diff.lines_removed, c.removed) << c.after;
        EXPECT_EQ(diff.signature, c.signature) << c.after;
        EXPECT_EQ(diff.patch, c.patch) << c.after;
    }
}

TEST(LineDiff, shows_forty_lines_of_a_large_change)
{
    std::string after = "top\n";
    for (int i = 0; i < 45; ++i)
        after += "new " + std::to_string(i) + "\n";
    auto const diff = compare_lines("top\nend\n", after + "end\n");
    EXPECT_EQ(diff.lines_added, 45u);
    EXPECT_TRUE(diff.patch->starts_with("@@ -1,2 +1,47 @@\n top\n+new 0\n"));
    EXPECT_TRUE(diff.patch->ends_with("+new 39\n+ ... (5 more lines added)\n end"));
}

TEST(EditAction, new_numbers_of_old_clauses_are_no_edit)
{
    auto const edit = vembra::ingestor::edit_action(
        "/a/lease.docx", "1. Money\n1.1 Rent\n(a) Pets", "1. Keys\n2. Money\n2.1 Rent\n(b) Pets");
    EXPECT_EQ(edit->summary, "Edited lease.docx (+1/-0 lines)");
    EXPECT_FALSE(vembra::ingestor::edit_action("/a/lease.odt", "## 1.1 Rent", "## 1.2 Rent"));
    std::string const alike = "1.1 Scope\n2.1 Scope";
    EXPECT_FALSE(vembra::ingestor::edit_action("/a/lease.docx", alike, alike));
    EXPECT_TRUE(vembra::ingestor::edit_action("/a/lease.docx", "12.50 per hour", "13.50 per hour"));
    EXPECT_TRUE(vembra::ingestor::edit_action("/a/lease.docx", "No. We keep it", "Yes. We keep it"));
}
