#pragma once

#include "mcp/protocol/versions.h"

#include <string>
#include <string_view>
#include <tl/expected.hpp>

namespace vembra::mcp {

namespace error_code {
inline constexpr int PARSE = -32700;
inline constexpr int INVALID_REQUEST = -32600;
inline constexpr int METHOD_NOT_FOUND = -32601;
inline constexpr int INVALID_PARAMS = -32602;
inline constexpr int INTERNAL = -32603;
inline constexpr int RESOURCE_NOT_FOUND = -32002;
inline constexpr int HEADER_MISMATCH = -32020; // over HTTP
inline constexpr int UNSUPPORTED_VERSION = -32022;
} // namespace error_code

// A refusal on the level of the protocol; a tool that fails is none.
struct ProtocolError {
    int code = error_code::INTERNAL;
    std::string message;
    Json data = nullptr;
};
using Answer = tl::expected<Json, ProtocolError>;
using Refusal = tl::unexpected<ProtocolError>;

// Or `otherwise`, when there is none, it is null or `object` isn't one.
Json member(Json const& object, std::string_view name, Json otherwise = nullptr);

Answer parse_message(std::string_view text);
Json error_response(Json id, ProtocolError); // the id is null where the request's own can't be told

} // namespace vembra::mcp
