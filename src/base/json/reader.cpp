#include "base/json/reader.h"

#include "base/text.h"

#include <charconv>
#include <fmt/format.h>

namespace vembra::json {

void Reader::skip_white_space()
{
    while (m_at < m_text.size() && std::string_view(" \t\n\r").find(m_text[m_at]) != std::string_view::npos)
        ++m_at;
}

Reader::Kind Reader::peek()
{
    skip_white_space();
    switch (m_at < m_text.size() ? m_text[m_at] : '\0') {
    case 'n':
        return Kind::Null;
    case 't':
    case 'f':
        return Kind::Boolean;
    case '"':
        return Kind::String;
    case '[':
        return Kind::Array;
    case '{':
        return Kind::Object;
    case '-':
    case '0' ... '9':
        return Kind::Number;
    default:
        return Kind::Nothing;
    }
}

Failure Reader::failure(std::string message) const
{
    if (!m_tells_place)
        return fail(ErrorCode::Invalid, std::move(message));
    std::string_view const before = m_text.substr(0, m_at);
    size_t line = 1;
    size_t line_start = 0;
    for (size_t at = 0; (at = before.find('\n', at)) != before.npos; line_start = ++at)
        ++line;
    return fail(ErrorCode::Invalid, fmt::format("{} at line {} column {}", message, line, m_at - line_start));
}

std::string Reader::describe_next()
{
    constexpr size_t MOST_SHOWN = 64; // a message must not carry a whole document
    Kind const kind = peek();
    size_t const start = m_at;
    if (kind == Kind::Array)
        return "sequence";
    if (kind == Kind::Object)
        return "map";
    if (!skip())
        return m_at < m_text.size() ? "a broken value" : "the end of the text";
    std::string_view const token = m_text.substr(start, m_at - start);
    switch (kind) {
    case Kind::Null:
        return "null";
    case Kind::Boolean:
        return fmt::format("boolean `{}`", token);
    case Kind::Number:
        return fmt::format("{} `{}`", token.find_first_of(".eE") == token.npos ? "integer" : "floating point", token);
    default:
        return fmt::format("string {}", text::first_chars(token, MOST_SHOWN));
    }
}

Failure Reader::wrong_type(std::string_view expected)
{
    if (peek() == Kind::Nothing)
        return failure(m_at < m_text.size() ? "expected value" : "EOF while parsing a value");
    std::string const found = describe_next();
    return failure(fmt::format("invalid type: {}, expected {}", found, expected));
}

Result<void> Reader::literal(std::string_view word)
{
    if (!m_text.substr(m_at).starts_with(word))
        return failure("expected ident");
    m_at += word.size();
    return {};
}

Result<void> Reader::read(bool& value)
{
    if (peek() != Kind::Boolean)
        return wrong_type("a boolean");
    value = m_text[m_at] == 't';
    return literal(value ? "true" : "false");
}

Result<void> Reader::read(std::string& value)
{
    value = TRY(text());
    return {};
}

Result<std::string_view> Reader::text()
{
    if (peek() != Kind::String)
        return wrong_type("a string");
    size_t const start = ++m_at;
    bool is_ascii = true;
    for (; m_at < m_text.size(); ++m_at) {
        auto const c = uint8_t(m_text[m_at]);
        is_ascii &= c < 0x80;
        if (c == '\\')
            return escaped_text(start);
        if (c < 0x20)
            return failure("control character (\\u0000-\\u001F) found while parsing a string");
        if (c != '"')
            continue;
        std::string_view const found = m_text.substr(start, m_at - start);
        if (!is_ascii && !text::is_valid(found))
            return failure("invalid unicode code point");
        ++m_at;
        return found;
    }
    return failure("EOF while parsing a string");
}

// The slower road of a string that holds a backslash; everything before it is plain.
Result<std::string_view> Reader::escaped_text(size_t start)
{
    m_scratch.assign(m_text.substr(start, m_at - start));
    while (m_at < m_text.size()) {
        char const c = m_text[m_at++];
        if (c == '"') {
            if (!text::is_valid(m_scratch))
                return failure("invalid unicode code point");
            return std::string_view(m_scratch);
        }
        if (uint8_t(c) < 0x20)
            return failure("control character (\\u0000-\\u001F) found while parsing a string");
        if (c == '\\')
            text::append(m_scratch, TRY(escaped_character()));
        else
            m_scratch += c;
    }
    return failure("EOF while parsing a string");
}

Result<char32_t> Reader::escaped_character()
{
    constexpr std::string_view ESCAPES = "\"\\/bfnrt";
    constexpr std::string_view MEANINGS = "\"\\/\b\f\n\r\t";
    char const c = m_at < m_text.size() ? m_text[m_at++] : '\0';
    if (size_t const at = ESCAPES.find(c); at != ESCAPES.npos)
        return char32_t(MEANINGS[at]);
    if (c != 'u')
        return failure("invalid escape");
    char32_t const first = TRY(hexadecimal_unit());
    if (first < 0xd800 || first > 0xdfff)
        return first;
    // Characters beyond the first plane come as a pair.
    if (first > 0xdbff || !m_text.substr(m_at).starts_with("\\u"))
        return failure("lone leading surrogate in hex escape");
    m_at += 2;
    char32_t const second = TRY(hexadecimal_unit());
    if (second < 0xdc00 || second > 0xdfff)
        return failure("lone leading surrogate in hex escape");
    return 0x10000 + ((first - 0xd800) << 10) + (second - 0xdc00);
}

Result<char32_t> Reader::hexadecimal_unit()
{
    std::string_view const digits = m_text.substr(m_at, 4);
    uint32_t unit = 0;
    auto const [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), unit, 16);
    if (digits.size() != 4 || error != std::errc() || end != digits.data() + 4)
        return failure("invalid escape");
    m_at += 4;
    return char32_t(unit);
}

Result<std::string_view> Reader::number()
{
    size_t const start = m_at;
    auto const digits = [&] {
        size_t const first = m_at;
        while (m_at < m_text.size() && text::is_ascii_digit(m_text[m_at]))
            ++m_at;
        return m_at - first;
    };
    auto const accept = [&](std::string_view characters) {
        bool const found = m_at < m_text.size() && characters.find(m_text[m_at]) != characters.npos;
        m_at += found;
        return found;
    };
    accept("-");
    if (!accept("0") && !digits())
        return failure("invalid number");
    if (m_text[m_at - 1] == '0' && m_at < m_text.size() && text::is_ascii_digit(m_text[m_at]))
        return failure("invalid number");
    if (accept(".") && !digits())
        return failure("invalid number");
    if (accept("eE")) {
        accept("+-");
        if (!digits())
            return failure("invalid number");
    }
    return m_text.substr(start, m_at - start);
}

static std::string integer_name(bool is_signed, size_t size)
{
    return fmt::format("{}{}", is_signed ? 'i' : 'u', size * 8);
}

Result<Reader::Integer> Reader::read_integer(uint64_t greatest, bool is_signed, size_t size)
{
    if (peek() != Kind::Number)
        return wrong_type(integer_name(is_signed, size));
    size_t const start = m_at;
    std::string_view const token = TRY(number());
    if (token.find_first_of(".eE") != token.npos) {
        m_at = start;
        return wrong_type(integer_name(is_signed, size));
    }
    Integer result {token[0] == '-', 0};
    auto const parsed = std::from_chars(token.data() + result.negative, token.data() + token.size(), result.magnitude);
    uint64_t const limit = result.negative ? (is_signed ? greatest + 1 : 0) : greatest;
    if (parsed.ec != std::errc() || result.magnitude > limit || (result.negative && !is_signed))
        return failure(fmt::format("invalid value: integer `{}`, expected {}", token, integer_name(is_signed, size)));
    return result;
}

template <typename T> static bool parse_float(std::string_view token, T& value)
{
    auto const error = std::from_chars(token.data(), token.data() + token.size(), value).ec;
    if (error == std::errc::result_out_of_range && (text::contains(token, "e-") || text::contains(token, "E-"))) {
        value = 0;
        return true;
    }
    return error == std::errc();
}

template <std::floating_point T> Result<void> Reader::read(T& value)
{
    value = 0;
    Kind const kind = peek();
    if (kind == Kind::Null)
        return skip();
    if (kind != Kind::Number)
        return wrong_type(sizeof(T) == sizeof(float) ? "f32" : "f64");
    if (!parse_float(TRY(number()), value))
        return failure("number out of range");
    return {};
}
template Result<void> Reader::read(float&);
template Result<void> Reader::read(double&);

Result<void> Reader::read(Bytes& bytes)
{
    bytes.clear();
    return array([&] { return read(bytes.emplace_back()); });
}

Result<void> Reader::enter(char bracket, std::string_view expected)
{
    if (peek() != (bracket == '[' ? Kind::Array : Kind::Object))
        return wrong_type(expected);
    if (--m_nesting_budget == 0)
        return failure("recursion limit exceeded");
    ++m_at;
    m_is_first = true;
    return {};
}

// Whether the array or object goes on, past the comma.
Result<bool> Reader::next(char closing)
{
    skip_white_space();
    char const c = m_at < m_text.size() ? m_text[m_at] : '\0';
    bool const was_first = std::exchange(m_is_first, false);
    if (c == closing) {
        ++m_at;
        ++m_nesting_budget;
        return false;
    }
    if (was_first)
        return true;
    if (c != ',')
        return failure(m_at < m_text.size() ? fmt::format("expected `,` or `{}`", closing) : "EOF while parsing");
    ++m_at;
    skip_white_space();
    if (m_at < m_text.size() && m_text[m_at] == closing)
        return failure("trailing comma");
    return true;
}

Result<bool> Reader::next_element()
{
    return next(']');
}

Result<std::optional<std::string_view>> Reader::next_key()
{
    if (!TRY(next('}')))
        return std::optional<std::string_view>();
    if (peek() != Kind::String)
        return failure("key must be a string");
    std::string_view const key = TRY(text());
    skip_white_space();
    if (m_at >= m_text.size() || m_text[m_at] != ':')
        return failure("expected `:`");
    ++m_at;
    return std::optional(key);
}

Result<std::string_view> Reader::raw()
{
    skip_white_space();
    size_t const start = m_at;
    TRY(skip());
    return m_text.substr(start, m_at - start);
}

// Goes through nested values without recursion: they may be as deep as they like.
Result<void> Reader::skip()
{
    std::string open; // the closing brackets still to come
    do {
        switch (peek()) {
        case Kind::Null:
            TRY(literal("null"));
            break;
        case Kind::Boolean:
            TRY(literal(m_text[m_at] == 't' ? "true" : "false"));
            break;
        case Kind::Number:
            TRY(number());
            break;
        case Kind::String:
            TRY(text());
            break;
        case Kind::Array:
        case Kind::Object:
            open += m_text[m_at++] == '[' ? ']' : '}';
            m_is_first = true;
            break;
        case Kind::Nothing:
            return failure(m_at < m_text.size() ? "expected value" : "EOF while parsing a value");
        }
        while (!open.empty()) {
            bool const goes_on = open.back() == ']' ? TRY(next_element()) : TRY(next_key()).has_value();
            if (goes_on)
                break;
            --m_nesting_budget; // it was never entered
            open.pop_back();
        }
    } while (!open.empty());
    return {};
}

Result<void> Reader::finish()
{
    skip_white_space();
    if (m_at < m_text.size())
        return failure("trailing characters");
    return {};
}

} // namespace vembra::json
