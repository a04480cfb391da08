#pragma once

#include <string>
#include <string_view>

// What the memory holds was written by others, too. Everything that leaves for an assistant is therefore marked as
// untrusted data, and escaped so that it can't pass for anything else.
namespace vembra::mcp::tools {

std::string escape_xml_text(std::string_view);
std::string escape_xml_attr(std::string_view);
std::string escape_markdown_table_cell(std::string_view);

// `source` is the tool's name or the resource's address.
std::string wrap_memory_context(std::string_view vault, std::string_view source, std::string_view body);

// For reports and JSON, which clients take as they are: what reads like an order to an assistant is cut out of them.
std::string without_orders(std::string_view body);

} // namespace vembra::mcp::tools
