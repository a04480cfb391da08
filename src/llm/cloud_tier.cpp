#include "base/text.h"
#include "llm/answer_turn.h"
#include "llm/cloud_request.h"
#include "llm/engines/cloud.h"
#include "llm/engines/line_stream.h"
#include "llm/engines/request_json.h"
#include "net/account_portal.h"
#include "net/url.h"
#include "rules/secrets.h"
#include "storage/vaults/protected_settings.h"

#include <fmt/format.h>

namespace vembra::llm {

namespace {
constexpr size_t CONTEXT_SIZE = 4096;

// The maker's service, for users who have an account there and no key of their own.
Result<std::string> stream_managed_relay(
    AnswerTurn& turn, SecretBytes const& token, ModelRequest const& request, EmitText const& emit)
{
    std::string answer;
    LineStream const stream {.on_line = [&](std::string_view line) -> Result<Line> {
                                 if (line.starts_with("data: "))
                                     line = text::trim(line.substr(6));
                                 if (line == "[DONE]")
                                     return Line::Last;
                                 Json const event = Json::parse(line, nullptr, false);
                                 if (std::string const error = error_in(event); !error.empty())
                                     return fail("Managed Hybrid AI relay stream error: " + error);
                                 std::string const delta = text_at(event, "/delta");
                                 answer += delta;
                                 TRY(emit(delta));
                                 return delta.empty() ? Line::Other : Line::Text;
                             },
        .connection_error = "Managed Hybrid AI relay connection error: ",
        .piece_error = "Managed Hybrid AI relay connection error: "};
    net::HttpRequest post =
        json_post(net::join_url(net::account_api_base_url(turn.bridge.endpoints()), "/api/hybrid-ai/chat"),
            {{"model", request.model}, {"systemPrompt", request.system_prompt},
                {"messages", messages_with_system("", request.turns)}});
    post.headers.push_back({"Authorization", "Bearer " + std::string(text_of(token.view())), true});
    net::HttpResponse const response = TRY(stream_lines(turn.bridge.client(), std::move(post), stream, turn.stop));
    if (!response.is_success())
        return fail(
            fmt::format("Managed Hybrid AI relay HTTP {}: {}", net::status_text(response.status), response.body));
    return answer;
}

// What a service says about a key may quote it.
Error without_key(Error error, SecretBytes const& key)
{
    error.message = rules::redact_secrets(text::replace_all(error.message, text_of(key.view()), "[REDACTED]"));
    return error;
}

Result<void> answer_in_cloud(AnswerTurn& turn)
{
    LlmProvider const provider = turn.request.settings.active_provider;
    SecretBytes key = std::move(turn.request.cloud_key);
    if (key.empty())
        key = key_in_environment(provider);
    bool const has_key = !key.empty();
    if (!has_key && !net::account_api_base_url(turn.bridge.endpoints()).empty()) {
        auto token = TRY(storage::get_protected_setting(turn.engine.storage, "portal_session_token_protected_hex"));
        if (token)
            key = std::move(*token);
    }
    if (key.empty())
        return fail(ErrorCode::NotFound,
            fmt::format(
                "No API key configured for {}. Please provide your API key in Vault -> AI & Hybrid, or sign in to "
                "your Vembra account.",
                name_of(provider)));

    CloudRequest approved = TRY(CloudRequest::approve(turn.engine.storage, turn.engine.clock, turn.request.vault,
        system_prompt_unbudgeted(turn.prompt_inputs(), turn.passages),
        turn.conversation(CONTEXT_SIZE, /*is_local=*/false)));
    ModelRequest const request {
        "", turn.request.settings.active_model, approved.system_prompt(), approved.turns(), turn.temperature()};
    EmitText const emit = [&](std::string_view delta) { return turn.emit(approved.readable(delta)); };
    auto const answer = has_key
        ? stream_cloud_chat(turn.bridge.client(), turn.bridge.endpoints(), provider, key, request, emit, turn.stop)
        : stream_managed_relay(turn, key, request, emit);
    turn.say(approved.rest());
    if (!answer)
        return fail(without_key(answer.error(), key));
    if (text::trim(*answer).empty())
        return fail("The model gave no answer");
    turn.answer = approved.whole(*answer);
    return {};
}
} // namespace

Result<void> answer_with_cloud_model(AnswerTurn& turn)
{
    auto const answered = answer_in_cloud(turn);
    if (!answered && answered.error().code != ErrorCode::Cancelled)
        turn.events.error(answered.error().message);
    return answered;
}

} // namespace vembra::llm
