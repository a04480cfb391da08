#include "ingestor/extractors/office/xls.h"

#include "base/text.h"
#include "formats/byte_order.h"
#include "formats/text_decoding.h"
#include "ingestor/extractors/office/xlsx.h"
#include "ingestor/extractors/office/xlsx_numbers.h"

#include <algorithm>
#include <bit>
#include <fmt/format.h>
#include <map>

namespace vembra::ingestor::extractors::xlsx {

namespace {
using formats::little_endian;

constexpr size_t MOST_TEXT_BYTES = 67'108'864; // a small file can name one long text a million times
constexpr size_t LINE_COST = 16;

enum Kind : uint32_t {
    FORMULA = 0x06,
    END = 0x0a,
    DATES = 0x22,
    ENCRYPTION = 0x2f,
    CONTINUATION = 0x3c,
    CODE_PAGE = 0x42,
    SHEET = 0x85,
    SEVERAL_SHORT_NUMBERS = 0xbd,
    RICH_LABEL = 0xd6,
    STYLE = 0xe0,
    SHARED_STRINGS = 0xfc,
    SHARED_LABEL = 0xfd,
    NUMBER = 0x203,
    LABEL = 0x204,
    BOOLEAN = 0x205,
    FORMULA_TEXT = 0x207,
    SHORT_NUMBER = 0x27e,
    FORMAT = 0x41e,
    BEGINNING = 0x809,
};

struct Record {
    uint32_t kind;
    ByteView body;

    uint32_t number(size_t at, size_t width = 2) const
    {
        return at + width <= body.size() ? little_endian(body, at, width) : 0;
    }
};

// Steps through the records and, for those that are too long for one, through their continuations.
class Records {
public:
    explicit Records(ByteView stream)
        : m_rest(stream)
    {
    }

    std::optional<Record> next()
    {
        if (m_rest.size() < 4)
            return std::nullopt;
        size_t const length = little_endian(m_rest, 2, 2);
        if (4 + length > m_rest.size())
            return std::nullopt;
        Record const record {little_endian(m_rest, 0, 2), m_rest.subspan(4, length)};
        m_rest = m_rest.subspan(4 + length);
        return record;
    }

    bool is_continued() const { return m_rest.size() >= 4 && little_endian(m_rest, 0, 2) == CONTINUATION; }

private:
    ByteView m_rest;
};

// Reads texts out of a record. Each continuation says anew how wide the characters are.
class TextReader {
public:
    TextReader(Records& records, ByteView body, bool has_flags, formats::NamedEncoding const& encoding)
        : m_records(records)
        , m_body(body)
        , m_has_flags(has_flags)
        , m_encoding(encoding)
    {
    }

    void skip(size_t count)
    {
        while (count > 0 && has_more()) {
            size_t const step = std::min(count, m_body.size());
            m_body = m_body.subspan(step);
            count -= step;
        }
    }

    uint32_t number(size_t width)
    {
        uint32_t value = 0;
        for (size_t i = 0; i < width && has_more(); ++i) {
            value |= uint32_t(m_body[0]) << 8 * i;
            m_body = m_body.subspan(1);
        }
        return value;
    }

    std::string text(size_t length)
    {
        constexpr uint32_t WIDE = 1, EXTENDED = 4, RICH = 8;
        uint32_t const flags = m_has_flags ? number(1) : 0;
        size_t const runs = flags & RICH ? number(2) : 0;
        size_t const extension = flags & EXTENDED ? number(4) : 0;
        std::string result;
        bool is_wide = flags & WIDE;
        while (length > 0) {
            if (m_body.empty()) {
                if (!has_more())
                    break;
                is_wide = m_has_flags && number(1) & WIDE;
            }
            size_t const width = is_wide ? 2 : 1;
            size_t const count = std::min(length, m_body.size() / width);
            if (count == 0)
                break;
            ByteView const bytes = m_body.first(count * width);
            unsigned const code_page = is_wide ? 1200 : 1252;
            result += formats::decode_text(bytes, m_has_flags ? formats::encoding_of_code_page(code_page) : m_encoding);
            m_body = m_body.subspan(bytes.size());
            length -= count;
        }
        skip(4 * runs + extension);
        return std::string(text::trim(result));
    }

    bool has_more()
    {
        while (m_body.empty() && m_records.is_continued())
            m_body = m_records.next()->body;
        return !m_body.empty();
    }

private:
    Records& m_records;
    ByteView m_body;
    bool m_has_flags;
    formats::NamedEncoding const& m_encoding;
};

double float_of(uint64_t bits)
{
    return std::bit_cast<double>(bits);
}

// Numbers of 30 bits: the upper part of a float or an integer, perhaps in hundredths.
double short_number(uint32_t value)
{
    double const number = value & 2 ? double(int32_t(value) >> 2) : float_of(uint64_t(value & ~3u) << 32);
    return value & 1 ? number / 100 : number;
}

class Workbook {
public:
    explicit Workbook(ByteView stream)
        : m_records(stream)
    {
    }

    Sections read()
    {
        while (auto const record = m_records.next()) {
            if (record->kind == ENCRYPTION)
                return {};
            if (record->kind == BEGINNING)
                ++m_depth;
            if (m_depth <= 1) // charts lie within sheets
                read_record(*record);
            if (record->kind == END)
                m_depth -= m_depth > 0;
        }
        end_sheet();
        return std::move(m_sections);
    }

private:
    void read_record(Record const& record)
    {
        switch (record.kind) {
        case BEGINNING:
            begin(record);
            break;
        case END:
            end_sheet();
            break;
        case DATES:
            m_counts_from_1904 = record.number(0) == 1;
            break;
        case CODE_PAGE:
            m_encoding = &formats::encoding_of_code_page(record.number(0));
            break;
        case SHEET:
            m_names.push_back(text_in(record, 7, 1, 6));
            break;
        case FORMAT:
            m_codes[record.number(0)] = m_has_flags ? text_in(record, 4, 2, 2) : text_in(record, 3, 1, 2);
            break;
        case STYLE:
            m_styles.push_back(record.number(2));
            break;
        case SHARED_STRINGS:
            read_shared_strings(record);
            break;
        default:
            read_cell(record);
        }
    }

    void begin(Record const& record)
    {
        constexpr uint32_t FIRST_WITH_FLAGS = 0x600, GLOBALS = 5;
        end_sheet();
        if (record.number(2) != GLOBALS)
            ++m_sheet;
        else // sheets of Excel 95 say that they are newer
            m_has_flags = record.number(0) >= FIRST_WITH_FLAGS;
    }

    // A text whose length, of `width` bytes, stands at `at`. In old files its characters begin right behind it.
    std::string text_in(Record const& record, size_t at, size_t width, size_t length_at)
    {
        if (at > record.body.size())
            return "";
        return TextReader(m_records, record.body.subspan(at), m_has_flags, *m_encoding)
            .text(record.number(length_at, width));
    }

    void read_shared_strings(Record const& record)
    {
        if (record.body.size() < 8)
            return;
        TextReader reader(m_records, record.body.subspan(8), true, *m_encoding);
        while (reader.has_more()) {
            size_t const length = reader.number(2);
            m_shared.push_back(reader.text(length));
        }
    }

    void read_cell(Record const& record)
    {
        uint32_t const row = record.number(0);
        uint32_t const column = record.number(2);
        uint32_t const style = record.number(4);
        switch (record.kind) {
        case SHARED_LABEL:
            if (size_t const index = record.number(6, 4); index < m_shared.size())
                add(row, column, m_shared[index]);
            break;
        case LABEL:
        case RICH_LABEL:
            add(row, column, text_in(record, 8, 2, 6));
            break;
        case NUMBER:
            add_number(row, column, style, float_at(record, 6));
            break;
        case SHORT_NUMBER:
            add_number(row, column, style, short_number(record.number(6, 4)));
            break;
        case SEVERAL_SHORT_NUMBERS:
            for (size_t at = 4; at + 8 <= record.body.size(); at += 6)
                add_number(
                    row, column + uint32_t(at - 4) / 6, record.number(at), short_number(record.number(at + 2, 4)));
            break;
        case BOOLEAN:
            if (record.number(7, 1) == 0)
                add(row, column, record.number(6, 1) ? "TRUE" : "FALSE");
            break;
        case FORMULA:
            read_formula(record, row, column, style);
            break;
        case FORMULA_TEXT:
            add(m_formula.first, m_formula.second, text_in(record, 2, 2, 0));
            break;
        default:
            break;
        }
    }

    void read_formula(Record const& record, uint32_t row, uint32_t column, uint32_t style)
    {
        constexpr uint32_t NO_NUMBER = 0xffff, IS_BOOLEAN = 1;
        m_formula = {row, column}; // a text as its result follows
        if (record.number(12) != NO_NUMBER)
            add_number(row, column, style, float_at(record, 6));
        else if (record.number(6, 1) == IS_BOOLEAN)
            add(row, column, record.number(8, 1) ? "TRUE" : "FALSE");
    }

    static double float_at(Record const& record, size_t at)
    {
        return float_of(uint64_t(record.number(at + 4, 4)) << 32 | record.number(at, 4));
    }

    void add_number(uint32_t row, uint32_t column, uint32_t style, double value)
    {
        uint32_t const id = style < m_styles.size() ? m_styles[style] : 0;
        auto const code = m_codes.find(id);
        NumberFormat const format = code == m_codes.end() ? built_in_format(id) : read_format_code(code->second);
        add(row, column, number_text(fmt::format("{}", value), format, m_counts_from_1904));
    }

    void add(uint32_t row, uint32_t column, std::string text)
    {
        constexpr uint32_t MOST_COLUMNS = 256;
        if (m_text_bytes_left == 0)
            return;
        if (row != m_row)
            end_row();
        m_row = row;
        if (!text.empty() && column < MOST_COLUMNS)
            m_cells[column] = std::move(text);
    }

    void end_row()
    {
        std::string line;
        uint32_t at = 0;
        for (auto const& [column, text] : m_cells) {
            for (; at < column; ++at)
                line += " | ";
            line += text::replace_all(text, "\n", " ");
        }
        m_cells.clear();
        if (line.empty())
            return;
        m_text_bytes_left -= std::min(line.size() + LINE_COST, m_text_bytes_left);
        m_lines.push_back(std::move(line));
    }

    void end_sheet()
    {
        end_row();
        if (m_lines.empty())
            return;
        std::string const name = m_sheet > 0 && m_sheet <= m_names.size() ? m_names[m_sheet - 1] : "";
        add_sheet_sections(m_sections, name.empty() ? fmt::format("Sheet{}", m_sheet) : name,
            std::exchange(m_lines, {}), m_text_bytes_left);
    }

    Records m_records;
    bool m_has_flags = true; // texts say themselves how wide their characters are
    formats::NamedEncoding const* m_encoding = &formats::encoding_of_code_page(1252);
    bool m_counts_from_1904 = false;
    std::vector<std::string> m_names;
    std::map<uint32_t, std::string> m_codes; // of number formats
    std::vector<uint32_t> m_styles; // the number format of each
    std::vector<std::string> m_shared;

    size_t m_depth = 0;
    size_t m_sheet = 0;
    uint32_t m_row = 0;
    std::map<uint32_t, std::string> m_cells; // of the row
    std::pair<uint32_t, uint32_t> m_formula;
    std::vector<std::string> m_lines;
    size_t m_text_bytes_left = MOST_TEXT_BYTES;
    Sections m_sections;
};
} // namespace

Sections extract_xls(ByteView workbook)
{
    return Workbook(workbook).read();
}

} // namespace vembra::ingestor::extractors::xlsx
