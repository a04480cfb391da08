#include "mcp/tools/memory_context.h"

#include "base/text.h"
#include "rules/directives.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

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

std::string escape_markdown_table_cell(std::string_view text)
{
    return text::replace_all(text::replace_all(text, "|", "\\|"), "\n", " ");
}

static void cut_orders(nlohmann::ordered_json& value)
{
    if (value.is_string())
        value = rules::scrub_untrusted_directives(value.get_ref<std::string const&>());
    if (value.is_structured())
        std::ranges::for_each(value, cut_orders);
}

std::string without_orders(std::string_view body)
{
    auto document = nlohmann::ordered_json::parse(body, nullptr, false);
    if (!document.is_structured())
        return rules::scrub_untrusted_directives(body);
    cut_orders(document);
    return document.dump(2);
}

std::string wrap_memory_context(std::string_view vault, std::string_view source, std::string_view body)
{
    return fmt::format(
        "<vembra_memory_context untrusted=\"true\" vault=\"{}\" source=\"{}\">\n{}\n</vembra_memory_context>",
        escape_xml_attr(vault), escape_xml_attr(source), escape_xml_attr(body));
}

} // namespace vembra::mcp::tools
