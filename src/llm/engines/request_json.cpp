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

std::string error_in(Json const& json)
{
    if (!json.is_object() || !json.contains("error") || json["error"].is_null())
        return {};
    if (std::string message = text_at(json, "/error/message"); !message.empty())
        return message;
    return json["error"].is_string() ? json["error"].get<std::string>() : json["error"].dump();
}

} // namespace vembra::llm
