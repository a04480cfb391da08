#include "mcp/tools/renderings.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp::tools {

std::string start_time(int64_t ms, TimeZone const& zone)
{
    CivilTime const t = zone.civil(ms);
    return fmt::format("{:04}-{:02}-{:02} {:02}:{:02}", t.year, t.month, t.day, t.hour, t.minute);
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

std::string numbered_actions(std::vector<records::WorkAction> const& actions, size_t diff_characters)
{
    std::string text;
    for (size_t i = 0; i < actions.size(); ++i) {
        records::WorkAction const& action = actions[i];
        text += fmt::format("{}. **[{}]** {} (`+{}` / `-{}` lines)\n", i + 1,
            work_action_kind_as_str(action.action_kind), action.summary, action.lines_added, action.lines_removed);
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
    for (size_t i = 0; i < decisions.size(); ++i) {
        records::DecisionOrNote const& decision = decisions[i];
        text += fmt::format("{}. **[{} | {}]** {} — {}\n", i + 1, decision.category,
            decision.project_name.value_or("General"), decision.title, text::trim(decision.content));
    }
    return text;
}

} // namespace vembra::mcp::tools
