#include "base/json/writer.h"

#include <charconv>
#include <cmath>

namespace vembra::json {

// The last character tells whether a value came before: no value ends with one of these.
void Writer::separate()
{
    if (m_output.size() > m_start && std::string_view("{[:").find(m_output.back()) == std::string_view::npos)
        m_output += ',';
}

void Writer::open(char bracket)
{
    separate();
    m_output += bracket;
}

void Writer::token(std::string_view text)
{
    separate();
    m_output += text;
}

void Writer::key(std::string_view name)
{
    separate();
    quote(name);
    m_output += ':';
}

void Writer::write(std::string_view text)
{
    separate();
    quote(text);
}

void Writer::quote(std::string_view text)
{
    constexpr char SHORT_ESCAPES[] = "btn\0fr"; // from \b (8) to \r (13)
    constexpr std::string_view HEX = "0123456789abcdef";
    m_output += '"';
    size_t written = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        auto const c = uint8_t(text[i]);
        if (c >= 0x20 && c != '"' && c != '\\') [[likely]]
            continue;
        m_output += text.substr(written, i - written);
        written = i + 1;
        m_output += '\\';
        if (c >= 0x20)
            m_output += char(c);
        else if (c >= '\b' && c <= '\r' && c != '\v')
            m_output += SHORT_ESCAPES[c - '\b'];
        else
            m_output.append({'u', '0', '0', HEX[c >> 4], HEX[c & 15]});
    }
    m_output += text.substr(written);
    m_output += '"';
}

template <typename T> static std::string_view digits(T value, char (&buffer)[40])
{
    return {buffer, size_t(std::to_chars(buffer, std::end(buffer), value).ptr - buffer)};
}

void Writer::write_signed(int64_t value)
{
    char buffer[40];
    token(digits(value, buffer));
}

void Writer::write_unsigned(uint64_t value)
{
    char buffer[40];
    token(digits(value, buffer));
}

// A float stays one when it is read back, so a whole number gets ".0".
template <typename T> static std::string float_text(T value)
{
    if (!std::isfinite(value))
        return "null";
    char buffer[40];
    std::string text(digits(value, buffer));
    if (text.find_first_of(".e") == text.npos)
        text += ".0";
    return text;
}

void Writer::write(float value)
{
    token(float_text(value));
}
void Writer::write(double value)
{
    token(float_text(value));
}

void Writer::write(Bytes const& bytes)
{
    begin_array();
    for (uint8_t byte : bytes)
        write_unsigned(byte);
    end_array();
}

} // namespace vembra::json
