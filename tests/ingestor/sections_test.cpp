#include "ingestor/identifier_words.h"
#include "ingestor/sections.h"
#include "support/repeated.h"
#include "support/sections.h"

#include <gtest/gtest.h>

using namespace vembra::ingestor;
using vembra::test::repeated;
using Texts = std::vector<std::string>;

TEST(Sections, packs_blocks_up_to_1200_bytes)
{
    Texts const fitting {std::string(600, 'a'), " \n", std::string(598, 'b')};
    EXPECT_EQ(pack_titled_blocks(fitting, "Notes"), (Sections {{"Notes", fitting[0] + "\n\n" + fitting[2]}}));

    Texts const too_long {std::string(600, 'a'), std::string(599, 'b')};
    EXPECT_EQ(
        pack_titled_blocks(too_long, "Notes"), (Sections {{"Notes", too_long[0]}, {"Notes (Part 2)", too_long[1]}}));
}

TEST(Sections, packs_entries_and_tells_which)
{
    Texts const entries {std::string(500, 'a'), std::string(500, 'b'), "c"};
    std::vector<std::string_view> const views(entries.begin(), entries.end());
    EXPECT_EQ(pack_entries(views, "Keys"),
        (Sections {{"Keys (Entries 1–2)", entries[0] + "\n" + entries[1]}, {"Keys (Entries 3–3)", "c"}}));
    EXPECT_TRUE(pack_entries(std::vector<std::string_view> {" ", ""}, "Keys").empty());
}

TEST(Sections, are_cut_behind_sentences_or_lines_when_they_are_long)
{
    auto const cut = [](std::string text) {
        Sections sections {{"Talk", std::move(text), {}, 7}};
        cut_long_sections(sections);
        return sections;
    };
    std::string const sentence = "Then they spoke of it. ";
    EXPECT_EQ(cut(repeated(sentence, 60)).size(), 1u);
    Sections const talk = cut(repeated(sentence, 200));
    ASSERT_EQ(talk.size(), 5u);
    for (ExtractedSection const& section : talk) {
        EXPECT_TRUE(section.text.size() <= 1'600 && section.text.ends_with("it.")) << section.text;
        EXPECT_EQ(section.page, 7u);
    }
    EXPECT_EQ(cut(std::string(4'001, 'x')).size(), 4u);

    Sections const table =
        cut("Prices:\n| Item | Price |\n| --- | --- |\n" + repeated("| A large hammer | 12.50 |\n", 100));
    ASSERT_EQ(table.size(), 3u);
    for (ExtractedSection const& section : table)
        EXPECT_NE(section.text.find("| Item | Price |\n| --- | --- |\n| A large"), std::string::npos) << section.text;
    EXPECT_EQ(cut("\n" + repeated("| A large hammer ", 100)).size(), 2u); // one long row below an empty line
}

TEST(Sections, embed_first_and_last_of_many_passages)
{
    EXPECT_TRUE(embedding_sample_indices(0).empty());
    EXPECT_EQ(embedding_sample_indices(48).back(), 47u);
    std::vector<size_t> const many = embedding_sample_indices(1000);
    EXPECT_EQ(many.size(), 48u);
    EXPECT_EQ(many[2], 42u);
    EXPECT_EQ(many.back(), 999u);
}

TEST(Identifiers, give_the_words_inside_compound_names)
{
    EXPECT_EQ(identifier_word_parts("call getUserName(XMLParserFactory)"), "get user name xml parser factory");
    EXPECT_EQ(identifier_word_parts("my-file.v2 userName größenWert"), "my file v2 user name größen wert");
    EXPECT_EQ(identifier_word_parts("hello Report id x_y JSON a_b_c iPhone"), "phone");
    std::string many;
    for (int i = 100; i < 200; ++i)
        many += "aa" + std::to_string(i) + "_bb" + std::to_string(i) + " ";
    std::string const parts = identifier_word_parts(many);
    EXPECT_TRUE(parts.ends_with("aa131 bb131")) << parts;
}
