#pragma once

#include "net/http_client.h"

#include <nlohmann/json.hpp>
#include <string>
#include <string_view>

// The JSON that services are spoken to in. Only files that ask one include this.
namespace vembra::net {

using Json = nlohmann::json; // writes members in the order of their keys

// What somebody else wrote; discarded when it is none. What is nested deeper than anybody needs is left out: JSON is
// copied and written by recursion.
Json parse_json(std::string_view text);

HttpRequest json_post(std::string url, Json const& body);

Json const& part_at(Json const&, char const* pointer); // null when there is none
std::string text_at(Json const&, char const* pointer); // "/message/content"; empty when there is no text there

} // namespace vembra::net
