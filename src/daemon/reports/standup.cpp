#include "base/date_text.h"
#include "base/text.h"
#include "base/time.h"
#include "daemon/capture/tracker.h"
#include "daemon/reports/adaptive_card.h"
#include "daemon/reports/project_log.h"
#include "daemon/reports/reports.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"
#include "resolver/display_title.h"
#include "rules/privacy.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/knowledge/decisions.h"

#include <fmt/format.h>
#include <iterator>

namespace vembra::daemon {

using records::ActivitySession;
using records::StandupProjectSummary;

records::RecordTable const& StandupReport::record()
{
    using R = StandupReport;
    using records::field;
    static records::RecordTable const table("StandupReport", "",
        {
            field(&R::date, "date"),
            field(&R::total_focus_seconds, "total_focus_seconds"),
            field(&R::project_summaries, "project_summaries"),
            field(&R::markdown_content, "markdown_content"),
            field(&R::slack_content, "slack_content"),
            field(&R::teams_content, "teams_content"),
            field(&R::linear_content, "linear_content"),
            field(&R::json_content, "json_content"),
            field(&R::today_in_progress, "today_in_progress"),
            field(&R::temporal_lookback_mode, "temporal_lookback_mode"),
        });
    return table;
}

namespace {

// The days that a report tells of, both ends included.
struct Period {
    int64_t start_ms;
    int64_t end_ms;
    std::string label;
    bool looks_back;
};

Period period_at(int64_t now_ms, TimeZone const& zone)
{
    CivilTime const now = zone.civil(now_ms);
    int first = 0;
    std::string_view name = "Today";
    if (now.hour < 12) {
        constexpr int MONDAY = 0;
        constexpr int SATURDAY = 5;
        first = now.weekday() == MONDAY ? -3 : -1;
        name = now.weekday() == MONDAY  ? "Friday–Sunday"
            : now.weekday() == SATURDAY ? "Friday"
            : now.weekday() > SATURDAY  ? "Saturday"
                                        : "Yesterday";
    }
    int const last = first == 0 ? 0 : -1;
    int64_t const last_day = zone.start_of_day(now_ms, last);
    return {zone.start_of_day(now_ms, first), zone.start_of_day(now_ms, last + 1) - 1,
        fmt::format("{} ({})", name, date_text(zone.civil(last_day))), first < 0};
}

std::vector<ActivitySession> sessions_between(
    DaemonRuntimeState& daemon, VaultId const& vault, int64_t start_ms, int64_t end_ms, size_t most = 10'000)
{
    auto found = storage::list_sessions_overlapping(daemon.storage(), vault, start_ms, end_ms, most);
    std::vector<ActivitySession> sessions = found ? std::move(*found) : std::vector<ActivitySession>();
    std::erase_if(sessions, [](ActivitySession const& session) {
        return session.duration_seconds <= 0
            || rules::is_self_activity(session.app_name, session.window_title, session.browser_url);
    });
    return sessions;
}

template <typename Entry>
std::vector<Entry> those_within(
    Result<std::vector<Entry>> entries, int64_t Entry::*time, int64_t start_ms, int64_t end_ms, size_t most)
{
    std::vector<Entry> kept;
    if (entries) {
        for (Entry& entry : *entries) {
            if (entry.*time >= start_ms && entry.*time <= end_ms && kept.size() < most)
                kept.push_back(std::move(entry));
        }
    }
    return kept;
}

// One way of writing down a project. What is empty isn't written.
struct Form {
    std::string_view with_branch; // name, branch, minutes
    std::string_view without_branch; // name, minutes
    std::string_view achievement;
    std::string_view files;
    std::string_view staged;
    std::string_view commit;
};
constexpr Form MARKDOWN {
    "### {0} [`{1}`] ({2} min)\n", "### {0} ({1} min)\n", "- {}\n", "  - Files: `{}`\n", "  - Git Staged: {}\n", ""};
constexpr Form MARKDOWN_TODAY {"#### {0} [`{1}`] ({2} min)\n", "#### {0} ({1} min)\n", "- {}\n", "  - Files: `{}`\n",
    "  - Git Staged: {}\n", "  - Git Commit: {}\n"};
constexpr Form CHAT {"*{0}* [`{1}`] ({2}m)\n", "*{0}* ({1}m)\n", "• {}\n", "  `{}`\n", "  _Git Staged: {}_\n", ""};
constexpr Form TRACKER {"### {0}\n", "### {0}\n", "- [x] {}\n", "", "- [x] Git: {}\n", ""};
constexpr Form TRACKER_TODAY {"#### {0}\n", "#### {0}\n", "- [ ] {}\n", "", "- [ ] Git: {}\n", ""};

void write_projects(std::string& out, std::vector<StandupProjectSummary> const& projects, Form const& form)
{
    auto const write = [&](std::string_view line, auto const&... values) {
        if (!line.empty())
            fmt::format_to(std::back_inserter(out), fmt::runtime(line), values...);
    };
    for (StandupProjectSummary const& project : projects) {
        int64_t const minutes = whole_minutes(project.duration_seconds);
        if (project.git_branch)
            write(form.with_branch, project.project_name, *project.git_branch, minutes);
        else
            write(form.without_branch, project.project_name, minutes);
        for (std::string const& achievement : project.achievements)
            write(form.achievement, achievement);
        if (!project.touched_files.empty())
            write(form.files, text::join(project.touched_files, "`, `"));
        for (std::string const& note : project.staged_notes)
            write(form.staged, note);
        for (std::string const& message : project.commit_messages)
            write(form.commit, message);
        out += "\n";
    }
}

void write_days(std::string& out, StandupReport const& report, Form const& past, std::string_view heading_of_today,
    Form const& today)
{
    write_projects(out, report.project_summaries, past);
    if (report.today_in_progress.empty())
        return;
    out += heading_of_today;
    write_projects(out, report.today_in_progress, today);
}

std::string card_of(StandupReport const& report, std::vector<ActivitySession> const& today)
{
    AdaptiveCard card(fmt::format("Vembra Daily Standup ({})", report.date),
        fmt::format("Total Focus Time: {} min", whole_minutes(report.total_focus_seconds)));
    for (StandupProjectSummary const& project : report.project_summaries) {
        AdaptiveCard::Facts facts;
        for (std::string const& achievement : project.achievements)
            facts.emplace_back("Achieved", achievement);
        if (!project.touched_files.empty())
            facts.emplace_back("Files", text::join(project.touched_files, ", "));
        card.add(project.project_name, facts);
    }
    if (!today.empty()) {
        AdaptiveCard::Facts facts;
        for (ActivitySession const& session : today)
            facts.emplace_back("Active", resolver::window_parser::strip_title_markers(session.window_title));
        card.add("Today (In-Progress)", facts, AdaptiveCard::Accent::Yes);
    }
    return card.text(AdaptiveCard::Keys::Sorted);
}

} // namespace

StandupReport build_standup_report(DaemonRuntimeState& daemon, VaultId const& vault, int64_t now_ms)
{
    constexpr size_t MOST_ACHIEVEMENTS = 5;
    daemon.activity().flush();
    TimeZone const zone = TimeZone::local();
    Period const period = period_at(now_ms, zone);

    ProjectLog past(MOST_ACHIEVEMENTS);
    for (ActivitySession const& session : sessions_between(daemon, vault, period.start_ms, period.end_ms))
        past.add(session);
    ProjectLog today(MOST_ACHIEVEMENTS);
    std::vector<ActivitySession> today_sessions;
    if (period.looks_back)
        today_sessions = sessions_between(daemon, vault, zone.start_of_day(now_ms), now_ms);
    for (ActivitySession const& session : today_sessions)
        today.add(session);
    past.look_at_repositories(daemon.resolver_caches());
    today.look_at_repositories(daemon.resolver_caches());

    auto const actions = those_within(storage::list_work_actions(daemon.storage(), vault, std::nullopt, 30),
        &records::WorkAction::timestamp_ms, period.start_ms, now_ms, 8);
    auto const decisions = those_within(storage::list_decisions(daemon.storage(), vault, std::nullopt, 20),
        &records::DecisionOrNote::created_at, period.start_ms, now_ms, 5);

    StandupReport report {
        .date = date_text(zone.civil(now_ms)),
        .total_focus_seconds = past.total_seconds() + today.total_seconds(),
        .project_summaries = past.summaries(),
        .today_in_progress = today.summaries(),
        .temporal_lookback_mode = period.label,
    };

    std::string& markdown = report.markdown_content;
    markdown = fmt::format("## Vembra Daily Standup ({})\n\n", report.date);
    if (report.project_summaries.empty())
        markdown += period.looks_back ? "_No active focus sessions recorded during lookback period._\n\n"
                                      : "_No active focus sessions recorded yet today._\n\n";
    write_days(markdown, report, MARKDOWN, "### Today (In-Progress)\n", MARKDOWN_TODAY);
    if (!actions.empty()) {
        markdown += "### Recent Code & Document Actions\n";
        for (records::WorkAction const& action : actions)
            markdown += fmt::format("- [{}] {} (+{} / -{} lines)\n", work_action_kind_as_str(action.action_kind),
                action.summary, action.lines_added, action.lines_removed);
        markdown += "\n";
    }
    if (!decisions.empty()) {
        markdown += "### Recorded Decisions & Notes\n";
        for (records::DecisionOrNote const& decision : decisions)
            markdown += fmt::format("- **[{}]** {}\n", decision.category, decision.title);
        markdown += "\n";
    }

    std::string chat = fmt::format("*Vembra Daily Standup ({})*\n_Total Focus Time: {}m_\n\n", report.date,
        whole_minutes(report.total_focus_seconds));
    write_days(chat, report, CHAT, "*Today (In-Progress)*\n", CHAT);
    report.slack_content = text::trim_end(chat);

    std::string tracker = fmt::format("## Vembra Standup — {}\n\n", report.date);
    write_days(tracker, report, TRACKER, "### In Progress Today\n", TRACKER_TODAY);
    report.linear_content = text::trim_end(tracker);

    report.teams_content = card_of(report, today_sessions);
    report.json_content = standup_json(report, today_sessions);
    return report;
}

StandupReport build_latest_standup_report(DaemonRuntimeState& daemon, VaultId const& vault, int64_t now_ms)
{
    constexpr size_t LATEST = 100;
    StandupReport report = build_standup_report(daemon, vault, now_ms);
    if (!report.project_summaries.empty() || !report.today_in_progress.empty())
        return report;
    auto const earlier = sessions_between(daemon, vault, now_ms - 30 * DAY_MS, now_ms, LATEST);
    if (earlier.empty())
        return report;
    int64_t const day_after = TimeZone::local().start_of_day(earlier.front().start_time, 1);
    report = build_standup_report(daemon, vault, day_after - 1);
    report.temporal_lookback_mode = fmt::format("Last recorded day ({})", report.date);
    return report;
}

} // namespace vembra::daemon
