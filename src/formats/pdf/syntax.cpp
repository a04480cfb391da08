#include "formats/pdf/syntax.h"

#include "base/text.h"

#include <algorithm>
#include <array>

namespace vembra::formats::pdf {

enum : uint8_t { REGULAR, SPACE, DELIMITER };

static constexpr auto CLASSES = [] {
    std::array<uint8_t, 256> classes {};
    for (unsigned char c : {'\0', '\t', '\n', '\f', '\r', ' '})
        classes[c] = SPACE;
    for (unsigned char c : {'%', '(', ')', '/', '<', '>', '[', ']', '{', '}'})
        classes[c] = DELIMITER;
    return classes;
}();

bool is_regular(char c)
{
    return CLASSES[uint8_t(c)] == REGULAR;
}
bool is_space(char c)
{
    return CLASSES[uint8_t(c)] == SPACE;
}

static int hex_digit(char c)
{
    if (text::is_ascii_digit(c))
        return c - '0';
    c = text::ascii_lower(c);
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

void skip_space(std::string_view text, size_t& at)
{
    for (; at < text.size(); ++at) {
        if (text[at] == '%')
            at = std::min(text.find_first_of("\r\n", at), text.size() - 1);
        else if (!is_space(text[at]))
            return;
    }
}

std::string_view read_string(std::string_view text, size_t& at, std::string& unescaped)
{
    size_t const start = ++at;
    // Most strings stand in the text just as they are meant.
    while (at < text.size() && text[at] != ')' && text[at] != '\\' && text[at] != '(' && text[at] != '\r')
        ++at;
    if (at < text.size() && text[at] == ')')
        return text.substr(start, at++ - start);

    size_t const from = unescaped.size();
    unescaped.append(text, start, at - start);
    int open = 1;
    while (at < text.size()) {
        char c = text[at++];
        if (c == '(') {
            ++open;
        } else if (c == ')') {
            if (--open == 0)
                break;
        } else if (c == '\r') {
            at += at < text.size() && text[at] == '\n';
            c = '\n';
        } else if (c == '\\' && at < text.size()) {
            c = text[at++];
            constexpr std::string_view LETTERS = "nrtbf", MEANT = "\n\r\t\b\f";
            if (size_t const letter = LETTERS.find(c); letter != LETTERS.npos) {
                c = MEANT[letter];
            } else if (c >= '0' && c <= '7') {
                int code = c - '0';
                for (int i = 0; i < 2 && at < text.size() && text[at] >= '0' && text[at] <= '7'; ++i)
                    code = code * 8 + (text[at++] - '0');
                c = char(code);
            } else if (c == '\n' || c == '\r') {
                at += c == '\r' && at < text.size() && text[at] == '\n';
                continue;
            }
        }
        unescaped += c;
    }
    return std::string_view(unescaped).substr(from);
}

void append_hex(std::string_view digits, std::string& bytes)
{
    int high = -1;
    for (char const c : digits.substr(0, digits.find('>'))) {
        int const digit = hex_digit(c);
        if (digit < 0)
            continue;
        if (high >= 0)
            bytes += char(high << 4 | digit);
        high = high >= 0 ? -1 : digit;
    }
    if (high >= 0)
        bytes += char(high << 4);
}

std::string_view read_hex_string(std::string_view text, size_t& at, std::string& unescaped)
{
    size_t const from = unescaped.size();
    size_t const end = std::min(text.find('>', at), text.size());
    append_hex(text.substr(at + 1, end - at - 1), unescaped);
    at = std::min(end + 1, text.size());
    return std::string_view(unescaped).substr(from);
}

std::string_view read_name(std::string_view text, size_t& at, std::string& unescaped)
{
    size_t const start = ++at;
    while (at < text.size() && is_regular(text[at]))
        ++at;
    std::string_view const name = text.substr(start, at - start);
    if (name.find('#') == name.npos)
        return name;
    size_t const from = unescaped.size();
    for (size_t i = 0; i < name.size(); ++i) {
        bool const is_escaped =
            name[i] == '#' && i + 2 < name.size() && hex_digit(name[i + 1]) >= 0 && hex_digit(name[i + 2]) >= 0;
        unescaped += is_escaped ? char(hex_digit(name[i + 1]) << 4 | hex_digit(name[i + 2])) : name[i];
        i += is_escaped ? 2 : 0;
    }
    return std::string_view(unescaped).substr(from);
}

bool begins_number(char c)
{
    return text::is_ascii_digit(c) || c == '-' || c == '+' || c == '.';
}

// Broken writers give "--5" and "1.2.3"; what can be read of them is used.
Number read_number(std::string_view text, size_t& at)
{
    Number number;
    bool const is_negative = text[at] == '-';
    double unit = 1;
    for (; at < text.size() && begins_number(text[at]); ++at) {
        if (text[at] == '.')
            number.is_whole = false;
        else if (text::is_ascii_digit(text[at]) && number.is_whole)
            number.value = number.value * 10 + (text[at] - '0');
        else if (text::is_ascii_digit(text[at]))
            number.value += (unit /= 10) * (text[at] - '0');
    }
    number.value = is_negative ? -number.value : number.value;
    return number;
}

std::optional<uint32_t> read_digits(std::string_view text, size_t& at)
{
    uint64_t value = 0;
    size_t const start = at;
    for (; at < text.size() && text::is_ascii_digit(text[at]) && value <= UINT32_MAX; ++at)
        value = value * 10 + uint64_t(text[at] - '0');
    return at > start && value <= UINT32_MAX ? std::optional(uint32_t(value)) : std::nullopt;
}

} // namespace vembra::formats::pdf
