#pragma once

#include "llm/prompt/conversation.h"
#include "net/http_client.h"

#include <nlohmann/json.hpp>
#include <span>
#include <string>
#include <string_view>

// The JSON that model servers are spoken to in. Only the engines include this.
namespace vembra::llm {

using Json = nlohmann::json; // writes members in the order of their keys

Json number(float); // null when it isn't finite
Json messages_with_system(std::string_view system_prompt, std::span<ChatTurn const>);
net::HttpRequest json_post(std::string url, Json const& body);

std::string text_at(Json const&, char const* pointer); // "/message/content"; empty when there is no text there
std::string error_in(Json const&); // what an error record says

} // namespace vembra::llm
