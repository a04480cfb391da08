#pragma once

#include <algorithm>
#include <charconv>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// Rules on UTF-8 text. Lengths and offsets are bytes unless a name says "char"; nothing here looks at the process's
// locale. Text from outside goes through repaired() once, and is valid UTF-8 from then on.
namespace vembra::text {

// Classes of characters, by Unicode: white space is the property White_Space, a letter is Alphabetic, a number is any
// category N*.
bool is_white_space(char32_t);
bool is_letter(char32_t);
bool is_number(char32_t);
bool is_letter_or_number(char32_t);
bool is_lower(char32_t);
bool is_control(char32_t);
bool is_invisible(char32_t); // marks for direction and joining, fillers, tags

constexpr bool is_ascii_digit(char c)
{
    return c >= '0' && c <= '9';
}
constexpr bool is_ascii_upper(char c)
{
    return c >= 'A' && c <= 'Z';
}
constexpr bool is_ascii_lower(char c)
{
    return c >= 'a' && c <= 'z';
}
constexpr bool is_ascii_letter(char c)
{
    return is_ascii_upper(c) || is_ascii_lower(c);
}
constexpr bool is_ascii_letter_or_digit(char c)
{
    return is_ascii_letter(c) || is_ascii_digit(c);
}
constexpr bool is_ascii_space(char c)
{
    return c == ' ' || (c >= '\t' && c <= '\r' && c != '\v');
}
constexpr char ascii_lower(char c)
{
    return is_ascii_upper(c) ? char(c + 32) : c;
}
constexpr char ascii_upper(char c)
{
    return is_ascii_lower(c) ? char(c - 32) : c;
}

constexpr bool is_scalar(uint32_t value) // a character's number: no half of a pair, nothing beyond Unicode
{
    return value < 0xd800 || (value > 0xdfff && value <= 0x10ffff);
}

struct CharacterRange {
    char32_t first;
    char32_t last;
};
constexpr bool is_in_any(char32_t c, std::span<CharacterRange const> ranges)
{
    return std::any_of(ranges.begin(), ranges.end(), [c](CharacterRange r) { return c >= r.first && c <= r.last; });
}

// The characters of a text with their byte offsets: for (auto [character, at, length] : characters(text)).
// A byte that isn't UTF-8 counts as one character U+FFFD.
struct Character {
    char32_t value;
    size_t at;
    size_t length;
};
Character character_at(std::string_view, size_t at);
Character character_before(std::string_view, size_t end);

class Characters {
public:
    explicit Characters(std::string_view text)
        : m_text(text)
    {
    }
    class Iterator {
    public:
        Iterator(std::string_view text, size_t at)
            : m_text(text)
            , m_at(at)
        {
            read();
        }
        Character const& operator*() const { return m_now; }
        Iterator& operator++()
        {
            m_at += m_now.length;
            read();
            return *this;
        }
        bool operator!=(Iterator const& other) const { return m_at != other.m_at; }

    private:
        void read()
        {
            if (m_at >= m_text.size())
                return;
            auto const first = uint8_t(m_text[m_at]); // nearly always the whole character
            m_now = first < 0x80 ? Character {first, m_at, 1} : character_at(m_text, m_at);
        }
        std::string_view m_text;
        size_t m_at;
        Character m_now {};
    };
    Iterator begin() const { return {m_text, 0}; }
    Iterator end() const { return {m_text, m_text.size()}; }

private:
    std::string_view m_text;
};
inline Characters characters(std::string_view text)
{
    return Characters(text);
}

void append(std::string&, char32_t);
size_t char_len(std::string_view);
std::string_view first_chars(std::string_view, size_t count);
// The nearest offset that doesn't split a character, at `at` or before it; or at it or behind it.
size_t char_boundary(std::string_view, size_t at);
size_t next_char_boundary(std::string_view, size_t at);

bool is_ascii(std::string_view);
bool is_valid(std::string_view);
std::string repaired(std::string_view); // every broken sequence becomes U+FFFD

std::string_view trim(std::string_view);
std::string_view trim_start(std::string_view);
std::string_view trim_end(std::string_view);
std::string_view trim_chars(std::string_view, std::string_view ascii_characters);
std::string_view trim_start_chars(std::string_view, std::string_view ascii_characters);
std::string_view trim_end_chars(std::string_view, std::string_view ascii_characters);
// Without the characters at both ends that don't belong.
template <typename Belongs> std::string_view trim_unless(std::string_view text, Belongs const& belongs)
{
    while (!text.empty() && !belongs(character_at(text, 0).value))
        text.remove_prefix(character_at(text, 0).length);
    while (!text.empty() && !belongs(character_before(text, text.size()).value))
        text.remove_suffix(character_before(text, text.size()).length);
    return text;
}

std::string ascii_lower(std::string_view);
std::string ascii_upper(std::string_view);
std::string lower(std::string_view); // full Unicode; may change the length
std::string upper(std::string_view);
// In lower case and without accents, as the full-text index compares words: "Öffnung" and "offnung" are one.
std::string folded(std::string_view);
void append_folded(std::string&, char32_t);

bool equals_ignoring_ascii_case(std::string_view, std::string_view);
bool starts_with_ignoring_ascii_case(std::string_view, std::string_view prefix);
bool ends_with_ignoring_ascii_case(std::string_view, std::string_view suffix);
size_t find_ignoring_ascii_case(std::string_view, std::string_view needle, size_t from = 0);
inline bool contains_ignoring_ascii_case(std::string_view text, std::string_view needle)
{
    return find_ignoring_ascii_case(text, needle) != text.npos;
}
inline bool contains(std::string_view text, std::string_view needle)
{
    return text.find(needle) != text.npos;
}
inline bool contains(std::string_view text, char needle)
{
    return text.find(needle) != text.npos;
}
// With each of a list, which may be given between braces.
template <typename List = std::initializer_list<std::string_view>>
bool starts_with_any(std::string_view text, List const& beginnings)
{
    return std::ranges::any_of(beginnings, [&](std::string_view beginning) { return text.starts_with(beginning); });
}
template <typename List = std::initializer_list<std::string_view>>
bool ends_with_any(std::string_view text, List const& endings)
{
    return std::ranges::any_of(endings, [&](std::string_view ending) { return text.ends_with(ending); });
}
template <typename List = std::initializer_list<std::string_view>>
bool contains_any(std::string_view text, List const& needles)
{
    return std::ranges::any_of(needles, [&](std::string_view needle) { return contains(text, needle); });
}

// Parts of a text; they look into it, so it must outlive them.
std::vector<std::string_view> split(std::string_view, std::string_view separator);
std::vector<std::string_view> lines(std::string_view); // without "\n" or "\r\n"; no last empty line
std::vector<std::string_view> words(std::string_view); // at white space
// The lines one after the other, for text with millions of them: for (std::string_view line : each_line(text)).
class EachLine {
public:
    explicit EachLine(std::string_view text)
        : m_text(text)
    {
    }
    class Iterator {
    public:
        Iterator(std::string_view text, size_t at)
            : m_text(text)
            , m_at(at)
            , m_end(std::min(text.find('\n', at), text.size()))
        {
        }
        std::string_view operator*() const
        {
            std::string_view const line = m_text.substr(m_at, m_end - m_at);
            return m_end < m_text.size() && line.ends_with('\r') ? line.substr(0, line.size() - 1) : line;
        }
        Iterator& operator++() { return *this = Iterator(m_text, std::min(m_end + 1, m_text.size())); }
        bool operator!=(Iterator const& other) const { return m_at != other.m_at; }

    private:
        std::string_view m_text;
        size_t m_at;
        size_t m_end;
    };
    Iterator begin() const { return {m_text, 0}; }
    Iterator end() const { return {m_text, m_text.size()}; }

private:
    std::string_view m_text;
};
inline EachLine each_line(std::string_view text)
{
    return EachLine(text);
}
// Takes the next word off the front; empty when there is none. For text too long to list its words.
std::string_view next_word(std::string_view& rest);
std::vector<std::string_view> alphanumeric_runs(std::string_view); // letters and numbers; all else separates
std::string_view file_name(std::string_view path); // what stands behind the last slash or backslash
// The longest stretches of characters that belong.
template <typename Belongs> std::vector<std::string_view> runs_of(std::string_view text, Belongs const& belongs)
{
    std::vector<std::string_view> runs;
    size_t begin = 0;
    for (auto const& [character, at, length] : characters(text)) {
        if (belongs(character))
            continue;
        if (at > begin)
            runs.push_back(text.substr(begin, at - begin));
        begin = at + length;
    }
    if (begin < text.size())
        runs.push_back(text.substr(begin));
    return runs;
}

// The number that the whole text is; nothing for any other text and for one that Number can't hold.
template <typename Number> std::optional<Number> number(std::string_view text, int base = 10)
{
    Number value = 0;
    char const* const end = text.data() + text.size();
    std::from_chars_result result;
    if constexpr (std::is_floating_point_v<Number>)
        result = std::from_chars(text.data(), end, value);
    else
        result = std::from_chars(text.data(), end, value, base);
    return result.ec == std::errc() && result.ptr == end ? std::optional(value) : std::nullopt;
}

// Whether the texts are at most so many insertions, deletions, replacements and swaps of neighbours apart. Unequal
// texts of more than 64 characters never are.
bool within_edit_distance(std::string_view, std::string_view, size_t bound);

std::string replace_all(std::string_view, std::string_view from, std::string_view to);
std::string collapse_white_space(std::string_view); // trimmed, each run one blank

template <typename Range> std::string join(Range const& parts, std::string_view separator)
{
    std::string result;
    bool first = true;
    for (auto const& part : parts) {
        if (!first)
            result += separator;
        result += part;
        first = false;
    }
    return result;
}

} // namespace vembra::text
