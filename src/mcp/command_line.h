#pragma once

#include <filesystem>
#include <span>
#include <string_view>

namespace vembra::mcp {

// Arguments that the server doesn't know are left alone, since clients add what they like. The first database that is
// named counts; the environment variable VEMBRA_DB_PATH comes next, then the usual place.
std::filesystem::path resolve_db_path(std::span<std::string_view const> arguments);
bool asks_for_http(std::span<std::string_view const> arguments);

} // namespace vembra::mcp
