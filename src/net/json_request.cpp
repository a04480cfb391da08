#include "net/json_request.h"

namespace vembra::net {

Json parse_json(std::string_view text)
{
    constexpr int DEEPEST = 200;
    return Json::parse(
        text, [](int depth, Json::parse_event_t, Json&) { return depth < DEEPEST; }, false);
}

HttpRequest json_post(std::string url, Json const& body)
{
    return {.url = std::move(url),
        .method = "POST",
        .headers = {{"Content-Type", "application/json"}},
        .body = body.dump(-1, ' ', false, Json::error_handler_t::replace),
        .time_limit = std::chrono::seconds(120)};
}

Json const& part_at(Json const& json, char const* pointer)
{
    static Json const NOTHING;
    Json::json_pointer const place(pointer);
    return json.contains(place) ? json[place] : NOTHING;
}

std::string text_at(Json const& json, char const* pointer)
{
    Json const& part = part_at(json, pointer);
    return part.is_string() ? part.get<std::string>() : "";
}

} // namespace vembra::net
