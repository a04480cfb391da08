#include "commands/activity_commands.h"

#include "base/text.h"
#include "commands/registry.h"
#include "daemon/capture/focus.h"
#include "daemon/capture/tracker.h"
#include "daemon/care/compliance_status.h"
#include "daemon/reports/open_loops.h"
#include "daemon/reports/reports.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"

namespace vembra::commands {

namespace {
Result<std::vector<records::ActivitySession>> get_today_sessions(Context const& context)
{
    return daemon::load_today_sessions(context.daemon, context.daemon.active_vault_id());
}

Result<daemon::WorkDay> get_day(Context const& context, int64_t time_ms)
{
    return daemon::load_day(context.daemon, context.daemon.active_vault_id(), time_ms);
}

Result<std::vector<records::ActivitySession>> get_recent_sessions(Context const& context, uint64_t limit)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    daemon.activity().flush();
    return storage::list_sessions_overlapping(
        daemon.storage(), daemon.active_vault_id(), 0, daemon.clock().now_ms(), limit);
}

Result<std::vector<records::FocusBlock>> get_focus_blocks(Context const& context)
{
    return daemon::rebuild_focus_blocks(context.daemon, context.daemon.active_vault_id());
}

Result<std::vector<records::WorkAction>> get_recent_work_actions(
    Context const& context, std::optional<std::string> session_id, std::optional<uint64_t> limit)
{
    constexpr uint64_t DEFAULT_LIMIT = 30;
    return storage::list_work_actions(
        context.daemon.storage(), context.daemon.active_vault_id(), session_id, limit.value_or(DEFAULT_LIMIT));
}

Result<daemon::ComplianceStatusSnapshot> reindex_session_embeddings(Context const& context)
{
    TRY(daemon::rebuild_focus_blocks_with_embeddings(context.daemon, context.daemon.active_vault_id()));
    auto status = TRY(daemon::ComplianceStatusSnapshot::build_for_active_vault(context.daemon));
    context.emit("compliance-state-changed", status);
    return status;
}

Result<std::vector<daemon::OpenLoopItem>> list_open_loops(
    Context const& context, std::optional<std::string> vault_id, std::optional<uint64_t> limit)
{
    constexpr uint64_t DEFAULT_LIMIT = 20;
    auto found = daemon::collect_open_loops(context.daemon.storage(),
        vault_id ? VaultId(*vault_id) : context.daemon.active_vault_id(), limit.value_or(DEFAULT_LIMIT));
    if (!found && found.error().code == ErrorCode::Locked) // the window tells of that itself
        return std::vector<daemon::OpenLoopItem>();
    return found;
}

Result<daemon::StandupReport> generate_live_standup(Context const& context)
{
    return daemon::build_standup_report(
        context.daemon, context.daemon.active_vault_id(), context.daemon.clock().now_ms());
}

Result<daemon::StandupReport> get_evening_handoff(Context const& context, std::optional<std::string> vault_id)
{
    bool const is_given = vault_id && !text::trim(*vault_id).empty();
    return daemon::build_evening_handoff(context.daemon,
        is_given ? VaultId(*vault_id) : context.daemon.active_vault_id(), context.daemon.clock().now_ms());
}
} // namespace

void add_activity_commands(CommandRegistry& commands)
{
    commands.add("get_today_sessions", "Today sessions", {}, get_today_sessions);
    commands.add("get_day", "Day", {"timeMs"}, get_day);
    commands.add("get_recent_sessions", "Recent sessions", {"limit"}, get_recent_sessions);
    commands.add("get_focus_blocks", "Focus blocks", {}, get_focus_blocks);
    commands.add("get_recent_work_actions", "Recent work actions", {"sessionId", "limit"}, get_recent_work_actions);
    commands.add("list_open_loops", "List open loops", {"vaultId", "limit"}, list_open_loops);
    commands.add("generate_live_standup", "Standup", {}, generate_live_standup);
    commands.add("get_evening_handoff", "Evening handoff", {"vaultId"}, get_evening_handoff);
    commands.add("reindex_session_embeddings", "Reindex session embeddings", {}, reindex_session_embeddings);
}

} // namespace vembra::commands
