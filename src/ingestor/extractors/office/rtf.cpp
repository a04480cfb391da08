#include "ingestor/extractors/office/rtf.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/pipe_table.h"
#include "formats/text_decoding.h"
#include "ingestor/section_writer.h"

#include <algorithm>
#include <unordered_map>

namespace vembra::ingestor::extractors::rtf {

namespace {
constexpr size_t MOST_GROUPS = 10'000; // open at once; deeper ones belong to the innermost of these

// Groups that begin with one of these words hold no text of the document.
constexpr std::string_view LEFT_OUT[] = {"colortbl", "stylesheet", "pict", "header", "footer", "headerl", "headerr",
    "headerf", "footerl", "footerr", "footerf", "themedata", "colorschemetbl", "object", "objdata", "fldinst",
    "listtable", "listoverridetable", "revtbl", "rsidtbl", "datastore", "xmlnstbl", "deleted", "xe", "tc"};

constexpr std::pair<std::string_view, std::string_view> CHARACTERS[] = {{"tab", "\t"}, {"line", "\n"}, {"bullet", "• "},
    {"emdash", "—"}, {"endash", "–"}, {"lquote", "‘"}, {"rquote", "’"}, {"ldblquote", "“"}, {"rdblquote", "”"},
    {"nestcell", " "}};

// The letters that a font is for decide what its bytes mean, whatever the document says of itself.
constexpr std::pair<int, unsigned> CODE_PAGES_OF_FONTS[] = {{77, 10000}, {128, 932}, {129, 949}, {134, 936}, {136, 950},
    {161, 1253}, {162, 1254}, {163, 1258}, {177, 1255}, {178, 1256}, {186, 1257}, {204, 1251}, {222, 874}, {238, 1250},
    {254, 437}, {255, 850}};

class Reader {
public:
    explicit Reader(ByteView file)
        : m_rest(text_of(file))
        , m_is_utf8(text::is_valid(m_rest))
    {
    }

    ExtractedDocument read()
    {
        while (!m_rest.empty())
            read_piece();
        end_pending();
        if (m_in_table)
            end_row();
        end_paragraph();
        write_table();
        ExtractedDocument result(m_writer.finish());
        if (std::string title = text::collapse_white_space(m_title); !title.empty())
            result.titles.push_back(std::move(title));
        return result;
    }

private:
    enum class Target : uint8_t { Body, Note, Title, Nothing };
    struct Group {
        Target target = Target::Body;
        bool has_text = false;
        unsigned fallbacks = 1; // characters behind each "\u…" for programs that don't know it
        unsigned code_page = 0; // 0: the document's
    };

    void read_piece()
    {
        char const c = m_rest.front();
        m_rest.remove_prefix(1);
        if (c == '\\') {
            read_control();
        } else if (c == '{') {
            end_pending();
            if (m_groups.size() == MOST_GROUPS)
                ++m_deeper_groups;
            else
                m_groups.push_back(m_groups.back());
            m_groups.back().has_text = false;
        } else if (c == '}') {
            end_pending();
            if (m_deeper_groups > 0)
                --m_deeper_groups;
            else if (m_groups.size() > 1)
                m_groups.pop_back();
        } else if (c != '\r' && c != '\n' && group().target != Target::Nothing) {
            bool const is_ascii = uint8_t(c) < 0x80;
            if (is_ascii ? awaits_second_byte() : !m_is_utf8) {
                m_pending.push_back(uint8_t(c));
            } else {
                end_pending();
                add({&c, 1});
            }
        }
    }

    void read_control()
    {
        if (m_rest.empty())
            return;
        char const c = m_rest.front();
        if (text::is_ascii_letter(c))
            return read_word();
        skip(1);
        if (c == '\'') {
            if (auto const byte = read_hex_byte())
                m_pending.push_back(*byte);
            return;
        }
        end_pending();
        if (c == '*')
            group().target = Target::Nothing; // a part that older programs may leave out, and so do we
        else if (c == '\\' || c == '{' || c == '}')
            add({&c, 1});
        else if (c == '_')
            add("-");
        else if (c == '~')
            add(" ");
        else if (c == '\r' || c == '\n')
            end_line();
    }

    // No half of a character stays behind.
    void skip(size_t bytes)
    {
        bytes = std::min(bytes, m_rest.size());
        m_rest.remove_prefix(m_is_utf8 ? text::next_char_boundary(m_rest, bytes) : bytes);
    }

    // Behind \'. What isn't one stays.
    std::optional<uint8_t> read_hex_byte()
    {
        auto const byte = m_rest.size() < 2 ? std::nullopt : text::number<uint8_t>(m_rest.substr(0, 2), 16);
        if (byte)
            m_rest.remove_prefix(2);
        return byte;
    }

    void read_word()
    {
        size_t const end = std::min(m_rest.find_first_not_of(LETTERS), m_rest.size());
        std::string_view const word = m_rest.substr(0, end);
        m_rest.remove_prefix(end);
        size_t const digits = std::min(m_rest.find_first_not_of("0123456789", m_rest.starts_with('-')), m_rest.size());
        auto const number = text::number<int32_t>(m_rest.substr(0, digits));
        m_rest.remove_prefix(digits);
        bool const has_blank = m_rest.starts_with(' ');
        m_rest.remove_prefix(has_blank);

        if (word == "bin") {
            skip(size_t(std::max(number.value_or(0), 0)));
        } else if (word == "u") {
            decode_pending();
            if (number)
                add_unicode(*number);
            skip_fallbacks(has_blank);
        } else {
            end_pending();
            if (!read_table_word(word) && !read_state_word(word, number) && !read_text_word(word) && has_blank)
                part_words();
        }
    }

    // What follows "\u…" for programs that don't know it.
    void skip_fallbacks(bool has_blank)
    {
        for (unsigned left = group().fallbacks; left > 0 && !m_rest.empty(); --left) {
            if (m_rest.starts_with("\\'")) {
                m_rest.remove_prefix(2);
                read_hex_byte();
            } else if (text::contains("\\{}", m_rest.front()) || (has_blank && m_rest.front() != '?')) {
                return;
            } else {
                skip(1);
            }
        }
    }

    void add_unicode(int32_t number)
    {
        uint32_t const value = uint32_t(number < 0 ? number + 65'536 : number);
        bool const is_first_half = value >= 0xd800 && value < 0xdc00;
        bool const is_second_half = value >= 0xdc00 && value < 0xe000;
        if (!is_second_half)
            end_pending();
        if (is_first_half) {
            m_first_half = value;
        } else if (!is_second_half && text::is_scalar(value)) {
            add_character(value);
        } else if (is_second_half && m_first_half) {
            add_character(0x10000 + ((*std::exchange(m_first_half, {}) - 0xd800) << 10) + (value - 0xdc00));
        }
    }

    bool read_state_word(std::string_view word, std::optional<int32_t> number)
    {
        if (is_one_of(word, LEFT_OUT)) {
            group().target = Target::Nothing;
        } else if (word == "fonttbl" || word == "info") {
            group().target = Target::Nothing;
            m_in_fonts = word == "fonttbl";
        } else if (word == "fldrslt" && m_groups.size() > 1) { // some mark a field's text as a part to leave out
            group().target = m_groups[m_groups.size() - 2].target;
        } else if (word == "title" && group().target == Target::Nothing) {
            group().target = Target::Title;
            m_title.clear(); // it may come once for old programs, and once again in Unicode
        } else if (word == "shptxt" || (word == "footnote" && group().target == Target::Body)) {
            // Text boxes stand in parts that may be left out, but theirs is text like any other.
            group().target = Target::Note;
            m_note += m_note.empty() ? "" : "\n";
        } else if (word == "ansicpg" && number) {
            m_code_page = unsigned(*number);
        } else if (word == "uc" && number) {
            group().fallbacks = unsigned(std::max(*number, 0));
        } else if (word == "f" && number) {
            m_font = *number;
            if (group().target != Target::Nothing)
                group().code_page = m_code_pages[*number];
        } else if (word == "fcharset" && number && m_in_fonts) {
            auto const known = std::ranges::find(CODE_PAGES_OF_FONTS, *number, [](auto& row) { return row.first; });
            if (known != std::end(CODE_PAGES_OF_FONTS))
                m_code_pages[m_font] = known->second;
        } else if (word == "plain") {
            group().code_page = 0;
        } else if (word == "outlinelevel") {
            m_heading_level = number && *number >= 0 && *number < 9 ? size_t(*number) + 1 : 0;
        } else if (word == "pard") {
            m_heading_level = 0;
        } else {
            return false;
        }
        return true;
    }

    bool read_text_word(std::string_view word)
    {
        if (is_one_of(word, {"par", "page", "sect"})) {
            end_line();
            return true;
        }
        auto const known = std::ranges::find(CHARACTERS, word, [](auto const& row) { return row.first; });
        if (known == std::end(CHARACTERS))
            return false;
        add(known->second);
        return true;
    }

    // Most programs say how a row looks before its cells, others behind them, many do both.
    bool read_table_word(std::string_view word)
    {
        if (group().target == Target::Nothing)
            return false;
        if (word == "trowd" || word == "intbl") {
            if (!std::exchange(m_in_table, true))
                end_paragraph();
        } else if (word == "cell" && m_in_table) {
            end_cell();
        } else if (word == "row" && m_in_table) {
            end_row();
        } else {
            return false;
        }
        return true;
    }

    void end_cell() { m_row.emplace_back(text::collapse_white_space(std::exchange(m_text, ""))); }

    void end_row()
    {
        if (!text::trim(m_text).empty())
            end_cell();
        if (!m_row.empty())
            m_table.add_row(std::exchange(m_row, {}));
        m_text.clear();
        m_has_rows = true;
        m_in_table = false;
    }

    // Behind its last row, because nothing else tells where a table ends.
    void write_table()
    {
        if (!std::exchange(m_has_rows, false))
            return;
        if (std::string const table = std::exchange(m_table, {}).render(); !table.empty())
            m_writer.add_block(table);
        write_note();
    }

    void end_line()
    {
        if (group().target == Target::Note)
            m_note += '\n';
        else if (group().target == Target::Body && m_in_table)
            m_text += ' ';
        else if (group().target == Target::Body) {
            write_table();
            end_paragraph();
        }
    }

    void end_paragraph()
    {
        std::string const paragraph(text::trim(std::exchange(m_text, "")));
        if (!paragraph.empty()) {
            write_table();
            if (m_heading_level > 0 && paragraph.size() <= MAX_HEADING_BYTES)
                m_writer.add_heading(m_heading_level, paragraph, paragraph);
            else
                m_writer.add_block(paragraph);
        }
        if (!m_in_table && !m_has_rows)
            write_note();
    }

    void write_note()
    {
        if (std::string const note(text::trim(std::exchange(m_note, ""))); !note.empty())
            m_writer.add_block(note);
    }

    // "one\b two" are two words in files that somebody wrote by hand. In "w{\b or}d" nothing parts the letters.
    void part_words()
    {
        if (group().has_text && !m_rest.empty() && !text::contains(" \t\r\n\\{}", m_rest.front()) && !m_text.empty()
            && !text::is_ascii_space(m_text.back()))
            add(" ");
    }

    Group& group() { return m_groups.back(); }

    void add_character(uint32_t character)
    {
        std::string text;
        text::append(text, character);
        add(text);
    }

    void add(std::string_view text)
    {
        group().has_text = true;
        if (group().target == Target::Body)
            m_text += text;
        else if (group().target == Target::Note)
            m_note += text;
        else if (group().target == Target::Title)
            m_title += text;
    }

    unsigned code_page() { return group().code_page ? group().code_page : m_code_page; }

    // In Chinese, Japanese and Korean the second byte of a character may look like a plain letter.
    bool awaits_second_byte()
    {
        constexpr unsigned WITH_TWO_BYTES[] = {932, 936, 949, 950};
        if (m_pending.empty() || !is_one_of(code_page(), WITH_TWO_BYTES))
            return false;
        size_t at = 0;
        while (at < m_pending.size()) {
            bool const is_kana = code_page() == 932 && m_pending[at] >= 0xa0 && m_pending[at] < 0xe0;
            at += m_pending[at] > 0x80 && !is_kana ? 2 : 1;
        }
        return at > m_pending.size();
    }

    void decode_pending()
    {
        if (!m_pending.empty())
            add(formats::decode_text(std::exchange(m_pending, {}), formats::encoding_of_code_page(code_page())));
    }

    void end_pending()
    {
        decode_pending();
        if (std::exchange(m_first_half, {}))
            add("\ufffd");
    }

    static constexpr std::string_view LETTERS = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";

    std::string_view m_rest;
    bool m_is_utf8;
    std::vector<Group> m_groups {{}};
    size_t m_deeper_groups = 0;
    Bytes m_pending; // of characters that need the code page
    std::optional<uint32_t> m_first_half; // of a character beyond U+FFFF

    unsigned m_code_page = 1252;
    bool m_in_fonts = false;
    int32_t m_font = 0;
    std::unordered_map<int32_t, unsigned> m_code_pages; // of fonts

    SectionWriter m_writer;
    std::string m_title;
    std::string m_text; // of the paragraph or cell
    std::string m_note;
    size_t m_heading_level = 0;
    bool m_in_table = false;
    bool m_has_rows = false;
    std::vector<std::string> m_row;
    formats::PipeTable m_table;
};
} // namespace

ExtractedDocument extract_rtf(ByteView file)
{
    return Reader(file).read();
}

} // namespace vembra::ingestor::extractors::rtf
