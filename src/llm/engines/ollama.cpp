#include "llm/engines/engines.h"
#include "llm/engines/line_stream.h"
#include "llm/engines/request_json.h"
#include "net/url.h"

#include <fmt/format.h>

namespace vembra::llm {

static Json chat_body(ModelRequest const& request)
{
    constexpr size_t USUAL_CONTEXT = 4096, SMALLEST_CONTEXT = 512;
    Json options = {{"temperature", number(request.temperature)}, {"num_ctx", USUAL_CONTEXT}};
    if (request.guards) {
        LocalGenerationGuards const& guards = *request.guards;
        if (guards.context_size)
            options["num_ctx"] = std::max(*guards.context_size, SMALLEST_CONTEXT);
        options["num_predict"] = guards.token_cap;
        options["repeat_penalty"] = number(guards.repeat_penalty);
        if (!guards.stop.empty())
            options["stop"] = guards.stop;
    }
    Json body = {{"model", request.model}, {"messages", messages_with_system(request.system_prompt, request.turns)},
        {"stream", true}, {"keep_alive", "15m"}, {"options", std::move(options)}};
    if (request.wants_json)
        body["format"] = "json";
    return body;
}

Result<void> stream_ollama_chat(
    net::HttpClient& client, ModelRequest const& request, LocalAnswer& answer, std::stop_token stop)
{
    LineStream const stream {.on_line = [&](std::string_view line) -> Result<Line> {
                                 Json const event = Json::parse(line, nullptr, false);
                                 if (std::string const error = error_in(event); !error.empty())
                                     return fail("Ollama stream error: " + error);
                                 std::string const delta = text_at(event, "/message/content");
                                 if (!delta.empty() && !TRY(answer.take(delta)))
                                     return Line::Last;
                                 if (event.is_object() && event.value("done", Json()) == true)
                                     return Line::Last;
                                 return delta.empty() ? Line::Other : Line::Text;
                             },
        .connection_error = "Ollama connection error: ",
        .piece_error = "Ollama stream chunk error: "};
    net::HttpResponse const response = TRY(stream_lines(
        client, json_post(net::join_url(request.endpoint, "/api/chat"), chat_body(request)), stream, stop));
    if (!response.is_success())
        return fail(fmt::format("Ollama HTTP {}: {}", net::status_text(response.status), response.body));
    return answer.finish();
}

Result<void> pull_ollama_model(
    net::HttpClient& client, std::string_view endpoint, std::string const& model, std::stop_token stop)
{
    net::HttpRequest request = json_post(net::join_url(endpoint, "/api/pull"), {{"name", model}, {"stream", false}});
    request.time_limit = request.stall_limit = std::chrono::seconds(600);
    auto const response = client.send(request, stop);
    if (!response)
        return fail(response.error().prefixed("Failed to reach Ollama pull API: "));
    if (!response->is_success())
        return fail(fmt::format("Ollama pull failed ({}: {})", net::status_text(response->status), response->body));
    return {};
}

} // namespace vembra::llm
