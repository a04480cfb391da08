#include "llm/engines/cloud.h"

#include "base/text.h"
#include "llm/engines/engines.h"
#include "llm/engines/line_stream.h"
#include "llm/engines/request_json.h"
#include "net/url.h"
#include "platform/environment.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

namespace {
Json anthropic_body(ModelRequest const& request)
{
    Json messages = Json::array();
    for (ChatTurn const& turn : request.turns)
        messages.push_back({{"role", turn.role == "user" ? "user" : "assistant"}, {"content", turn.content}});
    return {{"model", request.model}, {"max_tokens", 4096}, {"temperature", number(request.temperature)},
        {"system", request.system_prompt}, {"messages", std::move(messages)}, {"stream", true}};
}

std::vector<std::string> anthropic_deltas(Json const& event)
{
    return {text_at(event, "/type") == "content_block_delta" ? text_at(event, "/delta/text") : ""};
}

Json gemini_body(ModelRequest const& request)
{
    auto const parts = [](std::string const& text) { return Json::array({{{"text", text}}}); };
    Json contents = Json::array();
    for (ChatTurn const& turn : request.turns)
        contents.push_back({{"role", turn.role == "user" ? "user" : "model"}, {"parts", parts(turn.content)}});
    Json body = {
        {"contents", std::move(contents)}, {"generationConfig", {{"temperature", number(request.temperature)}}}};
    if (request.wants_json)
        body["generationConfig"]["responseMimeType"] = "application/json";
    if (!text::trim(request.system_prompt).empty())
        body["systemInstruction"] = {{"parts", parts(request.system_prompt)}};
    return body;
}

std::vector<std::string> gemini_deltas(Json const& event)
{
    static Json::json_pointer const PARTS("/candidates/0/content/parts");
    std::vector<std::string> deltas;
    if (event.contains(PARTS) && event[PARTS].is_array()) {
        for (Json const& part : event[PARTS])
            deltas.push_back(text_at(part, "/text"));
    }
    return deltas;
}

struct CloudService {
    LlmProvider provider;
    std::string_view name; // in errors
    char const* key_variable;
    char const* model_variable;
    std::string_view default_model;
    std::string net::Endpoints::*origin;
    std::string_view path; // {} is the model
    std::vector<net::HttpHeader> headers;
    char const* key_header;
    Json (*body)(ModelRequest const&); // none: it speaks the protocol of the local servers
    std::vector<std::string> (*deltas)(Json const& event);
};

CloudService const* service_of(LlmProvider provider)
{
    static std::vector<CloudService> const services = {
        {LlmProvider::Claude, "Claude", "ANTHROPIC_API_KEY", "VEMBRA_CLAUDE_MODEL", "claude-sonnet-4-6",
            &net::Endpoints::anthropic, "/v1/messages", {{"anthropic-version", "2023-06-01"}}, "x-api-key",
            anthropic_body, anthropic_deltas},
        {LlmProvider::Gemini, "Gemini", "GEMINI_API_KEY", "VEMBRA_GEMINI_MODEL", "gemini-2.5-flash",
            &net::Endpoints::gemini, "/v1beta/models/{}:streamGenerateContent?alt=sse", {}, "x-goog-api-key",
            gemini_body, gemini_deltas},
        {LlmProvider::OpenAi, "OpenAI", "OPENAI_API_KEY", "VEMBRA_OPENAI_MODEL", "gpt-5-mini", &net::Endpoints::openai,
            "", {}, "", nullptr, nullptr},
    };
    auto const found = std::ranges::find(services, provider, &CloudService::provider);
    return found == services.end() ? nullptr : &*found;
}

std::string resolve_cloud_model(std::string_view configured, CloudService const& service)
{
    for (std::string_view const name : {text::trim(configured), platform::environment(service.model_variable)}) {
        if (!name.empty())
            return std::string(name);
    }
    return std::string(service.default_model);
}

Result<std::string> stream_from(net::HttpClient& client, net::Endpoints const& endpoints, CloudService const& service,
    SecretBytes const& key, ModelRequest const& request, EmitText const& emit, std::stop_token stop)
{
    constexpr auto ALL_THE_TIME = std::chrono::seconds(120);
    std::string answer;
    std::string const connection_error = fmt::format("{} connection error: ", service.name);
    std::string const piece_error = fmt::format("{} chunk error: ", service.name);
    LineStream const stream {.on_line = [&](std::string_view line) -> Result<Line> {
                                 if (line.starts_with("data: "))
                                     line = text::trim(line.substr(6));
                                 Json const event = Json::parse(line, nullptr, false);
                                 if (std::string const error = error_in(event); !error.empty())
                                     return fail(fmt::format("{} stream error: {}", service.name, error));
                                 for (std::string const& delta : service.deltas(event)) {
                                     answer += delta;
                                     if (!delta.empty())
                                         TRY(emit(delta));
                                 }
                                 return Line::Text;
                             },
        .connection_error = connection_error,
        .piece_error = piece_error,
        .first_patience = ALL_THE_TIME,
        .patience = ALL_THE_TIME,
        .may_end_within_line = true};

    std::string const path = fmt::format(fmt::runtime(service.path), net::percent_encoded(request.model));
    net::HttpRequest post = json_post(net::join_url(endpoints.*service.origin, path), service.body(request));
    post.headers.insert(post.headers.end(), service.headers.begin(), service.headers.end());
    post.headers.push_back({service.key_header, std::string(text_of(key.view())), true});
    net::HttpResponse const response = TRY(stream_lines(client, std::move(post), stream, stop));
    if (!response.is_success())
        return fail(fmt::format("{} API HTTP {}: {}", service.name, net::status_text(response.status), response.body));
    return answer;
}
} // namespace

Result<std::string> stream_cloud_chat(net::HttpClient& client, net::Endpoints const& endpoints, LlmProvider provider,
    SecretBytes const& key, ModelRequest request, EmitText const& emit, std::stop_token stop)
{
    CloudService const* const service = service_of(provider);
    if (!service)
        return fail(ErrorCode::Invalid, fmt::format("Unsupported cloud provider: {}", name_of(provider)));
    request.model = resolve_cloud_model(request.model, *service);
    if (service->body)
        return stream_from(client, endpoints, *service, key, request, emit, stop);
    request.endpoint = endpoints.*service->origin;
    request.turns = normalize_chat_history(request.turns);
    LocalAnswer answer(emit, {});
    TRY(stream_chat_completion(client, CompletionServer::Other, request, text_of(key.view()), answer, stop));
    return answer.text();
}

SecretBytes key_in_environment(LlmProvider provider)
{
    CloudService const* const service = service_of(provider);
    return SecretBytes(bytes_of(service ? platform::environment(service->key_variable) : ""));
}

} // namespace vembra::llm
