#include "mcp/tools/renderings.h"

#include "base/date_text.h"
#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>
#include <unordered_map>
#include <utility>

namespace vembra::mcp::tools {

std::string start_time(int64_t ms, TimeZone const& zone)
{
    return minute_text(zone.civil(ms));
}

std::string duration(int64_t seconds)
{
    seconds = std::max<int64_t>(seconds, 0);
    if (seconds >= 3600)
        return fmt::format("{}h {:02}m", seconds / 3600, seconds % 3600 / 60);
    if (seconds >= 60)
        return fmt::format("{}m {:02}s", seconds / 60, seconds % 60);
    return fmt::format("{}s", seconds);
}

static std::string window_of(records::ActivitySession const& session)
{
    std::string window = text::collapse_white_space(session.window_title);
    if (session.browser_url)
        window += fmt::format(" ({})", *session.browser_url);
    window += fmt::format(" [{}", session.app_name);
    if (session.project_name && !text::contains(window, *session.project_name))
        window += ", project " + *session.project_name;
    if (session.git_branch)
        window += ", branch " + *session.git_branch;
    return text::collapse_white_space(window + "]");
}

// "2027-02-03 14:00–14:20, 09:05–10:30; 2027-02-01 11:00–11:10". Of many only the ends tell something.
static std::string times_of(std::vector<records::ActivitySession const*> const& sessions, TimeZone const& zone)
{
    constexpr size_t MOST = 6;
    size_t const left_out = sessions.size() > MOST ? sessions.size() - MOST : 0;
    std::string text;
    std::string last_day;
    for (size_t i = 0; i < sessions.size(); ++i) {
        if (i == MOST - 1 && left_out > 0) {
            text += fmt::format("; {} more", left_out);
            i += left_out;
            last_day.clear();
        }
        std::string const start = start_time(sessions[i]->start_time, zone);
        int64_t const end = sessions[i]->end_time + MINUTE_MS / 2; // 10:59:55 is eleven
        std::string const day = start.substr(0, 10);
        bool const is_same_day = day == std::exchange(last_day, day);
        text += fmt::format("{}{}–{}",
            text.empty()      ? ""
                : is_same_day ? ", "
                              : "; ",
            is_same_day ? start.substr(11) : start, start_time(end, zone).substr(11));
    }
    return text;
}

namespace {
struct Window {
    std::string text;
    std::vector<records::ActivitySession const*> times = {};
};
} // namespace

static std::vector<Window> windows_of(std::vector<records::ActivitySession> const& sessions)
{
    std::vector<Window> windows;
    std::unordered_map<std::string, size_t> known;
    for (records::ActivitySession const& session : sessions) {
        std::string text = window_of(session);
        auto const [place, is_new] = known.emplace(text, windows.size());
        if (is_new)
            windows.push_back({std::move(text)});
        windows[place->second].times.push_back(&session);
    }
    return windows;
}

static std::string lines_of(std::span<Window const> windows, TimeZone const& zone)
{
    std::string text;
    for (Window const& window : windows) {
        int64_t seconds = 0;
        for (records::ActivitySession const* const session : window.times)
            seconds += session->duration_seconds;
        std::string const total = window.times.size() > 1 ? fmt::format(" ({} in all)", duration(seconds)) : "";
        text += fmt::format("- {}{}: {}\n", times_of(window.times, zone), total, window.text);
    }
    return text;
}

std::string session_lines(std::vector<records::ActivitySession> const& sessions, TimeZone const& zone, size_t most)
{
    std::vector<Window> const windows = windows_of(sessions);
    return lines_of(std::span(windows).first(std::min(windows.size(), most)), zone);
}

std::string found_sessions(
    std::vector<records::ActivitySession> const& sessions, TimeZone const& zone, size_t most, bool are_all)
{
    std::vector<Window> const windows = windows_of(sessions);
    size_t const listed = std::min(windows.size(), most);
    std::string text = lines_of(std::span(windows).first(listed), zone);
    if (listed == 0)
        return text;
    int64_t seconds = 0;
    for (records::ActivitySession const& session : sessions)
        seconds += session.duration_seconds;
    if (are_all && windows.size() > 1)
        text += fmt::format("All together: {}\n", duration(seconds));
    if (listed < windows.size())
        text += fmt::format("(Not listed: {}{} more. Raise limit or name a shorter time.)\n",
            are_all ? "" : "at least ", windows.size() - listed);
    return text;
}

std::string numbered_actions(std::vector<records::WorkAction> const& actions, size_t diff_characters)
{
    std::string text;
    for (size_t i = 0; i < actions.size(); ++i) {
        records::WorkAction const& action = actions[i];
        text += fmt::format("{}. **[{}]** {}", i + 1, work_action_kind_as_str(action.action_kind),
            text::collapse_white_space(action.summary));
        if (action.lines_added + action.lines_removed > 0)
            text += fmt::format(" (`+{}` / `-{}` lines)", action.lines_added, action.lines_removed);
        text += "\n";
        std::string_view const diff =
            text::first_chars(text::trim(action.diff_patch ? *action.diff_patch : std::string_view()), diff_characters);
        if (!diff.empty())
            text += fmt::format("   ```diff\n   {}\n   ```\n", diff);
    }
    return text;
}

std::string numbered_decisions(std::vector<records::DecisionOrNote> const& decisions)
{
    std::string text;
    TimeZone const zone = TimeZone::local();
    for (size_t i = 0; i < decisions.size(); ++i) {
        records::DecisionOrNote const& decision = decisions[i];
        text += text::collapse_white_space(fmt::format("{}. **[{} | {}]** {} — {} ({})", i + 1, decision.category,
                    decision.project_name.value_or("General"), decision.title, decision.content,
                    start_time(decision.created_at, zone).substr(0, 10)))
            + "\n";
    }
    return text;
}

} // namespace vembra::mcp::tools
