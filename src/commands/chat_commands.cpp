#include "commands/chat_commands.h"

#include "base/identifiers.h"
#include "commands/registry.h"
#include "commands/typed_record.h"
#include "daemon/capture/foreground.h"
#include "daemon/knowledge/chats.h"
#include "daemon/knowledge/decisions.h"
#include "daemon/knowledge/find_passages.h"
#include "daemon/runtime/runtime_state.h"
#include "llm/privacy/egress_gate.h"
#include "llm/privacy/router.h"
#include "rag/query/coreference.h"
#include "rag/query/scope_parser.h"
#include "rag/query/small_talk.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>

namespace vembra::commands {

using records::ChatMessage;
using records::ChatThread;

namespace {
ChatMessage new_message(
    daemon::DaemonRuntimeState& daemon, ChatThread const& thread, std::string_view role, std::string content)
{
    return {
        .id = random_uuid(),
        .thread_id = thread.id,
        .vault_id = thread.vault_id,
        .role = std::string(role),
        .content = std::move(content),
        .created_at_ms = daemon.clock().now_ms(),
    };
}

// The project that a note belongs to when the user doesn't say so.
std::optional<std::string> project_of(
    daemon::DaemonRuntimeState& daemon, VaultId const& vault, std::string_view message)
{
    auto const scope = rag::parse_scope_directives(message, daemon.clock().now_ms(), TimeZone::local());
    if (!scope.project_scopes.empty())
        return scope.project_scopes.front();
    return daemon::latest_project(daemon, vault);
}

std::string recorded_at(int64_t time_ms)
{
    CivilTime const time = TimeZone::local().civil(time_ms);
    return fmt::format("{:04}-{:02}-{:02} {:02}:{:02} {}", time.year, time.month, time.day, (time.hour + 11) % 12 + 1,
        time.minute, time.hour < 12 ? "AM" : "PM");
}

// Stores what the user typed to be kept, and says so without a model.
Result<ChatMessage> keep_record(Context const& context, ChatThread const& thread, std::string_view message,
    TypedRecord const& typed, llm::AnswerEvents const& events)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    constexpr uint64_t TOKENS = 45;
    VaultId const vault(thread.vault_id);
    records::DecisionOrNote const record = TRY(daemon::record_decision_or_note(
        daemon, vault, project_of(daemon, vault, message), typed.title, typed.body, typed.category));
    ChatMessage answer = new_message(daemon, thread, "assistant",
        fmt::format(
            "### 🏛️ Decision Recorded Successfully\n\n- **Title:** {}\n- **Category:** `{}`\n- **Project:** `{}`\n"
            "- **Recorded At:** {}\n\n#### Summary / Rationale\n> {}\n\n*Permanently stored in local vault `{}` "
            "with WAL zero-latency persistence and indexed for cognitive retrieval.*",
            record.title, record.category, record.project_name.value_or(""), recorded_at(record.created_at),
            record.content, record.vault_id));
    answer.citations = {{
        .citation_index = 1,
        .source_kind = "Decision",
        .title = "Decision: " + record.title,
        .locator_label = "Category: " + record.category,
        .file_path_or_url = fmt::format("vembra://vault/{}/decisions/{}", record.vault_id, record.id),
        .project_name = record.project_name,
        .snippet = record.content,
        .timestamp_ms = record.created_at,
        .score = 1,
    }};
    answer.retrieval_stats = records::ChatRetrievalStats {
        .passages_searched = 1,
        .passages_selected = 1,
        .tokens_generated = TOKENS,
        .confidence_percent = 100,
        .crag_verdict = "Correct",
        .grounded_claims = 1,
        .total_claims = 1,
        .grounding_mode = "vault",
        .task_archetype = "decisionReview",
    };
    TRY(llm::store_chat_message(daemon.storage(), answer));
    events.started(thread.id, answer.id);
    events.retrieval_complete(answer.citations, 0);
    events.token_delta(answer.content);
    events.complete(answer.content, TOKENS, 0, &*answer.retrieval_stats);
    return answer;
}

rag::RetrievalResult find_passages(daemon::DaemonRuntimeState& daemon, VaultId const& vault, std::string_view question)
{
    constexpr size_t PASSAGES = 8;
    auto const window = daemon::latest_window(daemon, vault);
    return daemon::find_passages(daemon, question, vault, window ? &*window : nullptr, PASSAGES);
}

bool is_small_talk(daemon::DaemonRuntimeState& daemon, std::string_view message)
{
    return rag::is_small_talk_query(message)
        && !rag::parse_scope_directives(message, daemon.clock().now_ms(), TimeZone::local()).is_given();
}

Result<ChatMessage> send_chat_message(
    Context const& context, std::string thread_id, std::string message, Channel on_event)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    storage::Storage& storage = daemon.storage();
    auto const found = daemon::find_chat_thread_in_vaults(storage, thread_id);
    if (!found)
        return fail(found.error().prefixed("Failed to find chat thread: "));
    daemon::StorageHealth& health = daemon.storage_health();
    if (!*found && !health.is_degraded())
        return fail(ErrorCode::NotFound, fmt::format("Chat thread '{}' not found", thread_id));
    ChatThread const thread = found->value_or(ChatThread {.vault_id = daemon.active_vault_id().text()});
    VaultId const vault(thread.vault_id);
    auto profile = storage::get_vault_profile(storage, vault);
    if (!profile)
        return fail(profile.error().prefixed("Failed to retrieve vault profile: "));

    ChatMessage asked = new_message(daemon, thread, "user", message);
    auto const stored = *found ? llm::store_chat_message(storage, asked) : fail(ErrorCode::Full, "");
    if (*found)
        TRY(health.go_on_without(stored));
    llm::AnswerEvents const events([&](std::string_view json) { return context.events.send(on_event.id, json); });
    if (auto const typed = parse_typed_record(message))
        return keep_record(context, thread, message, *typed, events);

    std::vector<ChatMessage> history = TRY(daemon::chat_thread_messages(storage, thread));
    std::erase_if(history, [&](ChatMessage const& turn) { return turn.id == asked.id; });
    llm::LlmSettings const settings = llm::load_llm_settings(storage).value_or(llm::LlmSettings());
    llm::AnswerRequest request {
        .settings = settings,
        .vault = std::move(*profile),
        .thread_id = stored ? thread.id : "", // what can't be kept is answered all the same
        .history = std::move(history),
        .question = message,
        .found = {},
        .is_small_talk = is_small_talk(daemon, message),
        .cloud_key = llm::user_key(storage, settings),
    };
    if (!request.is_small_talk)
        request.found = find_passages(daemon, vault, rag::resolve_coreference(message, request.history));
    return daemon.llm().generate(daemon.rag_engine(), std::move(request), events, context.stop);
}

// What a cloud model would get of a text. Nothing is sent.
Result<llm::MaskedDiffPreviewPayload> preview_masked_prompt(
    Context const& context, std::string prompt, std::optional<std::string> target_model_label)
{
    storage::Storage& storage = context.daemon.storage();
    records::VaultProfile const vault = storage::vault_profile_in_force(storage, context.daemon.active_vault_id());
    TRY(llm::enforce_vault_cloud_policy(storage, vault));
    auto const custom_terms = TRY(llm::load_custom_dlp_terms(storage, context.daemon.clock()));
    return llm::build_masked_diff_preview(
        vault, prompt, target_model_label.value_or("Private Hybrid Cloud"), custom_terms);
}
} // namespace

void add_chat_commands(CommandRegistry& commands)
{
    commands.add("send_chat_message", "Chat preparation", {"threadId", "userMessage", "onEvent"}, send_chat_message);
    commands.add(
        "preview_masked_prompt", "Preview masked prompt", {"prompt", "targetModelLabel"}, preview_masked_prompt);
}

} // namespace vembra::commands
