#pragma once

#include "base/result.h"
#include "mcp/protocol/versions.h"
#include "records/vault_id.h"
#include "records/vault_profile.h"

#include <span>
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

// Fails when the vault's key isn't there, and says what to do then.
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

struct Tool {
    std::string_view name;
    Result<ToolAnswer> (*run)(ToolCall const&);
    std::string_view text_member = "summary"; // what the announced schema calls its text
    bool is_wrapped = true; // as data that isn't to be trusted
};

// The tools that this program has. Those of the catalogue that aren't here aren't announced.
std::span<Tool const> all_tools();

Result<ToolAnswer> ask_memory(ToolCall const&);
Result<ToolAnswer> search_workstream(ToolCall const&);
Result<ToolAnswer> search_documents(ToolCall const&);
Result<ToolAnswer> get_document_chunks(ToolCall const&);
Result<ToolAnswer> get_project_context(ToolCall const&);
Result<ToolAnswer> get_active_context(ToolCall const&);
Result<ToolAnswer> get_daily_standup(ToolCall const&);
Result<ToolAnswer> get_morning_briefing(ToolCall const&);
Result<ToolAnswer> get_handoff_prompt(ToolCall const&);
// Writes, and so it isn't among the tools before the server can ask the user for consent.
Result<ToolAnswer> record_decision(ToolCall const&);

// How tools read their arguments. The required text is trimmed and not empty; a limit that is no whole number from 0 on
// counts as not given.
Result<std::string> required_text(Json const& arguments, std::string_view name);
std::optional<std::string> optional_text(Json const& arguments, std::string_view name);
std::optional<std::string> trimmed_text(Json const& arguments, std::string_view name); // a blank one isn't given
size_t limit(Json const& arguments, size_t otherwise, size_t most);

// Runs a tool from the request to the finished result: its vault, redaction, the wrapper, the audit.
struct ToolResult {
    std::string text;
    Json structured; // has the text too, because many assistants read nothing else when it is there
};
Result<ToolResult> call_tool(daemon::DaemonRuntimeState&, std::string_view name, Json const& arguments);

} // namespace vembra::mcp::tools
