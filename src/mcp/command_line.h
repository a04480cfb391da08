#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <cstdint>
#include <filesystem>
#include <span>
#include <string_view>

namespace vembra::mcp {

// Arguments that the server doesn't know are left alone, since clients add what they like. The first database that is
// named counts; the environment variable VEMBRA_DB_PATH comes next, then the usual place.
std::filesystem::path resolve_db_path(std::span<std::string_view const> arguments);
bool asks_for_http(std::span<std::string_view const> arguments);
uint16_t http_port(std::span<std::string_view const> arguments);
// What clients have to know that ask over HTTP. It comes from standard input, from a file or from the environment, but
// never from an argument, which others on the machine can read. Where nobody chose one, it is random and so nobody's.
Result<SecretBytes> resolve_bearer_token(std::span<std::string_view const> arguments);

} // namespace vembra::mcp
