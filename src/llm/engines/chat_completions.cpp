#include "base/log.h"
#include "base/text.h"
#include "llm/engines/engines.h"
#include "llm/engines/line_stream.h"
#include "llm/engines/request_json.h"
#include "net/url.h"

#include <algorithm>
#include <fmt/format.h>
#include <tuple>

namespace vembra::llm {

LocalGenerationGuards default_local_guards(uint32_t token_cap)
{
    return {.stop = {"<|im_end|>", "<|endoftext|>", "<|eot_id|>"}, .token_cap = token_cap};
}

LocalGenerationGuards own_server_guards(uint32_t token_cap)
{
    LocalGenerationGuards guards = default_local_guards(token_cap);
    guards.stop.insert(guards.stop.end(), {"\n=== GROUNDED LOCAL MEMORY CITATIONS ===", "\nUser:"});
    guards.repeat_last_n = 128;
    return guards;
}

namespace {
// Some models' templates know no system role. They get the instructions with the user's first words.
std::vector<ChatTurn> with_folded_system(std::string_view system_prompt, std::vector<ChatTurn> turns)
{
    auto const first = std::ranges::find(turns, "user", &ChatTurn::role);
    if (first != turns.end())
        first->content = fmt::format("{}\n\n{}", system_prompt, first->content);
    else
        turns.push_back({"user", std::string(system_prompt)});
    return turns;
}

Json completion_body(CompletionServer server, ModelRequest const& request, bool fold_system)
{
    std::string_view const system_prompt = text::trim(request.system_prompt);
    Json body = {{"model", request.model}, {"stream", true}, {"temperature", number(request.temperature)}};
    body["messages"] = fold_system && !system_prompt.empty()
        ? messages_with_system("", with_folded_system(system_prompt, request.turns))
        : messages_with_system(system_prompt, request.turns);
    bool const is_own = server == CompletionServer::Own;
    if (is_own)
        body["cache_prompt"] = true;
    // OpenAI's newer models think before they answer and refuse a temperature of one's own.
    if (text::starts_with_any(request.model, {"gpt-5", "o1", "o3", "o4"}))
        body.erase("temperature");
    if (!request.guards)
        return body;

    LocalGenerationGuards const& guards = *request.guards;
    constexpr size_t MOST_STOPS_ELSEWHERE = 4;
    body["max_tokens"] = guards.token_cap;
    if (is_own) {
        body["n_predict"] = guards.token_cap;
        body["repeat_penalty"] = number(guards.repeat_penalty);
        if (guards.repeat_last_n)
            body["repeat_last_n"] = *guards.repeat_last_n;
    }
    auto const end = guards.stop.begin()
        + ptrdiff_t(is_own ? guards.stop.size() : std::min(guards.stop.size(), MOST_STOPS_ELSEWHERE));
    if (!guards.stop.empty())
        body["stop"] = std::vector(guards.stop.begin(), end);
    return body;
}

net::HttpRequest completion_request(std::string_view endpoint, std::string_view bearer_key, Json const& body)
{
    net::HttpRequest post = json_post(net::join_url(endpoint, "/v1/chat/completions"), body);
    if (!bearer_key.empty())
        post.headers.push_back({"Authorization", "Bearer " + std::string(bearer_key), true});
    return post;
}

bool refuses_system_role(net::HttpResponse const& response)
{
    return response.status == 400
        && text::contains_any(
            text::lower(response.body), {"conversation roles must alternate", "system role", "jinja exception"});
}
} // namespace

Result<void> stream_chat_completion(net::HttpClient& client, CompletionServer server, ModelRequest const& request,
    std::string_view bearer_key, LocalAnswer& answer, std::stop_token stop)
{
    LineStream const stream {.on_line = [&](std::string_view line) -> Result<Line> {
                                 for (std::string_view const field : {"data: ", "error: "}) {
                                     if (line.starts_with(field))
                                         line = text::trim(line.substr(field.size()));
                                 }
                                 if (line == "[DONE]")
                                     return Line::Last;
                                 Json const event = Json::parse(line, nullptr, false);
                                 if (std::string const error = error_in(event); !error.empty())
                                     return fail("Local/OpenAI server stream error: " + error);
                                 std::string const delta = text_at(event, "/choices/0/delta/content");
                                 if (delta.empty())
                                     return Line::Other;
                                 return TRY(answer.take(delta)) ? Line::Text : Line::Last;
                             },
        .connection_error = "Local/OpenAI server connection error: ",
        .piece_error = "Stream chunk error: "};
    auto const ask = [&](bool fold_system) -> Result<net::HttpResponse> {
        return stream_lines(client,
            completion_request(request.endpoint, bearer_key, completion_body(server, request, fold_system)), stream,
            stop);
    };

    net::HttpResponse response = TRY(ask(false));
    if (refuses_system_role(response) && !text::trim(request.system_prompt).empty()) {
        log::warn("vembra_core::llm",
            "Local/OpenAI server rejected system role/template with HTTP 400; retrying with system prompt folded into "
            "first user turn");
        response = TRY(ask(true));
    }
    if (!response.is_success())
        return fail(fmt::format("Local/OpenAI server HTTP {}: {}", net::status_text(response.status), response.body));
    return answer.finish();
}

Result<std::string> complete_json_local(net::HttpClient& client, std::string_view endpoint, std::string_view bearer_key,
    std::string const& model, std::string const& system_prompt, std::string const& prompt, std::stop_token stop)
{
    constexpr char JSON_GRAMMAR[] = R"__(root ::= object
value ::= object | array | string | number | ("true" | "false" | "null") ws
object ::= "{" ws ( string ":" ws value ("," ws string ":" ws value)* )? "}" ws
array ::= "[" ws ( value ("," ws value)* )? "]" ws
string ::= "\"" ( [^"\\\x7F\x00-\x1F] | "\\" (["\\/bfnrt] | "u" [0-9a-fA-F]{4}) )* "\"" ws
number ::= ("-"? ([0-9] | [1-9] [0-9]*)) ("." [0-9]+)? ([eE] [-+]? [0-9]+)? ws
ws ::= ([ \t\n] ws)?)__";
    net::HttpRequest request = completion_request(endpoint, bearer_key,
        {{"model", model}, {"stream", false}, {"temperature", 0.1}, {"cache_prompt", true}, {"grammar", JSON_GRAMMAR},
            {"messages", {{{"role", "system"}, {"content", system_prompt}}, {{"role", "user"}, {"content", prompt}}}}});
    request.time_limit = request.stall_limit = std::chrono::seconds(60);
    auto const response = client.send(request, stop);
    if (!response)
        return fail(response.error().prefixed("GGUF JSON extraction connection error: "));
    if (!response->is_success())
        return fail(
            fmt::format("GGUF JSON server returned HTTP {}: {}", net::status_text(response->status), response->body));
    Json::json_pointer const content("/choices/0/message/content");
    std::string output = "{}";
    try {
        Json const answer = Json::parse(response->body);
        if (answer.contains(content) && answer[content].is_string())
            output = answer[content].get<std::string>();
    } catch (Json::exception const&) {
        return fail("Failed to parse response JSON");
    }
    try {
        std::ignore = Json::parse(output);
    } catch (Json::parse_error const& error) { // whose text repeats what it has read
        return fail(fmt::format("Model output was not valid JSON (character {} of {})", error.byte, output.size()));
    }
    return output;
}

std::string_view cause_for_log(Error const& error)
{
    std::string_view const message = error.message;
    size_t const answered = std::min(message.find(" HTTP "), message.find(" stream error"));
    return message.substr(0, answered == message.npos ? answered : message.find(": ", answered));
}

} // namespace vembra::llm
