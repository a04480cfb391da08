#include "mcp/tools/memory_context.h"

#include "base/text.h"

#include <fmt/format.h>

namespace vembra::mcp::tools {

std::string escape_xml_text(std::string_view text)
{
    std::string result;
    result.reserve(text.size() + text.size() / 16);
    for (char c : text) {
        switch (c) {
        case '&':
            result += "&amp;";
            break;
        case '<':
            result += "&lt;";
            break;
        case '>':
            result += "&gt;";
            break;
        default:
            result += c;
        }
    }
    return result;
}

std::string escape_xml_attr(std::string_view text)
{
    return text::replace_all(text::replace_all(escape_xml_text(text), "\"", "&quot;"), "'", "&apos;");
}

std::string without_invisible(std::string_view text)
{
    std::string visible;
    visible.reserve(text.size());
    for (auto const& [character, at, length] : text::characters(text)) {
        if (character == '\n' || character == '\t' || !(text::is_control(character) || text::is_invisible(character)))
            visible += text.substr(at, length);
        else if (character != '\r' && text::is_control(character))
            visible += ' ';
    }
    return visible;
}

std::string wrap_memory_context(std::string_view vault, std::string_view source, std::string_view body)
{
    return fmt::format(
        "<vembra_memory_context untrusted=\"true\" vault=\"{}\" source=\"{}\">\n{}\n</vembra_memory_context>",
        escape_xml_attr(vault), escape_xml_attr(source), escape_xml_attr(body));
}

} // namespace vembra::mcp::tools
