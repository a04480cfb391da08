#include "base/text.h"

#include <algorithm>
#include <array>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace vembra::text {

bool is_white_space(char32_t c)
{
    if (c < 0x80)
        return c == ' ' || (c >= '\t' && c <= '\r');
    return u_hasBinaryProperty(UChar32(c), UCHAR_WHITE_SPACE);
}

bool is_letter(char32_t c)
{
    if (c < 0x80)
        return is_ascii_letter(char(c));
    return u_hasBinaryProperty(UChar32(c), UCHAR_ALPHABETIC);
}

bool is_number(char32_t c)
{
    if (c < 0x80)
        return is_ascii_digit(char(c));
    return U_GET_GC_MASK(UChar32(c)) & U_GC_N_MASK;
}

bool is_letter_or_number(char32_t c)
{
    if (c < 0x80)
        return is_ascii_letter_or_digit(char(c));
    return is_letter(c) || is_number(c);
}

bool is_lower(char32_t c)
{
    if (c < 0x80)
        return is_ascii_lower(char(c));
    return u_hasBinaryProperty(UChar32(c), UCHAR_LOWERCASE);
}

bool is_control(char32_t c)
{
    return c < 0x20 || (c >= 0x7f && c < 0xa0);
}

bool is_invisible(char32_t c)
{
    return u_hasBinaryProperty(UChar32(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

Character character_at(std::string_view text, size_t at)
{
    auto const first = uint8_t(text[at]);
    if (first < 0x80)
        return {first, at, 1};
    // ICU's macros count in 32 bits; a character needs at most four bytes.
    auto const* bytes = reinterpret_cast<uint8_t const*>(text.data()) + at;
    int32_t const available = int32_t(std::min<size_t>(4, text.size() - at));
    int32_t next = 0;
    UChar32 value;
    U8_NEXT_OR_FFFD(bytes, next, available, value);
    return {char32_t(value), at, size_t(next)};
}

Character character_before(std::string_view text, size_t end)
{
    size_t at = end - 1;
    size_t const lowest = end >= 4 ? end - 4 : 0;
    while (at > lowest && (uint8_t(text[at]) & 0xc0) == 0x80)
        --at;
    Character found = character_at(text.substr(0, end), at);
    if (found.at + found.length != end)
        return {0xfffd, end - 1, 1};
    return found;
}

void append(std::string& text, char32_t c)
{
    uint8_t bytes[4];
    int32_t length = 0;
    UBool broken = false;
    U8_APPEND(bytes, length, 4, UChar32(c), broken);
    if (broken)
        text += "\xef\xbf\xbd";
    else
        text.append(reinterpret_cast<char const*>(bytes), size_t(length));
}

size_t char_len(std::string_view text)
{
    return size_t(std::count_if(text.begin(), text.end(), [](char c) { return (uint8_t(c) & 0xc0) != 0x80; }));
}

std::string_view first_chars(std::string_view text, size_t count)
{
    if (text.size() <= count)
        return text;
    for (auto [value, at, length] : characters(text)) {
        if (count-- == 0)
            return text.substr(0, at);
    }
    return text;
}

size_t char_boundary(std::string_view text, size_t at)
{
    if (at >= text.size())
        return text.size();
    while (at > 0 && (uint8_t(text[at]) & 0xc0) == 0x80)
        --at;
    return at;
}

bool is_valid(std::string_view text)
{
    for (size_t at = 0; at < text.size();) {
        if (uint8_t(text[at]) < 0x80) {
            ++at;
            continue;
        }
        Character const found = character_at(text, at);
        if (found.value == 0xfffd && text.substr(at, found.length) != "\xef\xbf\xbd")
            return false;
        at += found.length;
    }
    return true;
}

std::string repaired(std::string_view text)
{
    if (is_valid(text))
        return std::string(text);
    std::string result;
    result.reserve(text.size());
    for (auto [value, at, length] : characters(text))
        append(result, value);
    return result;
}

std::string_view trim_start(std::string_view text)
{
    size_t at = 0;
    while (at < text.size()) {
        Character const c = character_at(text, at);
        if (!is_white_space(c.value))
            break;
        at += c.length;
    }
    return text.substr(at);
}

std::string_view trim_end(std::string_view text)
{
    while (!text.empty()) {
        Character const c = character_before(text, text.size());
        if (!is_white_space(c.value))
            break;
        text = text.substr(0, c.at);
    }
    return text;
}

std::string_view trim(std::string_view text)
{
    return trim_end(trim_start(text));
}

std::string_view trim_start_chars(std::string_view text, std::string_view ascii_characters)
{
    return text.substr(std::min(text.find_first_not_of(ascii_characters), text.size()));
}

std::string_view trim_end_chars(std::string_view text, std::string_view ascii_characters)
{
    return text.substr(0, text.find_last_not_of(ascii_characters) + 1);
}

std::string_view trim_chars(std::string_view text, std::string_view ascii_characters)
{
    return trim_start_chars(trim_end_chars(text, ascii_characters), ascii_characters);
}

std::string ascii_lower(std::string_view text)
{
    std::string result(text);
    for (char& c : result)
        c = ascii_lower(c);
    return result;
}

std::string ascii_upper(std::string_view text)
{
    std::string result(text);
    for (char& c : result)
        c = ascii_upper(c);
    return result;
}

size_t next_char_boundary(std::string_view text, size_t at)
{
    while (at < text.size() && (uint8_t(text[at]) & 0xc0) == 0x80)
        ++at;
    return std::min(at, text.size());
}

bool is_ascii(std::string_view text)
{
    return std::all_of(text.begin(), text.end(), [](char c) { return uint8_t(c) < 0x80; });
}

std::string lower(std::string_view text)
{
    if (is_ascii(text))
        return ascii_lower(text);
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    UErrorCode status = U_ZERO_ERROR;
    icu::CaseMap::utf8ToLower("", 0, icu::StringPiece(text.data(), int32_t(text.size())), sink, nullptr, status);
    return U_SUCCESS(status) ? result : ascii_lower(text);
}

std::string upper(std::string_view text)
{
    if (is_ascii(text))
        return ascii_upper(text);
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    UErrorCode status = U_ZERO_ERROR;
    icu::CaseMap::utf8ToUpper("", 0, icu::StringPiece(text.data(), int32_t(text.size())), sink, nullptr, status);
    return U_SUCCESS(status) ? result : ascii_upper(text);
}

void append_folded(std::string& text, char32_t c)
{
    if (c < 0x80) {
        text += ascii_lower(char(c));
        return;
    }
    static icu::Normalizer2 const& decomposer = []() -> icu::Normalizer2 const& {
        UErrorCode error = U_ZERO_ERROR;
        return *icu::Normalizer2::getNFDInstance(error);
    }();
    icu::UnicodeString parts;
    if (!decomposer.getDecomposition(UChar32(c), parts))
        parts = UChar32(c);
    for (int32_t at = 0; at < parts.length(); at = parts.moveIndex32(at, 1)) {
        UChar32 const part = parts.char32At(at);
        if (u_charType(part) != U_NON_SPACING_MARK)
            append(text, char32_t(u_tolower(part)));
    }
}

std::string folded(std::string_view text)
{
    if (is_ascii(text))
        return ascii_lower(text);
    std::string result;
    for (auto const& [character, at, length] : characters(text))
        append_folded(result, character);
    return result;
}

bool equals_ignoring_ascii_case(std::string_view a, std::string_view b)
{
    return a.size() == b.size()
        && std::equal(a.begin(), a.end(), b.begin(), [](char x, char y) { return ascii_lower(x) == ascii_lower(y); });
}

bool starts_with_ignoring_ascii_case(std::string_view text, std::string_view prefix)
{
    return text.size() >= prefix.size() && equals_ignoring_ascii_case(text.substr(0, prefix.size()), prefix);
}

bool ends_with_ignoring_ascii_case(std::string_view text, std::string_view suffix)
{
    return text.size() >= suffix.size() && equals_ignoring_ascii_case(text.substr(text.size() - suffix.size()), suffix);
}

size_t find_ignoring_ascii_case(std::string_view text, std::string_view needle, size_t from)
{
    if (from > text.size())
        return text.npos;
    auto const found = std::search(text.begin() + ptrdiff_t(from), text.end(), needle.begin(), needle.end(),
        [](char x, char y) { return ascii_lower(x) == ascii_lower(y); });
    return found == text.end() && !needle.empty() ? text.npos : size_t(found - text.begin());
}

std::vector<std::string_view> split(std::string_view text, std::string_view separator)
{
    std::vector<std::string_view> parts;
    size_t from = 0;
    for (size_t at; (at = text.find(separator, from)) != text.npos; from = at + separator.size())
        parts.push_back(text.substr(from, at - from));
    parts.push_back(text.substr(from));
    return parts;
}

std::vector<std::string_view> lines(std::string_view text)
{
    std::vector<std::string_view> result;
    for (std::string_view const line : each_line(text))
        result.push_back(line);
    return result;
}

std::string_view next_word(std::string_view& rest)
{
    rest = trim_start(rest);
    size_t end = 0;
    while (end < rest.size()) {
        if (rest[end] > ' ') { // most of all text
            ++end;
            continue;
        }
        Character const c = character_at(rest, end);
        if (is_white_space(c.value))
            break;
        end += c.length;
    }
    std::string_view const word = rest.substr(0, end);
    rest.remove_prefix(end);
    return word;
}

std::vector<std::string_view> words(std::string_view text)
{
    std::vector<std::string_view> result;
    while (!text.empty()) {
        if (std::string_view const word = next_word(text); !word.empty())
            result.push_back(word);
    }
    return result;
}

std::string_view file_name(std::string_view path)
{
    return path.substr(path.find_last_of("/\\") + 1);
}

std::vector<std::string_view> alphanumeric_runs(std::string_view text)
{
    return runs_of(text, is_letter_or_number);
}

namespace {
constexpr size_t LONGEST_COMPARED = 64; // characters
struct ShortText {
    std::array<char32_t, LONGEST_COMPARED> characters;
    size_t length = 0;
    bool too_long = false;

    explicit ShortText(std::string_view text)
    {
        for (Character const& character : vembra::text::characters(text)) {
            if (length == characters.size()) {
                too_long = true;
                return;
            }
            characters[length++] = character.value;
        }
    }
};
} // namespace

bool within_edit_distance(std::string_view text_a, std::string_view text_b, size_t bound)
{
    if (text_a == text_b)
        return true;
    ShortText const a(text_a);
    ShortText const b(text_b);
    if (a.too_long || b.too_long || std::max(a.length, b.length) - std::min(a.length, b.length) > bound)
        return false;
    std::array<std::array<size_t, LONGEST_COMPARED + 1>, 3> distances; // of this row and the two above it
    for (size_t column = 0; column <= b.length; ++column)
        distances[0][column] = column;
    for (size_t row = 1; row <= a.length; ++row) {
        auto const& previous = distances[(row - 1) % 3];
        auto const& before_previous = distances[(row + 1) % 3];
        auto& current = distances[row % 3];
        size_t least = current[0] = row;
        for (size_t column = 1; column <= b.length; ++column) {
            bool const differ = a.characters[row - 1] != b.characters[column - 1];
            size_t distance = std::min({previous[column] + 1, current[column - 1] + 1, previous[column - 1] + differ});
            if (row > 1 && column > 1 && a.characters[row - 1] == b.characters[column - 2]
                && a.characters[row - 2] == b.characters[column - 1])
                distance = std::min(distance, before_previous[column - 2] + 1);
            current[column] = distance;
            least = std::min(least, distance);
        }
        if (least > bound)
            return false;
    }
    return distances[a.length % 3][b.length] <= bound;
}

std::string replace_all(std::string_view text, std::string_view from, std::string_view to)
{
    if (from.empty())
        return std::string(text);
    std::string result;
    size_t start = 0;
    for (size_t at; (at = text.find(from, start)) != text.npos; start = at + from.size()) {
        result += text.substr(start, at - start);
        result += to;
    }
    result += text.substr(start);
    return result;
}

std::string collapse_white_space(std::string_view text)
{
    return join(words(text), " ");
}

} // namespace vembra::text
