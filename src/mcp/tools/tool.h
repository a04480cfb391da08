#pragma once

#include "base/result.h"
#include "mcp/protocol/versions.h"
#include "records/chat.h"
#include "records/vault_id.h"
#include "records/vault_profile.h"

#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::daemon {
class DaemonRuntimeState;
}

namespace vembra::mcp::tools {

// Who calls, and until when somebody waits for the answer.
struct Caller {
    std::string client = {}; // its name and version, as it says
    std::stop_token cancelled = {};
};

// One call of a tool, a resource or a prompt, bound to the vault that the server may serve.
struct ToolCall {
    daemon::DaemonRuntimeState& daemon;
    VaultId vault;
    records::VaultProfile profile;
    Json const& arguments; // an object
    Caller caller = {};
};

// Both fail when the vault's key isn't there, and say what to do then.
Result<VaultId> open_vault(daemon::DaemonRuntimeState&);
Result<ToolCall> open_call(daemon::DaemonRuntimeState&, Json const& arguments, Caller = {});
// The only way out for what the memory holds. Others have written some of it, so it is marked as untrusted data, and
// nothing in it can be hidden or pass for anything else. Secrets are taken out, and personal data where the vault's
// rule asks for it. `source` is the tool's name or the resource's address.
std::string marked(ToolCall const&, std::string_view source, std::string_view text);
std::string redact(ToolCall const&, std::string_view text);

// For the user, who can read later which assistant asked for what, and what it got or why it got nothing. What the
// audit log can't take doesn't fail the call.
void audit(ToolCall const&, std::string_view name, std::string_view detail, std::vector<std::string> const& shown = {});
void audit_refusal(
    daemon::DaemonRuntimeState&, Caller const&, std::string_view name, Json const& arguments, std::string_view reason);

struct ToolAnswer {
    std::string head = {}; // the server's own words before the memory's
    std::string text = {}; // Markdown, in which the memory's texts stand
    std::string audit_detail;
    std::vector<std::string> shown = {}; // the identifiers and places of documents
};

std::vector<std::string> shown_in(std::vector<records::ChatCitation> const&); // as ToolAnswer has them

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

struct Decision {
    std::string title;
    std::string content;
    std::optional<std::string> project;
    std::string category;
    std::vector<std::string> tags;
};
Result<Decision> read_decision(Json const& arguments);
std::string shown(Decision const&); // all of it, for the user who has to agree

// How tools read their arguments. The required text is trimmed and not empty; a limit that is no whole number from 0 on
// counts as not given.
Result<std::string> required_text(Json const& arguments, std::string_view name);
std::optional<std::string> optional_text(Json const& arguments, std::string_view name);
std::optional<std::string> trimmed_text(Json const& arguments, std::string_view name); // a blank one isn't given
size_t limit(Json const& arguments, size_t otherwise, size_t most);

// Runs a tool and finishes its answer: the mark, the audit.
Result<std::string> run_tool(ToolCall const&, std::string_view name);
// A tool's caller can't choose the vault. Otherwise the same as open_call().
Result<ToolCall> open_tool_call(daemon::DaemonRuntimeState&, Json const& arguments, Caller = {});
Result<std::string> call_tool(
    daemon::DaemonRuntimeState&, std::string_view name, Json const& arguments, Caller const& = {}); // both

} // namespace vembra::mcp::tools
