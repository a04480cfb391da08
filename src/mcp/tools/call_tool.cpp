#include "base/lists.h"
#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/vault_bridge/client.h"
#include "mcp/tools/memory_context.h"
#include "mcp/tools/tool.h"
#include "rules/personal_data.h"
#include "rules/secrets.h"
#include "storage/activity/sessions.h"
#include "storage/documents/documents.h"
#include "storage/knowledge/decisions.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
struct Tool {
    std::string_view name;
    Result<ToolAnswer> (*run)(ToolCall const&);
};

constexpr Tool TOOLS[] = {
    {"ask_memory", ask_memory},
    {"search_workstream", search_workstream},
    {"search_documents", search_documents},
    {"get_document_chunks", get_document_chunks},
    {"get_daily_standup", get_daily_standup},
    {"get_project_context", get_project_context},
    {"get_active_context", get_active_context},
    {"record_decision", record_decision},
    {"get_morning_briefing", get_morning_briefing},
    {"get_handoff_prompt", get_handoff_prompt},
};

// In double quotes, which tell where it ends and by which it is found when the memory is erased.
std::string in_quotes(std::string_view text)
{
    constexpr size_t MOST = 300; // characters
    std::string const shown = text::collapse_white_space(without_invisible(text));
    return fmt::format("\"{}\"", text::replace_all(text::first_chars(shown, MOST), "\"", "'"));
}

std::string what_is_asked(Json const& arguments)
{
    std::vector<std::string> parts;
    for (auto const& [name, value] : arguments.items())
        parts.push_back(name + ": " + (value.is_string() ? value.get<std::string>() : value.dump()));
    return in_quotes(text::join(parts, ", "));
}

constexpr char NOTHING_YET[] = "Vembra's memory is still empty. It fills with what the user works on while the Vembra "
                               "program runs, and the user can "
                               "add documents in its window. Nothing can be found before that.";

bool is_empty(ToolCall const& call)
{
    storage::Storage& storage = call.daemon.storage();
    auto const has_none = [](auto const& found) { return found && found->empty(); };
    return has_none(storage::list_document_artifacts(storage, call.vault, 1))
        && has_none(storage::list_decisions(storage, call.vault, std::nullopt, 1))
        && has_none(
            storage::list_sessions_overlapping(storage, call.vault, 0, call.daemon.clock().now_ms() + DAY_MS, 1));
}

void note(daemon::DaemonRuntimeState& daemon, VaultId const& vault, records::VaultProfile const& profile,
    std::string_view event, std::string_view summary, std::string_view marks = {})
{
    auto const appended = storage::append_audit_event(daemon.storage(), vault, event,
        rules::redact_secrets_and_phi(summary, keeps_personal_data_strictly(profile.compliance_mode))
            + std::string(marks));
    if (!appended)
        daemon.storage_health().record_failure(appended.error());
}

} // namespace

Result<VaultId> open_vault(daemon::DaemonRuntimeState& daemon)
{
    auto vault = daemon.open_vault();
    if (!vault && vault.error().code == ErrorCode::Locked) {
        auto const fetched = daemon::fetch_vault_key(daemon.storage(), daemon.active_vault_id());
        vault = fetched ? daemon.load_vault_again() : fail(fetched.error());
    }
    if (vault)
        return vault->id;
    if (vault.error().code != ErrorCode::Locked)
        return fail(vault.error());
    if (VaultId const& closed = daemon.active_vault_id(); closed.is_isolated()) // no passphrase opens it
        return fail(ErrorCode::Failed,
            fmt::format(
                "VAULT_LOCKED: {}. Open the Vembra desktop app, which asks there, then retry.", vault.error().message));
    return fail(ErrorCode::Locked,
        fmt::format("VAULT_LOCKED: Vembra vault '{}' is passphrase-locked ({}). Open the Vembra desktop app and unlock "
                    "your vault with your passphrase, then retry.",
            daemon.active_vault_id().text(), vault.error().message));
}

Result<ToolCall> open_call(daemon::DaemonRuntimeState& daemon, Json const& arguments, Caller caller)
{
    VaultId const vault = TRY(open_vault(daemon));
    TRY(daemon.privacy_gate().load_rules()); // which the user may have changed in the window
    return ToolCall {
        daemon, vault, storage::vault_profile_in_force(daemon.storage(), vault), arguments, std::move(caller)};
}

std::string redact(ToolCall const& call, std::string_view text)
{
    std::string const shown = without_invisible(text);
    return keeps_personal_data_strictly(call.profile.compliance_mode) ? rules::redact_secrets_and_phi(shown, true)
                                                                      : rules::redact_secrets(shown);
}

std::string marked(ToolCall const& call, std::string_view source, std::string_view text)
{
    return wrap_memory_context(call.vault.text(), source, text::trim_end(redact(call, text)));
}

void audit(ToolCall const& call, std::string_view name, std::string_view detail, std::vector<std::string> const& shown)
{
    note(call.daemon, call.vault, call.profile, "MCP_TOOL_INVOKED",
        fmt::format("tool={} client={} asked={} {}", name, in_quotes(call.caller.client), what_is_asked(call.arguments),
            without_invisible(detail)),
        " " + storage::marks_of_shown(shown));
}

void audit_refusal(daemon::DaemonRuntimeState& daemon, Caller const& caller, std::string_view name,
    Json const& arguments, std::string_view reason)
{
    VaultId const vault = daemon.active_vault_id();
    note(daemon, vault, storage::vault_profile_in_force(daemon.storage(), vault), "MCP_TOOL_REFUSED",
        fmt::format("tool={} client={} asked={} refused={}", in_quotes(name), in_quotes(caller.client),
            what_is_asked(arguments), in_quotes(reason)));
}

std::vector<std::string> shown_in(std::vector<records::ChatCitation> const& passages)
{
    std::vector<std::string> shown;
    for (records::ChatCitation const& passage : passages) {
        for (std::string const& one : {passage.artifact_id.value_or(""), passage.file_path_or_url}) {
            if (!one.empty())
                add_new(shown, one);
        }
    }
    return shown;
}

Result<std::string> required_text(Json const& arguments, std::string_view name)
{
    std::optional<std::string> const value = optional_text(arguments, name);
    if (!value)
        return fail(ErrorCode::Invalid, fmt::format("Missing required '{}' argument", name));
    std::string trimmed(text::trim(*value));
    if (trimmed.empty())
        return fail(ErrorCode::Invalid, fmt::format("Argument '{}' cannot be empty", name));
    return trimmed;
}

std::optional<std::string> optional_text(Json const& arguments, std::string_view name)
{
    auto const found = arguments.find(name);
    return found != arguments.end() && found->is_string() ? std::optional(found->get<std::string>()) : std::nullopt;
}

std::optional<std::string> trimmed_text(Json const& arguments, std::string_view name)
{
    std::string const value = optional_text(arguments, name).value_or("");
    std::string_view const trimmed = text::trim(value);
    return trimmed.empty() ? std::nullopt : std::optional<std::string>(trimmed);
}

size_t limit(Json const& arguments, size_t otherwise, size_t most)
{
    auto const found = arguments.find("limit");
    return found != arguments.end() && found->is_number_unsigned() ? std::min(found->get<size_t>(), most) : otherwise;
}

Result<ToolCall> open_tool_call(daemon::DaemonRuntimeState& daemon, Json const& arguments, Caller caller)
{
    auto const named_vault = arguments.find("vault_id");
    if (named_vault != arguments.end() && !named_vault->is_null())
        return fail(ErrorCode::Invalid,
            "Access denied: caller-supplied 'vault_id' overrides are disabled; MCP tools are strictly bound to the "
            "active authorized vault.");
    return open_call(daemon, arguments, std::move(caller));
}

Result<std::string> run_tool(ToolCall const& call, std::string_view name)
{
    auto const tool = std::ranges::find(TOOLS, name, &Tool::name);
    if (tool == std::end(TOOLS))
        return fail(ErrorCode::NotFound, fmt::format("Unknown Vembra MCP tool '{}'", name));

    ToolAnswer answer = TRY(tool->run(call));
    if (!answer.text.empty() && is_empty(call))
        answer = {.text = NOTHING_YET, .audit_detail = "empty"};
    std::string text = answer.head;
    if (!answer.text.empty())
        text += marked(call, name, answer.text);
    audit(call, name, fmt::format("{} bytes={}", answer.audit_detail, text.size()), answer.shown);
    return text;
}

Result<std::string> call_tool(
    daemon::DaemonRuntimeState& daemon, std::string_view name, Json const& arguments, Caller const& caller)
{
    auto answer = run_tool(TRY(open_tool_call(daemon, arguments, caller)), name);
    // The key was called back on the way. Who lends it may do so again, or it is told that the memory is locked.
    if (!answer && answer.error().code == ErrorCode::Locked)
        answer = run_tool(TRY(open_tool_call(daemon, arguments, caller)), name);
    return answer;
}

} // namespace vembra::mcp::tools
