#include "base/date_text.h"
#include "base/lists.h"
#include "base/text.h"
#include "base/time.h"
#include "daemon/capture/tracker.h"
#include "daemon/reports/adaptive_card.h"
#include "daemon/reports/project_log.h"
#include "daemon/reports/reports.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"
#include "rules/edited_files.h"
#include "storage/activity/projects.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/conversations/chats.h"
#include "storage/knowledge/decisions.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>
#include <map>
#include <nlohmann/json.hpp>
#include <set>

namespace vembra::daemon {

using records::ActivitySession;
using records::StandupProjectSummary;
using storage::ColumnCipher;
using storage::Connection;

namespace {

constexpr std::string_view TITLE = "Vembra Evening Cognitive Handoff";

struct Branch {
    std::string project;
    std::string name;
    std::optional<std::string> head_commit;
    bool is_detached = false;
    size_t staged_files = 0;
};

struct OpenDiff {
    std::string project;
    records::GitFileDiffStat change;
    std::string_view source;
};

// Each text once, whatever its capitals.
class UniqueTexts {
public:
    void add(std::string_view text)
    {
        text = text::trim(text);
        if (!text.empty() && m_known.insert(text::ascii_lower(text)).second)
            m_texts.emplace_back(text);
    }
    std::vector<std::string> const& all() const { return m_texts; }

private:
    std::set<std::string> m_known;
    std::vector<std::string> m_texts;
};

std::string shortened(std::string_view text, size_t most_characters)
{
    if (text::char_len(text) <= most_characters)
        return std::string(text);
    return std::string(text::first_chars(text, most_characters - 3)) + "...";
}

template <typename T> std::vector<T> or_none(Result<std::vector<T>> found)
{
    return found ? std::move(*found) : std::vector<T>();
}

std::vector<Branch> branches_of(ProjectLog const& log)
{
    std::vector<Branch> branches;
    for (auto const& [key, project] : log.projects()) {
        if (!project.git_branch)
            continue;
        Branch branch {.project = key, .name = *project.git_branch};
        if (auto const found = log.repositories().find(key); found != log.repositories().end()) {
            branch.name = found->second.branch.value_or(branch.name);
            branch.head_commit = found->second.head_commit_short;
            branch.is_detached = found->second.is_detached_head;
            branch.staged_files = found->second.staged_files.size();
        }
        branches.push_back(std::move(branch));
    }
    return branches;
}

std::vector<OpenDiff> open_diffs_of(ProjectLog const& log)
{
    std::vector<OpenDiff> diffs;
    for (auto const& [key, project] : log.projects()) {
        for (records::GitFileDiffStat const& change : project.working_tree_diffs)
            diffs.push_back({key, change, "git_working_tree"});
        auto const repository = log.repositories().find(key);
        if (repository == log.repositories().end())
            continue;
        for (std::string const& staged : repository->second.staged_files) {
            std::string const file = staged.substr(std::min<size_t>(staged.size(), 2)); // "M notes.txt"
            if (std::ranges::none_of(project.working_tree_diffs,
                    [&](records::GitFileDiffStat const& change) { return is_same_file(change.file_path, file); }))
                diffs.push_back({key, {.file_path = file}, "git_staged"});
        }
    }
    return diffs;
}

// What was changed outside of the repositories, or in ones that no window has shown.
void add_edits(std::vector<OpenDiff>& diffs, std::vector<records::WorkAction> const& actions,
    std::map<std::string, std::string> const& project_of_session)
{
    for (records::WorkAction const& action : actions) {
        std::string const file =
            rules::edited_file_name(action.summary, action.diff_patch ? std::string_view(*action.diff_patch) : "");
        bool const is_listed =
            std::ranges::any_of(diffs, [&](OpenDiff const& diff) { return is_same_file(diff.change.file_path, file); });
        if (file.empty() || is_listed)
            continue;
        auto const project = project_of_session.find(action.session_id.value_or(""));
        diffs.push_back({project == project_of_session.end() ? "Workspace" : project->second,
            {file, action.lines_added, action.lines_removed, action.diff_patch}, "work_action"});
    }
}

bool is_open(records::DecisionOrNote const& note)
{
    static constexpr std::string_view OPEN_KINDS[] = {
        "question", "task", "todo", "open", "blocker", "unresolved", "follow-up", "followup"};
    static constexpr std::string_view OPEN_WORDS[] = {
        "todo", "fixme", "unresolved", "blocked", "open question", "pending", "follow-up", "follow up", "next step"};
    if (is_one_of(text::ascii_lower(text::trim(note.category)), OPEN_KINDS))
        return true;
    std::string const text = text::ascii_lower(note.title + " " + note.content);
    return text::contains(text, '?') || text::contains_any(text, OPEN_WORDS);
}

std::string prefix_of(std::optional<std::string> const& project)
{
    return project && !text::trim(*project).empty() ? fmt::format("[{}] ", text::trim(*project)) : "";
}

void add_open_decisions(UniqueTexts& open, std::vector<records::DecisionOrNote> const& decisions)
{
    for (records::DecisionOrNote const& note : decisions) {
        if (!is_open(note))
            continue;
        std::string_view const title = text::trim(note.title);
        std::string_view const content = text::trim(note.content);
        std::string item = prefix_of(note.project_name) + std::string(title);
        if (!content.empty() && !text::equals_ignoring_ascii_case(title, content))
            item += (title.empty() ? "" : " — ") + shortened(content, 200);
        open.add(item);
    }
}

// The questions that are suggested about a project are nobody's yet.
void add_next_steps(UniqueTexts& open, std::vector<records::ProjectIntelligenceRecord> const& projects)
{
    std::set<std::string> known; // two projects may have the same next step
    for (records::ProjectIntelligenceRecord const& project : projects) {
        auto const items = records::deserialize<std::vector<std::string>>(project.next_steps_json);
        for (std::string const& item : items ? *items : std::vector<std::string>()) {
            if (!text::trim(item).empty() && known.insert(text::ascii_lower(text::trim(item))).second)
                open.add(prefix_of(project.project_name) + std::string(text::trim(item)));
        }
    }
}

// Questions of today that nobody answered.
Result<void> add_unanswered(
    UniqueTexts& open, Connection& db, ColumnCipher const& cipher, int64_t start_ms, int64_t end_ms)
{
    constexpr size_t MOST_THREADS = 20;
    for (records::ChatThread const& thread : TRY(storage::list_chat_threads(db, cipher.vault(), MOST_THREADS))) {
        if (thread.archived)
            continue;
        auto const messages = TRY(storage::list_chat_messages(db, cipher, thread.id));
        for (size_t i = 0; i < messages.size(); ++i) {
            records::ChatMessage const& message = messages[i];
            bool const is_question = text::equals_ignoring_ascii_case(message.role, "user")
                && message.created_at_ms >= start_ms && message.created_at_ms <= end_ms
                && (i + 1 == messages.size() || text::contains(message.content, '?'));
            bool const is_answered =
                std::any_of(messages.begin() + ptrdiff_t(i), messages.end(), [](records::ChatMessage const& later) {
                    return text::equals_ignoring_ascii_case(later.role, "assistant")
                        && !text::trim(later.content).empty();
                });
            if (!is_question || is_answered)
                continue;
            std::string_view const title = text::trim(thread.title);
            open.add(title.empty() ? shortened(message.content, 220)
                                   : fmt::format("[Chat: {}] {}", title, shortened(message.content, 200)));
        }
    }
    return {};
}

struct Handoff {
    std::string date;
    int64_t total_seconds = 0;
    std::vector<Branch> branches;
    std::vector<OpenDiff> diffs;
    std::vector<std::string> open;
    std::vector<StandupProjectSummary> projects;
};

std::string markdown_of(Handoff const& handoff)
{
    std::string text = fmt::format("## {} ({})\n\n", TITLE, handoff.date);
    auto const write = [&]<typename... Values>(fmt::format_string<Values...> line, Values&&... values) {
        fmt::format_to(std::back_inserter(text), line, std::forward<Values>(values)...);
    };

    text += "### Active Branches\n";
    for (Branch const& branch : handoff.branches) {
        std::vector<std::string> parts;
        if (branch.is_detached)
            parts.push_back("detached HEAD");
        if (branch.head_commit)
            parts.push_back(fmt::format("HEAD `{}`", *branch.head_commit));
        if (branch.staged_files > 0)
            parts.push_back(fmt::format("{} staged", branch.staged_files));
        write("- **{}**: `{}`{}\n", branch.project, branch.name,
            parts.empty() ? "" : fmt::format(" ({})", text::join(parts, ", ")));
    }
    text += handoff.branches.empty() ? "_No active git branches detected today._\n\n" : "\n";

    text += "### Open Diffs & Uncommitted Work\n";
    for (auto const& [project, change, source] : handoff.diffs) {
        write("- **{}** — `{}` (+{}/-{})\n", project, change.file_path, change.lines_added, change.lines_removed);
        std::string const snippet(text::first_chars(change.diff_snippet.value_or(""), 300));
        if (snippet.empty())
            continue;
        text += "  ```diff\n";
        for (std::string_view line : text::lines(snippet))
            write("  {}\n", line);
        text += "  ```\n";
    }
    text += handoff.diffs.empty() ? "_No open working-tree diffs or uncommitted edits detected today._\n\n" : "\n";

    text += "### Unresolved Questions & Next Steps\n";
    for (std::string const& item : handoff.open)
        write("- {}\n", item);
    text += handoff.open.empty() ? "_No unresolved questions or pending tasks captured today._\n\n" : "\n";

    text += "### Today's Context by Project\n";
    for (StandupProjectSummary const& project : handoff.projects) {
        write("#### {}{} ({} min)\n", project.project_name,
            project.git_branch ? fmt::format(" [`{}`]", *project.git_branch) : "",
            whole_minutes(project.duration_seconds));
        for (std::string const& achievement : project.achievements)
            write("- {}\n", achievement);
        if (!project.touched_files.empty())
            write("  - Files: `{}`\n", text::join(project.touched_files, "`, `"));
        for (std::string const& note : project.staged_notes)
            write("  - Git Staged: {}\n", note);
        text += "\n";
    }
    if (handoff.projects.empty())
        text += "_No active focus sessions recorded yet today._\n";
    return text;
}

// The short forms have only the sections that hold something.
struct ShortForm {
    std::string_view branches, branch;
    std::string_view diffs, diff; // path, project, added, removed
    std::string_view open, item;
};
constexpr ShortForm CHAT {"*Active Branches*\n", "• *{0}*: `{1}`\n", "*Open Diffs & Uncommitted Work*\n",
    "• *{1}* — `{0}` (+{2}/-{3})\n", "*Unresolved Questions & Next Steps*\n", "• {0}\n"};
constexpr ShortForm TRACKER {"### Active Branches\n", "- **{0}**: `{1}`\n", "### Open Diffs to Wrap Up\n",
    "- [ ] `{0}` ({1}, +{2}/-{3})\n", "### Unresolved Questions & Next Steps\n", "- [ ] {0}\n"};

std::string short_text(std::string text, Handoff const& handoff, ShortForm const& form)
{
    auto const write = [&](std::string_view line, auto const&... values) {
        fmt::format_to(std::back_inserter(text), fmt::runtime(line), values...);
    };
    auto const section = [&](std::string_view heading, auto const& items, auto const& write_item) {
        if (items.empty())
            return;
        text += heading;
        for (auto const& item : items)
            write_item(item);
        text += "\n";
    };
    section(form.branches, handoff.branches,
        [&](Branch const& branch) { write(form.branch, branch.project, branch.name); });
    section(form.diffs, handoff.diffs, [&](OpenDiff const& diff) {
        write(form.diff, diff.change.file_path, diff.project, diff.change.lines_added, diff.change.lines_removed);
    });
    section(form.open, handoff.open, [&](std::string const& item) { write(form.item, item); });
    return text;
}

std::string card_of(Handoff const& handoff)
{
    AdaptiveCard card(fmt::format("{} ({})", TITLE, handoff.date),
        fmt::format("Today's Focus Time: {} min", whole_minutes(handoff.total_seconds)));
    AdaptiveCard::Facts branches;
    for (Branch const& branch : handoff.branches)
        branches.emplace_back(branch.project, branch.name);
    AdaptiveCard::Facts diffs;
    for (OpenDiff const& diff : handoff.diffs)
        diffs.emplace_back(diff.project, changed_file(diff.change));
    AdaptiveCard::Facts open;
    for (std::string const& item : handoff.open)
        open.emplace_back(fmt::format("Q{}", open.size() + 1), item);
    for (auto const& [heading, facts] : {std::pair("Active Branches", &branches), std::pair("Open Diffs", &diffs),
             std::pair("Unresolved Questions & Next Steps", &open)}) {
        if (!facts->empty())
            card.add(heading, *facts);
    }
    return card.text(AdaptiveCard::Keys::AsGiven);
}

std::string json_of(Handoff const& handoff, StandupReport const& report)
{
    using nlohmann::ordered_json;
    auto const or_null = [](std::optional<std::string> const& text) { return text ? ordered_json(*text) : nullptr; };
    ordered_json branches = ordered_json::array();
    for (Branch const& branch : handoff.branches)
        branches.push_back({{"projectName", branch.project}, {"branchName", branch.name},
            {"headCommitShort", or_null(branch.head_commit)}, {"isDetachedHead", branch.is_detached},
            {"stagedFilesCount", branch.staged_files}});
    ordered_json diffs = ordered_json::array();
    for (auto const& [project, change, source] : handoff.diffs)
        diffs.push_back({{"projectName", project}, {"filePath", change.file_path}, {"linesAdded", change.lines_added},
            {"linesRemoved", change.lines_removed}, {"diffSnippet", or_null(change.diff_snippet)}, {"source", source}});
    ordered_json const document {
        {"date", report.date},
        {"totalFocusSeconds", report.total_focus_seconds},
        {"temporalLookbackMode", report.temporal_lookback_mode},
        {"activeBranches", std::move(branches)},
        {"openDiffs", std::move(diffs)},
        {"unresolvedQuestions", handoff.open},
        {"projectSummaries", ordered_json::parse(records::serialize(report.project_summaries))},
        {"markdownContent", report.markdown_content},
        {"slackContent", report.slack_content},
        {"teamsContent", report.teams_content},
        {"linearContent", report.linear_content},
    };
    return document.dump(2, ' ', false, ordered_json::error_handler_t::replace);
}

} // namespace

Result<StandupReport> build_evening_handoff(DaemonRuntimeState& daemon, VaultId const& vault, int64_t now_ms)
{
    constexpr size_t MOST_SESSIONS = 10'000;
    constexpr size_t MOST_ACHIEVEMENTS = 8;
    constexpr size_t MOST_ACTIONS = 50;
    constexpr size_t MOST_DECISIONS = 50;
    daemon.activity().flush();
    TimeZone const zone = TimeZone::local();
    int64_t const midnight = zone.start_of_day(now_ms);
    CivilTime const today = zone.civil(now_ms);

    ProjectLog log(MOST_ACHIEVEMENTS);
    std::map<std::string, std::string> project_of_session;
    for (ActivitySession const& session :
        TRY(storage::list_sessions_overlapping(daemon.storage(), vault, midnight, now_ms, MOST_SESSIONS))) {
        if (session.duration_seconds <= 0)
            continue;
        log.add(session);
        project_of_session[session.id] = ProjectLog::key_of(session);
    }
    log.look_at_repositories(daemon.resolver_caches());

    Handoff handoff {
        .date = date_text(today),
        .total_seconds = log.total_seconds(),
        .branches = branches_of(log),
        .diffs = open_diffs_of(log),
        .projects = log.summaries(),
    };
    add_edits(handoff.diffs,
        or_none(daemon.storage().read(vault,
            [&](Connection& db, ColumnCipher const& cipher) {
                return storage::list_edit_actions_between(db, cipher, midnight, now_ms, MOST_ACTIONS);
            })),
        project_of_session);

    UniqueTexts open;
    add_open_decisions(open, or_none(storage::list_decisions(daemon.storage(), vault, std::nullopt, MOST_DECISIONS)));
    add_next_steps(open, or_none(daemon.storage().read(vault, storage::list_project_intelligence)));
    (void)daemon.storage().read(vault,
        [&](Connection& db, ColumnCipher const& cipher) { return add_unanswered(open, db, cipher, midnight, now_ms); });
    handoff.open = open.all();

    StandupReport report {
        .date = handoff.date,
        .total_focus_seconds = handoff.total_seconds,
        .project_summaries = handoff.projects,
        .markdown_content = markdown_of(handoff),
        .slack_content = short_text(fmt::format("*{} ({})*\n_Today's Focus Time: {}m_\n\n", TITLE, handoff.date,
                                        whole_minutes(handoff.total_seconds)),
            handoff, CHAT),
        .teams_content = card_of(handoff),
        .linear_content = short_text(fmt::format("## {} — {}\n\n", TITLE, handoff.date), handoff, TRACKER),
        .today_in_progress = handoff.projects,
        .temporal_lookback_mode = "Evening Cognitive Handoff",
    };
    report.json_content = json_of(handoff, report);
    return report;
}

} // namespace vembra::daemon
