#pragma once

#include <string>
#include <string_view>

// What the memory holds was written by others, too. Everything that leaves for an assistant is therefore marked as
// untrusted data, and escaped so that it can't pass for anything else. marked() in tool.h does all of it.
namespace vembra::mcp::tools {

// Without what a model reads and a person can't see: tags, marks for direction, fillers, control characters.
std::string without_invisible(std::string_view);

std::string wrap_memory_context(std::string_view vault, std::string_view source, std::string_view body);

} // namespace vembra::mcp::tools
