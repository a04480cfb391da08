#include "ingestor/extractors/office/word_binary.h"

#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/text_decoding.h"

#include <algorithm>
#include <array>
#include <utility>

namespace vembra::formats {

namespace {
constexpr size_t HEADER_BYTES = 0x1aa;
constexpr uint32_t FIRST_VERSION_WITH_PIECES = 0xc1; // Word 97

uint32_t read16(ByteView bytes, size_t at)
{
    return at + 2 <= bytes.size() ? little_endian(bytes, at, 2) : 0;
}
uint32_t read32(ByteView bytes, size_t at)
{
    return at + 4 <= bytes.size() ? little_endian(bytes, at, 4) : 0;
}
ByteView part(ByteView bytes, uint64_t at, uint64_t size)
{
    return at < bytes.size() ? bytes.subspan(at, std::min<uint64_t>(size, bytes.size() - at)) : ByteView();
}

// A stretch of the text, and where it lies in the stream.
struct Piece {
    uint32_t first; // counted in characters of the whole text
    uint32_t end;
    uint32_t at;
    bool is_western; // one byte for each character instead of two
};

std::vector<Piece> read_pieces(ByteView table)
{
    constexpr uint8_t FORMATTING = 1, PIECES = 2;
    while (table.size() > 5 && table[0] == FORMATTING)
        table = part(table, 3 + read16(table, 1), table.size());
    if (table.size() <= 5 || table[0] != PIECES)
        return {};
    ByteView const list = part(table, 5, read32(table, 1));
    std::vector<Piece> pieces;
    size_t const count = list.size() < 16 ? 0 : (list.size() - 4) / 12;
    for (size_t i = 0; i < count; ++i) {
        uint32_t const place = read32(list, 4 * (count + 1) + 8 * i + 2);
        bool const is_western = place & 0x40000000;
        uint32_t const at = place & 0x3fffffff;
        pieces.push_back({read32(list, 4 * i), read32(list, 4 * i + 4), is_western ? at / 2 : at, is_western});
    }
    return pieces;
}

struct ParagraphKind {
    uint32_t from; // its first byte in the stream
    bool in_table = false;
    bool ends_row = false;
    size_t heading_level = 0;
};

ParagraphKind read_kind(uint32_t from, ByteView properties)
{
    constexpr uint32_t IN_TABLE = 0x2416, ENDS_ROW = 0x2417, OUTLINE_LEVEL = 0x2640, LONG_ONE = 0xd608;
    constexpr size_t SIZES[] = {1, 1, 2, 4, 2, 2, 0, 3}; // by the upper bits of a property's number
    ParagraphKind kind {from};
    uint32_t const style = read16(properties, 0);
    kind.heading_level = style >= 1 && style <= 9 ? style : 0;
    for (size_t at = 2; at + 2 < properties.size();) {
        uint32_t const property = read16(properties, at);
        at += 2;
        uint8_t const value = properties[at];
        if (property == IN_TABLE)
            kind.in_table = value;
        else if (property == ENDS_ROW)
            kind.ends_row = value;
        else if (property == OUTLINE_LEVEL)
            kind.heading_level = value < 9 ? value + 1u : 0;
        size_t const size = SIZES[property >> 13];
        at += size > 0 ? size : property == LONG_ONE ? 1 + read16(properties, at) : 1 + size_t(value);
    }
    return kind;
}

// What is known of the paragraphs, in pages of 512 bytes.
std::vector<ParagraphKind> read_paragraph_kinds(ByteView document, ByteView pages)
{
    constexpr size_t PAGE = 512, ENTRY = 13;
    std::vector<ParagraphKind> kinds;
    size_t const count = pages.size() < 12 ? 0 : (pages.size() - 4) / 8;
    for (size_t i = 0; i < count; ++i) {
        ByteView const page = part(document, uint64_t(read32(pages, 4 * (count + 1) + 4 * i)) * PAGE, PAGE);
        if (page.size() < PAGE)
            continue;
        size_t const paragraphs = page[PAGE - 1];
        for (size_t k = 0; k < paragraphs && 4 * (paragraphs + 1) + ENTRY * k < PAGE; ++k) {
            size_t const at = 2 * size_t(page[4 * (paragraphs + 1) + ENTRY * k]);
            ByteView properties;
            if (at > 0 && at + 1 < PAGE) // a length in words; 0 says that the next byte has it
                properties = page[at] ? part(page, at + 1, 2 * size_t(page[at]) - 1)
                                      : part(page, at + 2, 2 * size_t(page[at + 1]));
            kinds.push_back(read_kind(read32(page, 4 * k), properties));
        }
    }
    std::ranges::stable_sort(kinds, {}, &ParagraphKind::from);
    return kinds;
}

// Puts characters and marks together to paragraphs.
class Text {
public:
    explicit Text(std::vector<ParagraphKind> kinds)
        : m_kinds(std::move(kinds))
    {
    }

    void add(uint32_t character, uint32_t at)
    {
        constexpr uint32_t CELL = 7, LINE = 11, PAGE = 12, PARAGRAPH = 13, COLUMN = 14, FIELD = 19, RESULT = 20,
                           FIELD_END = 21, HYPHEN = 30;
        if (character == FIELD) {
            m_fields.push_back(true);
            ++m_open_codes;
        } else if (character == RESULT || character == FIELD_END) {
            if (!m_fields.empty() && m_fields.back()) {
                m_fields.back() = false;
                --m_open_codes;
            }
            if (character == FIELD_END && !m_fields.empty())
                m_fields.pop_back();
        } else if (character == CELL || character == PAGE || character == PARAGRAPH) {
            end_paragraph(character == CELL, at);
        } else if (m_open_codes > 0) {
            return; // what a field says to Word: "PAGEREF _Toc1"
        } else if (character == LINE || character == COLUMN) {
            m_paragraph.text += '\n';
        } else if (character == HYPHEN) {
            m_paragraph.text += '-';
        } else if (character >= ' ' || character == '\t') {
            add_character(character);
        }
    }

    std::vector<WordParagraph> finish()
    {
        end_paragraph(false, UINT32_MAX);
        return std::move(m_paragraphs);
    }

private:
    void add_character(uint32_t character)
    {
        if (character >= 0xd800 && character < 0xdc00) {
            m_first_half = character;
            return;
        }
        if (character >= 0xdc00 && character < 0xe000)
            character = m_first_half ? 0x10000 + ((m_first_half - 0xd800) << 10) + (character - 0xdc00) : 0xfffd;
        m_first_half = 0;
        text::append(m_paragraph.text, character);
    }

    void end_paragraph(bool is_cell, uint32_t at)
    {
        auto const next = std::ranges::upper_bound(m_kinds, at, {}, &ParagraphKind::from);
        ParagraphKind const kind = next == m_kinds.begin() ? ParagraphKind() : *std::prev(next);
        if (is_cell)
            m_paragraph.end = kind.ends_row ? WordParagraph::End::Row : WordParagraph::End::Cell;
        else if (!kind.in_table)
            m_paragraph.heading_level = kind.heading_level;
        m_paragraph.is_in_cell = kind.in_table;
        m_paragraphs.push_back(std::exchange(m_paragraph, {}));
    }

    std::vector<ParagraphKind> m_kinds;
    std::vector<WordParagraph> m_paragraphs;
    WordParagraph m_paragraph;
    std::vector<bool> m_fields; // whether each open field is still in its code
    size_t m_open_codes = 0;
    uint32_t m_first_half = 0;
};

// The bytes 0x80 to 0x9f stand for quotes and dashes.
uint32_t western_character(uint8_t byte)
{
    static std::array<char32_t, 32> const special = [] {
        std::array<char32_t, 32> result {};
        for (uint8_t i = 0; i < 32; ++i) {
            uint8_t const one = uint8_t(0x80 + i);
            result[i] = text::character_at(decode_text({&one, 1}, encoding_of_code_page(1252)), 0).value;
        }
        return result;
    }();
    return byte >= 0x80 && byte < 0xa0 ? special[byte - 0x80] : byte;
}

// Pieces may name the same bytes again and again, so that a small file would hold a text without end.
void add_piece(Text& text, ByteView document, Piece const& piece, uint32_t first, uint32_t end, size_t& bytes_left)
{
    size_t const width = piece.is_western ? 1 : 2;
    for (uint32_t i = std::max(first, piece.first); i < std::min(end, piece.end) && bytes_left >= width; ++i) {
        bytes_left -= width;
        uint64_t const at = piece.at + uint64_t(i - piece.first) * width;
        if (at + width > document.size())
            return;
        text.add(piece.is_western ? western_character(document[at]) : read16(document, at), uint32_t(at));
    }
}

// Before Word 97 the text stands in one piece, in the encoding of its country.
std::vector<WordParagraph> read_old_document(ByteView document)
{
    uint32_t const first = read32(document, 0x18);
    uint32_t const length =
        std::min(read32(document, 0x34), read32(document, 0x1c) - std::min(first, read32(document, 0x1c)));
    std::string const decoded = decode_text(part(document, first, length)).text;
    Text text({});
    for (auto const [character, at, size] : text::characters(decoded))
        text.add(character, 0);
    return text.finish();
}
} // namespace

std::optional<std::vector<WordParagraph>> read_word_document(CompoundFile const& file)
{
    constexpr uint32_t ENCRYPTED = 0x100, IN_SECOND_TABLE = 0x200;
    Bytes const document = file.read_compound_stream("WordDocument").value_or(Bytes());
    uint32_t const flags = read16(document, 0x0a);
    if (document.size() < HEADER_BYTES || flags & ENCRYPTED)
        return std::nullopt;
    if (read16(document, 2) < FIRST_VERSION_WITH_PIECES)
        return read_old_document(document);

    Bytes const table = file.read_compound_stream(flags & IN_SECOND_TABLE ? "1Table" : "0Table").value_or(Bytes());
    std::vector<Piece> const pieces = read_pieces(part(table, read32(document, 0x1a2), read32(document, 0x1a6)));
    if (pieces.empty())
        return std::nullopt;
    Text text(read_paragraph_kinds(document, part(table, read32(document, 0x102), read32(document, 0x106))));
    // One behind the other: the text, footnotes, headers, macros, comments, endnotes, text boxes.
    constexpr size_t FIRST_LENGTH = 0x4c, PARTS = 7, HEADERS = 2, MACROS = 3;
    uint64_t first = 0;
    size_t bytes_left = document.size();
    for (size_t i = 0; i < PARTS; ++i) {
        uint64_t const end = std::min<uint64_t>(first + read32(document, FIRST_LENGTH + 4 * i), UINT32_MAX);
        for (Piece const& piece : pieces) {
            if (i != HEADERS && i != MACROS)
                add_piece(text, document, piece, uint32_t(first), uint32_t(end), bytes_left);
        }
        first = end;
    }
    return text.finish();
}

} // namespace vembra::formats
