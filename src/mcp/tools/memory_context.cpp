#include "mcp/tools/memory_context.h"

#include "base/text.h"
#include "formats/xml_reader.h"

#include <fmt/format.h>

namespace vembra::mcp::tools {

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
    constexpr std::string_view QUOTES = "\"'";
    return fmt::format(
        "<vembra_memory_context untrusted=\"true\" vault=\"{}\" source=\"{}\">\n{}\n</vembra_memory_context>",
        formats::escape_xml(vault, QUOTES), formats::escape_xml(source, QUOTES), formats::escape_xml(body));
}

} // namespace vembra::mcp::tools
