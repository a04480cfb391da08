#include "ingestor/extractors/office/legacy_office.h"
#include "support/compound_files.h"
#include "support/sections.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::ingestor;
using extractors::legacy_office::extract_legacy_document;
using test::little_endian_bytes;
using test::make_compound_file;

namespace {
std::string u16(uint64_t value)
{
    return little_endian_bytes(value, 2);
}
std::string u32(uint64_t value)
{
    return little_endian_bytes(value, 4);
}
std::string wide(std::u16string_view text)
{
    std::string bytes;
    for (char16_t const c : text)
        bytes += u16(c);
    return bytes;
}
void put(std::string& bytes, size_t at, std::string const& value)
{
    bytes.replace(at, value.size(), value);
}
} // namespace

TEST(LegacyOffice, reads_outlook_messages)
{
    EXPECT_EQ(extract_legacy_document(make_compound_file({
                  {"__substg1.0_0037001E", "Caf\xe9"},
                  {"__substg1.0_0C1A001F", wide(u"Ann")},
                  {"__substg1.0_0E04001F", wide(u"Bo; Cy")},
                  {"__properties_version1.0",
                      std::string(32, '\0') + little_endian_bytes(0x0039'0040, 8)
                          + little_endian_bytes((1'767'225'600'000 + 11'644'473'600'000) * 10'000, 8)},
                  {"__substg1.0_1000001F", wide(u"See attached.")},
              })),
        (Sections {{"Email Message",
            "Subject: Café\n\nFrom: Ann\n\nTo: Bo; Cy\n\nDate: 2026-01-01 00:00 UTC\n\nSee attached."}}));
    EXPECT_EQ(extract_legacy_document(make_compound_file({
                  {"__substg1.0_0037001E", "not this"}, // the wide one says that there is no subject
                  {"__substg1.0_0037001F", ""},
                  {"__substg1.0_1013001F", wide(u"<p>Hello <b>there</b></p>")},
              })),
        (Sections {{"Email Message", "Hello there"}}));
}

// A text in two pieces: one byte for each character, then two. The table lies between plain paragraphs.
TEST(LegacyOffice, reads_word_documents_in_their_order)
{
    std::string const first = "Plan\rSee \x13PAGEREF x\x14page 3\x15.\r"
                              "A\aB\a\a";
    std::u16string const second = u"Καφές\rnote\r";
    std::string document(0x200, '\0');
    put(document, 2, u16(0xc1));
    put(document, 0x4c, u32(first.size() + 6) + u32(5)); // the text and its footnotes
    std::string const pieces = u32(0) + u32(first.size()) + u32(first.size() + second.size()) + u16(0)
        + u32(0x40000000 | 0x200 * 2) + u16(0) + u16(0) + u32(0x200 + 0x100) + u16(0);
    document += first;
    document.resize(0x300);
    document += wide(second);
    document.resize(0x400);

    // What is known of the paragraphs: a heading, text, two cells, the end of their row, text.
    std::string page(512, '\0');
    size_t const cell = 0x200 + first.find("A\a");
    size_t const begins[] = {0x200, 0x205, cell, cell + 4, 0x300, 0x400};
    std::string const kinds[] = {"\x02" + u16(1) + " ", "", "\x03" + u16(0) + u16(0x2416) + "\1",
        "\x05" + u16(0) + u16(0x2416) + "\1" + u16(0x2417) + "\1", ""};
    for (size_t i = 0; i < 6; ++i)
        put(page, 4 * i, u32(begins[i]));
    for (size_t i = 0; i < 5; ++i) {
        size_t const at = 200 + 20 * i;
        put(page, 24 + 13 * i, std::string(1, char(kinds[i].empty() ? 0 : at / 2)));
        put(page, at, kinds[i]);
    }
    page[511] = 5;
    document += page;
    std::string const clx = "\2" + u32(pieces.size()) + pieces;
    std::string const list = u32(0x200) + u32(0x400) + u32(2);
    put(document, 0x102, u32(clx.size()) + u32(list.size()));
    put(document, 0x1a2, u32(0) + u32(clx.size()));

    EXPECT_EQ(extract_legacy_document(make_compound_file({{"WordDocument", document}, {"0Table", clx + list}})),
        (Sections {{"Plan", "Plan\nSee page 3.\n| A | B |\n| --- | --- |\nΚαφές\nnote"}}));
}

TEST(LegacyOffice, reads_the_cells_of_workbooks)
{
    auto const record = [](uint64_t kind, std::string const& body) { return u16(kind) + u16(body.size()) + body; };
    auto const place = [](int row, int column, int style = 0) { return u16(row) + u16(column) + u16(style); };
    std::string const end = record(0x0a, "");
    std::string const dates =
        record(0xe0, std::string(20, '\0')) + record(0xe0, u16(0) + u16(14) + std::string(16, '\0'));
    std::string const workbook = record(0x809, u16(0x600) + u16(5)) + dates
        + record(0x85, u32(0) + u16(0) + std::string("\4\0Plan", 6))
        // The second text goes on in the next record, there with two bytes for each character.
        + record(0xfc, u32(2) + u32(2) + u16(4) + std::string("\0Item", 5) + u16(5) + std::string("\0Ca", 3))
        + record(0x3c, "\1" + wide(u"fés")) + end + record(0x809, u16(0x600) + u16(0x10))
        + record(0xfd, place(0, 0) + u32(0)) + record(0xfd, place(0, 2) + u32(1))
        + record(0x27e, place(1, 0, 1) + u32(45000 << 2 | 2))
        + record(0x203, place(1, 1) + std::string("\0\0\0\0\0\0\xf8\x3f", 8))
        + record(0x06, place(1, 2) + std::string("\0\0\0\0\0\0\xff\xff", 8))
        + record(0x207, u16(2) + std::string("\0ok", 3)) + end;
    EXPECT_EQ(extract_legacy_document(make_compound_file({{"Workbook", workbook}})),
        (Sections {{"Sheet: Plan", "Item |  | Cafés\n2023-03-15 | 1.5 | ok"}}));

    // Excel 95: no widths, but the encoding of a country. Its sheets call themselves newer.
    std::string const old = record(0x809, u16(0x500) + u16(5)) + record(0x42, u16(932)) + end
        + record(0x809, u16(0x600) + u16(0x10)) + record(0x204, place(0, 0) + u16(4) + "\x93\xfa\x96\x7b") + end;
    EXPECT_EQ(extract_legacy_document(make_compound_file({{"Book", old}})), (Sections {{"Sheet: Sheet1", "日本"}}));
}

TEST(LegacyOffice, reads_slides_with_their_notes)
{
    auto const record = [](uint64_t kind, std::string const& body, uint64_t instance = 0) {
        return u16(instance << 4) + u16(kind) + u32(body.size()) + body;
    };
    auto const container = [](uint64_t kind, std::string const& body, uint64_t instance = 0) {
        return u16(instance << 4 | 15) + u16(kind) + u32(body.size()) + body;
    };
    auto const slide = [&](int place, int id) { return record(1011, u32(place) + u32(0) + u32(0) + u32(id) + u32(0)); };
    std::string const drawing = container(1006, record(4008, "caf\xe9"));
    std::string const masters = container(4080, slide(9, 9) + record(4008, "Click to edit"), 1);
    std::string const slides =
        container(4080, slide(1, 256) + record(4000, wide(u"Plan")) + slide(2, 257) + record(4000, wide(u"End")));
    std::string const notes = container(1008, record(1009, u32(256)) + record(4008, "*") + record(4008, "Say hi"));
    std::string const stream =
        drawing + container(1000, masters + slides) + notes + record(6002, u32(1 << 20 | 1) + u32(0));
    EXPECT_EQ(extract_legacy_document(make_compound_file({{"PowerPoint Document", stream}})),
        (Sections {{{}, "Plan\ncafé\n\nSpeaker Notes: Say hi", {}, 1}, {{}, "End", {}, 2}}));
}

TEST(LegacyOffice, finds_what_reads_like_text_in_everything_else)
{
    struct Case {
        std::string bytes;
        std::string text;
    };
    Case const CASES[] = {
        {std::string("abc\0defg\1caf\xc3\xa9 au lait", 22), "defg\ncafé au lait"},
        {"\x81" + wide(u"Hello Мир") + std::string(3, char()), "Hello Мир"},
        {"\xffWPC" + u32(99999) + std::string(8, '\0') + "Dear Ann", "Dear Ann"},
        {std::string(100, '\7'), ""},
    };
    for (Case const& c : CASES) {
        ExtractedDocument const document = extract_legacy_document(bytes_of(c.bytes));
        EXPECT_EQ(document.sections.empty() ? "" : document.sections[0].text, c.text);
    }
}
