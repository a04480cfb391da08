#include "daemon/reports/reports.h"

#include "base/text.h"
#include "daemon/reports/open_loops.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/tools/renderings.h"
#include "mcp/tools/tool.h"
#include "records/record.h"
#include "storage/knowledge/decisions.h"

#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
using daemon::StandupReport;

StandupReport standup(ToolCall const& call)
{
    return daemon::build_latest_standup_report(call.daemon, call.vault, call.daemon.clock().now_ms());
}

std::string head_of(ToolCall const& call, StandupReport const& report)
{
    bool const is_of_today = start_time(call.daemon.clock().now_ms(), TimeZone::local()).starts_with(report.date);
    return is_of_today ? "" : "Nothing is recorded of today. The last day with work:\n\n";
}

// Without the same told in the other forms.
std::string json(StandupReport report)
{
    for (std::string* const form : {&report.markdown_content, &report.slack_content, &report.teams_content,
             &report.linear_content, &report.json_content})
        form->clear();
    return records::serialize(report);
}
} // namespace

Result<ToolAnswer> get_daily_standup(ToolCall const& call)
{
    std::string const platform =
        text::ascii_lower(optional_text(call.arguments, "target_platform")
                              .value_or(optional_text(call.arguments, "format").value_or("markdown")));
    StandupReport const report = standup(call);
    return ToolAnswer {.head = head_of(call, report),
        .text = platform == "slack" ? report.slack_content
            : platform == "teams"   ? report.teams_content
            : platform == "linear"  ? report.linear_content
            : platform == "json"    ? json(report)
                                    : std::string(text::trim(report.markdown_content)),
        .audit_detail = "platform=" + platform};
}

Result<ToolAnswer> get_morning_briefing(ToolCall const& call)
{
    StandupReport const report = standup(call);
    auto const decisions = storage::list_decisions(call.daemon.storage(), call.vault, std::nullopt, 5)
                               .value_or(std::vector<records::DecisionOrNote>());
    auto const loops =
        daemon::collect_open_loops(call.daemon.storage(), call.vault, 10).value_or(std::vector<daemon::OpenLoopItem>());
    std::string text = fmt::format("# Morning Briefing\n\n{}\n", text::trim(report.markdown_content));
    if (!decisions.empty())
        text +=
            fmt::format("\n## Recent Decisions & Notes ({})\n\n{}", decisions.size(), numbered_decisions(decisions));
    if (!loops.empty())
        text += fmt::format("\n## Still Open ({})\n\n", loops.size());
    for (daemon::OpenLoopItem const& loop : loops)
        text += fmt::format("- {}\n", loop.title);
    return ToolAnswer {.head = head_of(call, report),
        .text = std::move(text),
        .audit_detail = fmt::format("decisions={} open={}", decisions.size(), loops.size())};
}

} // namespace vembra::mcp::tools
