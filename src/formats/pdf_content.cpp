#include "formats/pdf_content.h"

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

static bool is_regular(char c)
{
    return CLASSES[uint8_t(c)] == REGULAR;
}
static bool is_space(char c)
{
    return CLASSES[uint8_t(c)] == SPACE;
}
bool is_delimiter(char c)
{
    return !is_regular(c);
}

static int hex_digit(char c)
{
    if (text::is_ascii_digit(c))
        return c - '0';
    c = text::ascii_lower(c);
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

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
        if (is_regular(c)) {
            read_number_or_operator();
            if (m_operator.empty())
                continue;
            if (m_operator == "ID")
                skip_inline_image();
            return true;
        }
        if (c == '(') {
            read_string();
        } else if (c == '/') {
            read_name();
        } else if (c == '<' && m_content.substr(m_at, 2) == "<<") {
            m_at += 2;
        } else if (c == '<') {
            read_hex_string();
        } else if (c == '%') {
            m_at = std::min(m_content.find_first_of("\r\n", m_at), m_content.size());
        } else {
            if (c == '[' || c == ']')
                add({c == '[' ? Operand::Kind::ArrayStart : Operand::Kind::ArrayEnd});
            ++m_at;
        }
    }
    return false;
}

void ContentReader::read_number_or_operator()
{
    auto is_numeric = [](char c) { return text::is_ascii_digit(c) || c == '-' || c == '+' || c == '.'; };
    size_t const start = m_at;
    char const first = m_content[start];
    // An operator may stand right behind a number.
    while (m_at < m_content.size() && (is_numeric(first) ? is_numeric(m_content[m_at]) : is_regular(m_content[m_at])))
        ++m_at;
    std::string_view const word = m_content.substr(start, m_at - start);
    if (!is_numeric(first)) {
        if (word == "true" || word == "false" || word == "null")
            add({});
        else
            m_operator = word;
        return;
    }
    // Broken writers give "--5" and "1.2.3"; what can be read of them is used.
    double value = 0, unit = 1;
    bool fraction = false;
    for (char const c : word) {
        if (c == '.') {
            fraction = true;
        } else if (text::is_ascii_digit(c)) {
            if (fraction)
                value += (unit /= 10) * (c - '0');
            else
                value = value * 10 + (c - '0');
        }
    }
    add({Operand::Kind::Number, first == '-' ? -value : value});
}

void ContentReader::read_string()
{
    size_t const start = ++m_at;
    // Most strings stand in the content just as they are meant.
    while (m_at < m_content.size() && m_content[m_at] != ')' && m_content[m_at] != '\\' && m_content[m_at] != '('
        && m_content[m_at] != '\r')
        ++m_at;
    if (m_at < m_content.size() && m_content[m_at] == ')') {
        add({Operand::Kind::String, 0, m_content.substr(start, m_at++ - start)});
        return;
    }
    // Unescaping only shortens, so that this buffer never moves under the strings before.
    m_unescaped.reserve(m_content.size());
    size_t const from = m_unescaped.size();
    m_unescaped.append(m_content, start, m_at - start);
    int open = 1;
    while (m_at < m_content.size()) {
        char c = m_content[m_at++];
        if (c == '(') {
            ++open;
        } else if (c == ')') {
            if (--open == 0)
                break;
        } else if (c == '\r') {
            if (m_at < m_content.size() && m_content[m_at] == '\n')
                ++m_at;
            c = '\n';
        } else if (c == '\\' && m_at < m_content.size()) {
            c = m_content[m_at++];
            constexpr std::string_view LETTERS = "nrtbf", MEANT = "\n\r\t\b\f";
            if (size_t const letter = LETTERS.find(c); letter != LETTERS.npos) {
                c = MEANT[letter];
            } else if (c >= '0' && c <= '7') {
                int code = c - '0';
                for (int i = 0; i < 2 && m_at < m_content.size() && m_content[m_at] >= '0' && m_content[m_at] <= '7';
                     ++i)
                    code = code * 8 + (m_content[m_at++] - '0');
                c = char(code);
            } else if (c == '\n' || c == '\r') {
                if (c == '\r' && m_at < m_content.size() && m_content[m_at] == '\n')
                    ++m_at;
                continue;
            }
        }
        m_unescaped += c;
    }
    add({Operand::Kind::String, 0, std::string_view(m_unescaped).substr(from)});
}

void ContentReader::read_hex_string()
{
    m_unescaped.reserve(m_content.size());
    size_t const from = m_unescaped.size();
    int high = -1;
    for (++m_at; m_at < m_content.size() && m_content[m_at] != '>'; ++m_at) {
        int const digit = hex_digit(m_content[m_at]);
        if (digit < 0)
            continue;
        if (high >= 0)
            m_unescaped += char(high << 4 | digit);
        high = high >= 0 ? -1 : digit;
    }
    if (high >= 0)
        m_unescaped += char(high << 4);
    m_at = std::min(m_at + 1, m_content.size());
    add({Operand::Kind::String, 0, std::string_view(m_unescaped).substr(from)});
}

void ContentReader::read_name()
{
    size_t const start = ++m_at;
    while (m_at < m_content.size() && is_regular(m_content[m_at]))
        ++m_at;
    std::string_view const name = m_content.substr(start, m_at - start);
    if (name.find('#') == name.npos) {
        add({Operand::Kind::Name, 0, name});
        return;
    }
    m_unescaped.reserve(m_content.size());
    size_t const from = m_unescaped.size();
    for (size_t i = 0; i < name.size(); ++i) {
        bool const escaped =
            name[i] == '#' && i + 2 < name.size() && hex_digit(name[i + 1]) >= 0 && hex_digit(name[i + 2]) >= 0;
        m_unescaped += escaped ? char(hex_digit(name[i + 1]) << 4 | hex_digit(name[i + 2])) : name[i];
        i += escaped ? 2 : 0;
    }
    add({Operand::Kind::Name, 0, std::string_view(m_unescaped).substr(from)});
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
