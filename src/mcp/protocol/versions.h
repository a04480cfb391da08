#pragma once

#include <nlohmann/json.hpp>
#include <string_view>

namespace vembra::mcp {

// Objects list their members in ascending order, which keeps every listing stable.
using Json = nlohmann::json;

// The protocol's versions are dates, so they sort as text.
inline constexpr std::string_view KNOWN_VERSIONS[] = {
    "2024-11-05", "2025-03-26", "2025-06-18", "2025-11-25", "2026-07-28"};

// From this version on a client states its version with each request and never sends "initialize".
inline constexpr std::string_view STATELESS_VERSION = "2026-07-28";

bool is_known_version(std::string_view);
// What "initialize" answers to a client that asks for `requested`.
std::string_view agreed_version(std::string_view requested);

Json server_description(); // as "initialize" answers it, with the newest version
Json discovery(); // as "server/discover" answers it

// Adds what clients demand of every result from STATELESS_VERSION on.
void mark_complete(Json& result, std::string_view method);

} // namespace vembra::mcp
