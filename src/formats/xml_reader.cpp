#include "formats/xml_reader.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::formats {

namespace {

// No document that people write comes near it; what goes beyond wants to exhaust the reader's memory.
constexpr size_t MAX_DEPTH = 4'096;
constexpr size_t MAX_ATTRIBUTES = 128;
constexpr std::string_view SPACE = " \t\r\n";

// The place of the ">" that ends a tag; one in a quoted value doesn't.
size_t end_of_tag(std::string_view text)
{
    char quote = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (quote)
            quote = text[i] == quote ? 0 : quote;
        else if (text[i] == '"' || text[i] == '\'')
            quote = text[i];
        else if (text[i] == '>')
            return i;
    }
    return text.npos;
}

void skip_space(std::string_view& text)
{
    text.remove_prefix(std::min(text.find_first_not_of(SPACE), text.size()));
}

// The next well-formed attribute; those without a value or with broken quotes are passed over.
std::optional<XmlReader::Attribute> next_attribute(std::string_view& rest)
{
    while (true) {
        skip_space(rest);
        if (rest.empty())
            return std::nullopt;
        std::string_view const name = rest.substr(0, rest.find_first_of(" \t\r\n="));
        rest.remove_prefix(name.size());
        skip_space(rest);
        if (!rest.starts_with('='))
            continue;
        rest.remove_prefix(1);
        skip_space(rest);
        if (rest.starts_with('"') || rest.starts_with('\'')) {
            std::string_view const value = rest.substr(1, rest.find(rest.front(), 1) - 1);
            rest.remove_prefix(std::min(value.size() + 2, rest.size()));
            return XmlReader::Attribute {name, value};
        }
        rest.remove_prefix(std::min(rest.find_first_of(SPACE), rest.size()));
    }
}

struct Entity {
    std::string_view name;
    std::string_view text;
};
constexpr Entity ENTITIES[] = {{"amp", "&"}, {"lt", "<"}, {"gt", ">"}, {"quot", "\""}, {"apos", "'"}};

bool append_reference(std::string& result, std::string_view reference)
{
    if (reference.starts_with('#')) {
        auto const c = character_of_reference(reference.substr(1));
        if (c)
            text::append(result, *c);
        return c.has_value();
    }
    for (Entity const& entity : ENTITIES) {
        if (entity.name == reference) {
            result += entity.text;
            return true;
        }
    }
    return false;
}

} // namespace

std::optional<char32_t> character_of_reference(std::string_view digits)
{
    int const base = digits.starts_with('x') || digits.starts_with('X') ? 16 : 10;
    if (base == 16)
        digits.remove_prefix(1);
    auto const code = text::number<uint32_t>(digits, base);
    return code > 0u && text::is_scalar(*code) ? std::optional(char32_t(*code)) : std::nullopt;
}

bool XmlReader::next()
{
    if (m_error)
        return false;
    while (!m_rest.empty()) {
        if (m_rest.front() != '<') {
            size_t const end = std::min(m_rest.find('<'), m_rest.size());
            m_event = Event::Text;
            m_is_literal = false;
            m_content = m_rest.substr(0, end);
            m_rest.remove_prefix(end);
            return true;
        }
        if (m_rest.starts_with("<!--")) {
            if (!skip_past("-->", "comment"))
                return false;
        } else if (m_rest.starts_with("<?")) {
            if (!skip_past("?>", "processing instruction"))
                return false;
        } else if (m_rest.starts_with("<![CDATA[")) {
            std::string_view const from = m_rest.substr(9);
            if (!skip_past("]]>", "CDATA section"))
                return false;
            m_event = Event::Text;
            m_is_literal = true;
            m_content = from.substr(0, from.size() - m_rest.size() - 3);
            return true;
        } else if (m_rest.starts_with("<!")) {
            if (!skip_document_type())
                return false;
        } else {
            return read_markup();
        }
    }
    return false;
}

void XmlReader::skip_element()
{
    size_t const outside = depth() - 1;
    while (next() && depth() > outside) { }
}

bool XmlReader::read_markup()
{
    size_t const end = end_of_tag(m_rest);
    if (end == m_rest.npos)
        return fault("tag without an end");
    std::string_view tag = m_rest.substr(1, end - 1);
    m_rest.remove_prefix(end + 1);

    if (tag.starts_with('/')) {
        m_event = Event::End;
        m_name = tag.substr(1, tag.find_last_not_of(SPACE));
        m_content = {};
        if (m_open.empty())
            return fault(fmt::format("</{}> without a start tag", m_name));
        if (m_open.back() != m_name)
            return fault(fmt::format("expected </{}>, found </{}>", m_open.back(), m_name));
        m_open.pop_back();
        m_name = shown_name(m_name);
        return true;
    }
    m_event = tag.ends_with('/') ? Event::Empty : Event::Start;
    if (m_event == Event::Empty)
        tag.remove_suffix(1);
    m_name = tag.substr(0, tag.find_first_of(SPACE));
    m_content = tag.substr(m_name.size());
    if (m_event == Event::Start) {
        if (m_open.size() == MAX_DEPTH)
            return fault("elements are nested too deeply");
        m_open.push_back(m_name);
    }
    m_name = shown_name(m_name);
    return true;
}

bool XmlReader::skip_past(std::string_view end, char const* what)
{
    size_t const at = m_rest.find(end, 2);
    if (at == m_rest.npos)
        return fault(fmt::format("{} without an end", what));
    m_rest.remove_prefix(at + end.size());
    return true;
}

// A document type may declare entities between brackets; they are passed over, never expanded.
bool XmlReader::skip_document_type()
{
    int depth = 0;
    for (size_t i = 0; i < m_rest.size(); ++i) {
        if (m_rest[i] == '<')
            ++depth;
        else if (m_rest[i] == '>' && --depth == 0) {
            m_rest.remove_prefix(i + 1);
            return true;
        }
    }
    return fault("document type without an end");
}

bool XmlReader::fault(std::string message)
{
    m_error = std::move(message);
    return false;
}

std::vector<XmlReader::Attribute> XmlReader::attributes() const
{
    std::vector<Attribute> result;
    std::string_view rest = m_content;
    while (auto const attribute = next_attribute(rest)) {
        if (std::any_of(result.begin(), result.end(), [&](Attribute const& a) { return a.name == attribute->name; }))
            continue;
        result.push_back(*attribute);
        if (result.size() == MAX_ATTRIBUTES)
            break;
    }
    return result;
}

std::string XmlReader::attribute_text(std::string_view name) const
{
    std::string_view const written = xml_attribute_value(name).value_or("");
    return unescape_xml(written).value_or(std::string(written));
}

std::optional<std::string_view> XmlReader::xml_attribute_value(std::string_view name) const
{
    std::string_view rest = m_content;
    while (auto const attribute = next_attribute(rest)) {
        if (attribute->name == name)
            return attribute->value;
    }
    return std::nullopt;
}

std::optional<std::string> XmlReader::text() const
{
    return m_is_literal ? std::string(m_content) : unescape_xml(m_content);
}

std::optional<std::string> unescape_xml(std::string_view text)
{
    std::string result;
    size_t from = 0;
    for (size_t at; (at = text.find('&', from)) != text.npos;) {
        result += text.substr(from, at - from);
        size_t const end = text.find(';', at);
        if (end == text.npos || !append_reference(result, text.substr(at + 1, end - at - 1)))
            return std::nullopt;
        from = end + 1;
    }
    result += text.substr(from);
    return result;
}

std::string escape_xml(std::string_view text, std::string_view also)
{
    constexpr std::pair<char, std::string_view> ESCAPES[] = {{'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"},
        {'"', "&quot;"}, {'\'', "&apos;"}, {'\t', "&#x9;"}, {'\n', "&#xA;"}, {'\r', "&#xD;"}};
    std::string const escaped = "&<>" + std::string(also);
    std::string result;
    result.reserve(text.size() + text.size() / 16);
    for (char const c : text) {
        auto const* const escape = std::ranges::find(ESCAPES, c, &std::pair<char, std::string_view>::first);
        if (escape != std::end(ESCAPES) && text::contains(escaped, c))
            result += escape->second;
        else
            result += c;
    }
    return result;
}

} // namespace vembra::formats
