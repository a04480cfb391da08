#include "ingestor/extractors/mail/html_email.h"
#include "ingestor/extractors/writing/markdown.h"
#include "support/sections.h"

#include <gtest/gtest.h>

using namespace vembra::ingestor;
using extractors::markdown::extract_markdown;

TEST(Markdown, sections_follow_the_headings)
{
    EXPECT_EQ(extract_markdown("---\nlang: de\n---\nbefore\n# A #\nx\n\ny\nB\n---\nz\n# C\n#none\n"),
        (Sections {
            {"Frontmatter", "lang: de"},
            {"Preamble", "before"},
            {"A", "# A #\nx\ny"},
            {"B", "B\nz", "A"},
            {"C", "# C\n#none"},
        }));
    EXPECT_EQ(extract_markdown("---\nopen"), (Sections {{"Section", "---\nopen"}}));
    EXPECT_EQ(extract_markdown(""), Sections());
}

TEST(Markdown, cuts_long_text_but_no_table_and_no_code)
{
    std::string lines;
    for (int i = 0; i < 30; ++i)
        lines += std::string(99, 'x') + "\n";
    Sections const plain = extract_markdown(lines);
    ASSERT_EQ(plain.size(), 3u);
    EXPECT_EQ(plain[0].text.size(), 999u);

    EXPECT_EQ(extract_markdown("````\n# no heading\n```\n" + lines + "````\n").size(), 1u);
    EXPECT_EQ(extract_markdown("```x``` is code\n# A").size(), 2u);
    EXPECT_GT(extract_markdown("Intro\n~~~~~~~\n" + lines).size(), 1u); // a title of reStructuredText, no fence
    std::string table;
    for (int i = 0; i < 30; ++i)
        table += "| " + std::string(99, 'x') + " |\n";
    EXPECT_EQ(extract_markdown("text\n" + table).size(), 2u);
}

TEST(Markdown, millions_of_headings_are_not_millions_of_sections)
{
    std::string const long_heading = std::string(1'001, 'x') + "\n";
    std::string text = "# " + long_heading + "#" + long_heading;
    for (int i = 0; i < 200'000; ++i)
        text += "# a\n";
    Sections const sections = extract_markdown(text);
    EXPECT_LT(sections.size(), 52'000u);
    EXPECT_EQ(sections[0].heading, "Section");
    EXPECT_EQ(sections[50'500].text.size(), 999u);
}

TEST(Markdown, a_title_is_a_heading_and_no_comment_in_code)
{
    using extractors::markdown::titles_in;
    EXPECT_EQ(titles_in("```sh\n# install it\n```\n# Boats"), std::vector<std::string> {"Boats"});
    EXPECT_EQ(titles_in("Boats\n=====\n# More"), std::vector<std::string> {"Boats"});
}

TEST(Email, headers_come_first)
{
    EXPECT_EQ(extractors::html_email::extract_email(vembra::bytes_of("\ufeffTo: a@b\nSubject: S\n\n# Plan\ntext")),
        (Sections {{"Email Headers", "Subject: S\nTo: a@b"}, {"Plan", "# Plan\ntext"}}));
    EXPECT_EQ(extractors::html_email::extract_email({}), Sections());
}
