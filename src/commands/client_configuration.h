#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

// The configuration files of other programs, which list the servers that those may start. Only one entry of a list is
// touched; everything else keeps its order and its form. What isn't plain JSON is refused.
namespace vembra::commands {

struct ServerEntry {
    std::string_view list; // the member of the document that holds the servers
    std::string_view name;
};

Result<bool> has_server(std::string_view document, ServerEntry);
Result<std::string> with_server(std::string_view document, ServerEntry, std::string_view server); // compact JSON
Result<std::string> without_server(std::string_view document, ServerEntry);

} // namespace vembra::commands
