#include "commands/session_commands.h"

#include "base/text.h"
#include "commands/registry.h"
#include "connectors/calendar.h"
#include "daemon/care/computer_names.h"
#include "daemon/knowledge/work_span.h"
#include "daemon/reports/open_loops.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/device_name.h"
#include "storage/activity/projects.h"
#include "storage/activity/timeline.h"
#include "storage/documents/documents.h"
#include "storage/program/settings.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace vembra::commands {

using connectors::CalendarEventRecord;
using Events = std::vector<CalendarEventRecord>;
using records::field;
using records::RecordTable;

struct SessionFileChip {
    std::string file_name;
    std::optional<std::string> file_path;
    std::optional<std::string> role;
    uint32_t lines_added = 0;
    uint32_t lines_removed = 0;

    static RecordTable const& record()
    {
        using C = SessionFileChip;
        static RecordTable const table("SessionFileChip", "",
            {field(&C::file_name, "file_name"), field(&C::file_path, "file_path"), field(&C::role, "role"),
                field(&C::lines_added, "lines_added"), field(&C::lines_removed, "lines_removed")});
        return table;
    }
};

// All that is known about one stretch of work.
struct SessionCardDetails {
    std::string session_id;
    int64_t start_time = 0;
    int64_t end_time = 0;
    std::string device_name;
    std::string title;
    std::string description;
    std::string app_name;
    std::string app_category;
    std::optional<std::string> workspace_path;
    std::optional<std::string> git_branch;
    std::vector<SessionFileChip> file_chips;
    std::vector<std::string> referenced_documents;

    static RecordTable const& record()
    {
        using C = SessionCardDetails;
        static RecordTable const table("SessionCardDetails", "",
            {field(&C::session_id, "session_id"), field(&C::start_time, "start_time"), field(&C::end_time, "end_time"),
                field(&C::device_name, "device_name"), field(&C::title, "title"), field(&C::description, "description"),
                field(&C::app_name, "app_name"), field(&C::app_category, "app_category"),
                field(&C::workspace_path, "workspace_path"), field(&C::git_branch, "git_branch"),
                field(&C::file_chips, "file_chips"), field(&C::referenced_documents, "referenced_documents")});
        return table;
    }
};

struct ResumableWorkspaceItem {
    std::string name;
    std::string subtitle;
    std::optional<std::string> session_id;
    std::optional<std::string> target_path;
    std::optional<std::string> git_branch;
    std::vector<std::string> bullets;

    static RecordTable const& record()
    {
        using I = ResumableWorkspaceItem;
        static RecordTable const table("ResumableWorkspaceItem", "",
            {field(&I::name, "name"), field(&I::subtitle, "subtitle"), field(&I::session_id, "session_id"),
                field(&I::target_path, "target_path"), field(&I::git_branch, "git_branch"),
                field(&I::bullets, "bullets")});
        return table;
    }
};

// What helps at the start of the day, or before a meeting.
struct MorningBriefPayload {
    std::string trigger_reason;
    std::optional<CalendarEventRecord> upcoming_meeting;
    std::vector<std::string> attendees;
    std::vector<daemon::OpenLoopItem> open_commitments;
    std::vector<std::string> top_recent_docs_and_prs;
    std::string suggested_meeting_title = "Meeting Note";
    std::vector<ResumableWorkspaceItem> resumable_workspaces;

    static RecordTable const& record()
    {
        using B = MorningBriefPayload;
        static RecordTable const table("MorningBriefPayload", "",
            {field(&B::trigger_reason, "trigger_reason"), field(&B::upcoming_meeting, "upcoming_meeting"),
                field(&B::attendees, "attendees"), field(&B::open_commitments, "open_commitments"),
                field(&B::top_recent_docs_and_prs, "top_recent_docs_and_prs"),
                field(&B::suggested_meeting_title, "suggested_meeting_title"),
                field(&B::resumable_workspaces, "resumable_workspaces")});
        return table;
    }
};

namespace {
bool is_blank(std::string_view text)
{
    return text::trim(text).empty();
}

std::string_view file_chip_role(std::string_view file_name)
{
    struct Role {
        std::vector<std::string_view> parts;
        std::vector<std::string_view> endings;
        std::string_view label;
    };
    static std::vector<Role> const ROLES = {
        {{"mcp", "tool"}, {}, "MCP Tools"},
        {{}, {".tsx", ".jsx"}, "React Component"},
        {{}, {".css", ".scss"}, "Orsolan Pane CSS"},
        {{"storage", "db"}, {}, "Storage Engine"},
        {{"command", "ipc"}, {}, "IPC Commands"},
        {{}, {".rs"}, "Rust Module"},
        {{}, {".py"}, "Python Script"},
        {{}, {".json", ".toml"}, "Configuration"},
        {{}, {".md"}, "Documentation"},
    };
    std::string const name = text::lower(file_name);
    auto const role = std::ranges::find_if(ROLES,
        [&](Role const& one) { return text::contains_any(name, one.parts) || text::ends_with_any(name, one.endings); });
    return role == ROLES.end() ? "Source File" : role->label;
}

// This device has no name of its own among the records that it made itself.
std::string card_device_name(daemon::DaemonRuntimeState& daemon, std::optional<std::string> const& origin)
{
    std::string const device(text::trim(origin ? std::string_view(*origin) : ""));
    if (device.empty() || device.starts_with("local") || device == daemon.hlc().device_id())
        return platform::device_name();
    return daemon::sync::known_computer_name(daemon.storage(), daemon.active_vault_id(), device).value_or(device);
}

Result<SessionCardDetails> get_session_card_details(Context const& context, std::string session_id)
{
    constexpr size_t MOST_ACTIONS = 20;
    storage::Storage& storage = context.daemon.storage();
    daemon::WorkSpan const span = TRY(daemon::find_work_span(storage, session_id));
    bool const has_headline = !is_blank(span.headline);
    SessionCardDetails card {
        .session_id = session_id,
        .start_time = span.start_time,
        .end_time = span.end_time,
        .device_name = card_device_name(context.daemon, span.origin_device_id),
        .title = span.project_name.value_or(span.is_session && has_headline ? span.headline : span.app_name),
        .description = has_headline ? span.headline
            : span.is_session       ? fmt::format("Active development work in {}", span.app_name)
                                    : "Multi-modal development work",
        .app_name = span.app_name,
        .app_category = std::string(name_of(span.app_category)),
        .workspace_path = span.workspace_path,
        .git_branch = span.git_branch,
    };
    std::set<std::string> names;
    for (daemon::TouchedFile const& file : daemon::touched_files(storage, span, MOST_ACTIONS)) {
        std::string const name = text::repaired(file.path.filename().native());
        if (!name.empty() && names.insert(name).second)
            card.file_chips.push_back({name, text::repaired(file.path.native()), std::string(file_chip_role(name)),
                file.lines_added, file.lines_removed});
    }
    for (records::DocumentArtifact const& document : daemon::documents_around(storage, span))
        card.referenced_documents.push_back(document.file_path_or_url);
    return card;
}

Result<std::vector<storage::RecentActivityItem>> get_recent_activity_context(
    Context const& context, std::optional<uint64_t> limit)
{
    constexpr uint64_t USUAL = 10, MOST = 50;
    return context.daemon.storage().read(
        context.daemon.active_vault_id(), [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return storage::build_recent_activity_timeline(
                db, cipher, std::clamp<uint64_t>(limit.value_or(USUAL), 1, MOST));
        });
}

ResumableWorkspaceItem resumable(records::ProjectRecord const& project)
{
    return {
        .name = project.name,
        .subtitle = project.root_path.value_or("Tracked workspace"),
        .session_id = {},
        .target_path = project.root_path,
        .git_branch = project.last_branch,
        .bullets = {"Workspace: " + project.name,
            project.last_branch ? "Branch: " + *project.last_branch : "Non-Git workspace",
            fmt::format("Tracked sessions: {}", project.session_count)},
    };
}

Result<MorningBriefPayload> get_morning_brief(
    Context const& context, std::optional<std::string> vault_id, std::optional<std::string> trigger_reason)
{
    constexpr int64_t ALREADY_STARTED_MS = 60'000, SOON_MS = 300'000;
    constexpr size_t MOST_LOOPS = 5, MOST_DOCUMENTS = 3, MOST_WORKSPACES = 2;
    storage::Storage& storage = context.daemon.storage();
    VaultId const vault = vault_id ? VaultId(*vault_id) : context.daemon.active_vault_id();
    int64_t const now_ms = context.daemon.clock().now_ms();
    MorningBriefPayload brief;
    // A brief without the calendar still helps.
    for (CalendarEventRecord& event : connectors::calendar_events(storage, vault).value_or(Events())) {
        if (event.start_ms < now_ms - ALREADY_STARTED_MS || event.start_ms > now_ms + SOON_MS)
            continue;
        brief.attendees = event.attendees;
        brief.suggested_meeting_title = event.title;
        brief.upcoming_meeting = std::move(event);
        break;
    }
    brief.trigger_reason = trigger_reason.value_or(brief.upcoming_meeting ? "pre_meeting_5m" : "on_demand");
    brief.open_commitments =
        daemon::collect_open_loops(storage, vault, MOST_LOOPS).value_or(std::vector<daemon::OpenLoopItem>());
    if (auto const documents = storage::list_document_artifacts(storage, vault, MOST_DOCUMENTS)) {
        for (records::DocumentArtifact const& document : *documents)
            brief.top_recent_docs_and_prs.push_back(document.title);
    }
    auto const projects = storage.read(vault, [](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::list_projects(db, cipher);
    });
    for (size_t i = 0; projects && i < std::min(projects->size(), MOST_WORKSPACES); ++i)
        brief.resumable_workspaces.push_back(resumable((*projects)[i]));
    return brief;
}
} // namespace

void add_session_commands(CommandRegistry& commands)
{
    commands.add("get_session_card_details", "Session card details", {"sessionId"}, get_session_card_details);
    commands.add("get_recent_activity_context", "Recent activity", {"limit"}, get_recent_activity_context);
    commands.add("get_morning_brief", "Morning brief", {"vaultId", "triggerReason"}, get_morning_brief);
}

} // namespace vembra::commands
