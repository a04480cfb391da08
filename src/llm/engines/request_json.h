#pragma once

#include "llm/prompt/conversation.h"
#include "net/json_request.h"

#include <span>
#include <string>
#include <string_view>

// The JSON that model servers are spoken to in. Only the engines include this.
namespace vembra::llm {

using net::Json;
using net::json_post;
using net::text_at;

Json number(float); // null when it isn't finite
Json messages_with_system(std::string_view system_prompt, std::span<ChatTurn const>);
std::string error_in(Json const&); // what an error record says

} // namespace vembra::llm
