#include "llm/engines/request_json.h"

#include "base/text.h"

#include <cmath>

namespace vembra::llm {

Json number(float value)
{
    return std::isfinite(value) ? Json(double(value)) : Json();
}

Json messages_with_system(std::string_view system_prompt, std::span<ChatTurn const> turns)
{
    Json messages = Json::array();
    if (!text::trim(system_prompt).empty())
        messages.push_back({{"role", "system"}, {"content", system_prompt}});
    for (ChatTurn const& turn : turns)
        messages.push_back({{"role", turn.role}, {"content", turn.content}});
    return messages;
}

net::HttpRequest json_post(std::string url, Json const& body)
{
    return {.url = std::move(url),
        .method = "POST",
        .headers = {{"Content-Type", "application/json"}},
        .body = body.dump(-1, ' ', false, Json::error_handler_t::replace),
        .time_limit = std::chrono::seconds(120)};
}

std::string text_at(Json const& json, char const* pointer)
{
    Json::json_pointer const place(pointer);
    return json.contains(place) && json[place].is_string() ? json[place].get<std::string>() : "";
}

std::string error_in(Json const& json)
{
    if (!json.is_object() || !json.contains("error") || json["error"].is_null())
        return {};
    if (std::string message = text_at(json, "/error/message"); !message.empty())
        return message;
    return json["error"].is_string() ? json["error"].get<std::string>() : json["error"].dump();
}

} // namespace vembra::llm
