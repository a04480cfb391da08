#include "formats/pdf/content.h"

#include "formats/pdf/syntax.h"

#include <algorithm>

namespace vembra::formats::pdf {

bool ContentReader::numbers(size_t count, double* values) const
{
    if (m_operands.size() < count)
        return false;
    for (size_t i = 0; i < count; ++i) {
        if (m_operands[i].kind != Operand::Kind::Number)
            return false;
        values[i] = m_operands[i].number;
    }
    return true;
}

std::string_view ContentReader::string(size_t operand) const
{
    if (operand >= m_operands.size() || m_operands[operand].kind != Operand::Kind::String)
        return {};
    return m_operands[operand].text;
}

std::string_view ContentReader::name(size_t operand) const
{
    if (operand >= m_operands.size() || m_operands[operand].kind != Operand::Kind::Name)
        return {};
    return m_operands[operand].text;
}

void ContentReader::add(Operand operand)
{
    constexpr size_t MOST_OPERANDS = 1 << 16; // a stream of nothing but numbers must not fill the memory
    if (m_operands.size() < MOST_OPERANDS)
        m_operands.push_back(operand);
}

bool ContentReader::next()
{
    m_operator = {};
    m_operands.clear();
    m_unescaped.clear();
    while (m_at < m_content.size()) {
        char const c = m_content[m_at];
        if (begins_number(c)) {
            add({Operand::Kind::Number, read_number(m_content, m_at).value});
        } else if (is_regular(c)) {
            size_t const start = m_at;
            while (m_at < m_content.size() && is_regular(m_content[m_at]))
                ++m_at;
            m_operator = m_content.substr(start, m_at - start);
            if (m_operator == "true" || m_operator == "false" || m_operator == "null") {
                add({});
                continue;
            }
            if (m_operator == "ID")
                skip_inline_image();
            return true;
        } else if (c == '(' || c == '/' || (c == '<' && m_content.substr(m_at, 2) != "<<")) {
            // Unescaping only shortens, so with this much room the strings before never move.
            if (m_unescaped.capacity() < m_content.size())
                m_unescaped.reserve(m_content.size());
            add(c == '/'       ? Operand {Operand::Kind::Name, 0, read_name(m_content, m_at, m_unescaped)}
                    : c == '(' ? Operand {Operand::Kind::String, 0, read_string(m_content, m_at, m_unescaped)}
                               : Operand {Operand::Kind::String, 0, read_hex_string(m_content, m_at, m_unescaped)});
        } else if (c == '%') {
            skip_space(m_content, m_at);
        } else {
            if (c == '[' || c == ']')
                add({c == '[' ? Operand::Kind::ArrayStart : Operand::Kind::ArrayEnd});
            m_at += c == '<' ? 2 : 1;
        }
    }
    m_operator = {};
    return false;
}

// An image's bytes end at "EI" between white space. Those letters may also stand in the image by chance, so what
// follows them must look like content.
void ContentReader::skip_inline_image()
{
    for (size_t end = m_content.find("EI", m_at); end != m_content.npos; end = m_content.find("EI", end + 1)) {
        std::string_view const after = m_content.substr(end + 2, 12);
        bool const alone = end > 0 && is_space(m_content[end - 1]) && (after.empty() || is_space(after[0]));
        if (alone && std::all_of(after.begin(), after.end(), [](char c) {
                return is_space(c) ? c != '\0' : c > ' ' && c < 0x7f;
            })) {
            m_at = end + 2;
            return;
        }
    }
    m_at = m_content.size();
}

} // namespace vembra::formats::pdf
