#pragma once

#include "base/result.h"
#include "mcp/protocol/versions.h"
#include "records/vault_id.h"
#include "records/vault_profile.h"

#include <string>
#include <string_view>

namespace vembra::daemon {
class DaemonRuntimeState;
}

namespace vembra::mcp::tools {

// One call of a tool, a resource or a prompt, bound to the vault that the server may serve.
struct ToolCall {
    daemon::DaemonRuntimeState& daemon;
    VaultId vault;
    records::VaultProfile profile;
    Json const& arguments; // an object
};

// Both fail when the vault's key isn't there, and say what to do then.
Result<VaultId> open_vault(daemon::DaemonRuntimeState&);
Result<ToolCall> open_call(daemon::DaemonRuntimeState&, Json const& arguments);
std::string redact(ToolCall const&, std::string_view text); // as strictly as the vault asks
// What the audit log can't take doesn't fail the call.
void audit(ToolCall const&, std::string_view name, std::string_view detail);

struct ToolAnswer {
    std::string head = {}; // the server's own words before the memory's
    std::string text; // Markdown, in which the memory's texts stand
    Json structured = Json::object(); // what the announced schema names besides the text and the vault
    std::string audit_detail;
};

Result<ToolAnswer> ask_memory(ToolCall const&);
Result<ToolAnswer> search_workstream(ToolCall const&);
Result<ToolAnswer> search_documents(ToolCall const&);
Result<ToolAnswer> get_document_chunks(ToolCall const&);
Result<ToolAnswer> get_project_context(ToolCall const&);
Result<ToolAnswer> get_active_context(ToolCall const&);
Result<ToolAnswer> get_daily_standup(ToolCall const&);
Result<ToolAnswer> get_morning_briefing(ToolCall const&);
Result<ToolAnswer> get_handoff_prompt(ToolCall const&);
Result<ToolAnswer> record_decision(ToolCall const&);

// How tools read their arguments. The required text is trimmed and not empty; a limit that is no whole number from 0 on
// counts as not given.
Result<std::string> required_text(Json const& arguments, std::string_view name);
std::optional<std::string> optional_text(Json const& arguments, std::string_view name);
std::optional<std::string> trimmed_text(Json const& arguments, std::string_view name); // a blank one isn't given
size_t limit(Json const& arguments, size_t otherwise, size_t most);

struct ToolResult {
    std::string text;
    Json structured; // has the text too, because many assistants read nothing else when it is there
};
// Runs a tool and finishes its answer: redaction, the wrapper, the audit.
Result<ToolResult> run_tool(ToolCall const&, std::string_view name);
// A tool's caller can't choose the vault. Otherwise the same as open_call().
Result<ToolCall> open_tool_call(daemon::DaemonRuntimeState&, Json const& arguments);
Result<ToolResult> call_tool(daemon::DaemonRuntimeState&, std::string_view name, Json const& arguments); // both

} // namespace vembra::mcp::tools
