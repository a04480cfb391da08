#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/vault_bridge/client.h"
#include "mcp/tools/memory_context.h"
#include "mcp/tools/tool.h"
#include "rules/personal_data.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
struct Tool {
    std::string_view name;
    Result<ToolAnswer> (*run)(ToolCall const&);
    std::string_view text_member = "summary"; // what the announced schema calls its text
    bool is_wrapped = true; // as data that isn't to be trusted
};

constexpr Tool TOOLS[] = {
    {"ask_memory", ask_memory, "answer"},
    {"search_workstream", search_workstream},
    {"search_documents", search_documents},
    {"get_document_chunks", get_document_chunks},
    {.name = "get_daily_standup", .run = get_daily_standup, .is_wrapped = false},
    {.name = "get_project_context", .run = get_project_context, .is_wrapped = false},
    {"get_active_context", get_active_context},
    {.name = "record_decision", .run = record_decision, .is_wrapped = false},
    {.name = "get_morning_briefing", .run = get_morning_briefing, .is_wrapped = false},
    {.name = "get_handoff_prompt", .run = get_handoff_prompt, .is_wrapped = false},
};

} // namespace

Result<VaultId> open_vault(daemon::DaemonRuntimeState& daemon)
{
    auto vault = daemon.open_vault();
    if (!vault && vault.error().code == ErrorCode::Locked) {
        auto const fetched = daemon::fetch_vault_key(daemon.storage(), daemon.active_vault_id());
        vault = fetched ? daemon.open_vault() : fail(fetched.error());
    }
    if (vault)
        return vault->id;
    if (vault.error().code != ErrorCode::Locked)
        return fail(vault.error());
    return fail(ErrorCode::Locked,
        fmt::format("VAULT_LOCKED: Vembra vault '{}' is passphrase-locked ({}). Open the Vembra desktop app and unlock "
                    "your vault with your passphrase, then retry.",
            daemon.active_vault_id().text(), vault.error().message));
}

Result<ToolCall> open_call(daemon::DaemonRuntimeState& daemon, Json const& arguments)
{
    VaultId const vault = TRY(open_vault(daemon));
    return ToolCall {daemon, vault, storage::vault_profile_in_force(daemon.storage(), vault), arguments};
}

std::string redact(ToolCall const& call, std::string_view text)
{
    return rules::redact_secrets_and_phi(text, keeps_personal_data_strictly(call.profile.compliance_mode));
}

void audit(ToolCall const& call, std::string_view name, std::string_view detail)
{
    auto const appended = storage::append_audit_event(call.daemon.storage(), call.vault, "MCP_TOOL_INVOKED",
        fmt::format("tool={} client=mcp_stdio {}", name, redact(call, detail)));
    if (!appended)
        call.daemon.storage_health().record_failure(appended.error());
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

Result<ToolCall> open_tool_call(daemon::DaemonRuntimeState& daemon, Json const& arguments)
{
    auto const named_vault = arguments.find("vault_id");
    if (named_vault != arguments.end() && !named_vault->is_null())
        return fail(ErrorCode::Invalid,
            "Access denied: caller-supplied 'vault_id' overrides are disabled; MCP tools are strictly bound to the "
            "active authorized vault.");
    return open_call(daemon, arguments);
}

Result<ToolResult> run_tool(ToolCall const& call, std::string_view name)
{
    auto const tool = std::ranges::find(TOOLS, name, &Tool::name);
    if (tool == std::end(TOOLS))
        return fail(ErrorCode::NotFound, fmt::format("Unknown Vembra MCP tool '{}'", name));

    ToolAnswer answer = TRY(tool->run(call));
    std::string text = redact(call, answer.text);
    text = tool->is_wrapped ? wrap_memory_context(call.vault.text(), name, text) : without_orders(text);
    text.insert(0, answer.head);
    answer.structured["vaultId"] = call.vault.text();
    answer.structured[std::string(tool->text_member)] = text;
    audit(call, name, answer.audit_detail);
    return ToolResult {std::move(text), std::move(answer.structured)};
}

Result<ToolResult> call_tool(daemon::DaemonRuntimeState& daemon, std::string_view name, Json const& arguments)
{
    return run_tool(TRY(open_tool_call(daemon, arguments)), name);
}

} // namespace vembra::mcp::tools
