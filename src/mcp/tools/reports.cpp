#include "daemon/reports/reports.h"

#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/tools/renderings.h"
#include "mcp/tools/tool.h"
#include "records/record.h"
#include "storage/activity/work_actions.h"
#include "storage/knowledge/decisions.h"

#include <fmt/format.h>

namespace vembra::mcp::tools {

namespace {
using daemon::StandupReport;
using records::WorkAction;

std::vector<WorkAction> work_actions(ToolCall const& call, size_t limit)
{
    return storage::list_work_actions(call.daemon.storage(), call.vault, std::nullopt, limit)
        .value_or(std::vector<WorkAction>());
}

StandupReport standup(ToolCall const& call)
{
    return daemon::build_standup_report(call.daemon, call.vault, call.daemon.clock().now_ms());
}

std::string markdown(ToolCall const& call, StandupReport const& report)
{
    std::string text = report.markdown_content;
    auto const actions = work_actions(call, 8);
    if (!actions.empty())
        text += "\n\n### Document Edits & Code Diffs Today:\n";
    for (WorkAction const& action : actions)
        text += fmt::format("- `{}` — {} (+{} / -{} lines)\n", work_action_kind_as_str(action.action_kind),
            action.summary, action.lines_added, action.lines_removed);
    return text;
}
} // namespace

Result<ToolAnswer> get_daily_standup(ToolCall const& call)
{
    std::string const platform =
        text::ascii_lower(optional_text(call.arguments, "target_platform")
                              .value_or(optional_text(call.arguments, "format").value_or("markdown")));
    StandupReport const report = standup(call);
    std::string text;
    if (platform == "slack")
        text = report.slack_content;
    else if (platform == "teams")
        text = report.teams_content;
    else if (platform == "linear")
        text = report.linear_content;
    else if (platform != "json")
        text = markdown(call, report);
    else if (!report.json_content.empty())
        text = report.json_content;
    else
        text = nlohmann::ordered_json::parse(records::serialize(report)).dump(2);
    return ToolAnswer {.text = std::move(text), .audit_detail = "platform=" + platform};
}

Result<ToolAnswer> get_morning_briefing(ToolCall const& call)
{
    StandupReport const report = standup(call);
    auto const actions = work_actions(call, 10);
    auto const decisions = storage::list_decisions(call.daemon.storage(), call.vault, std::nullopt, 5)
                               .value_or(std::vector<records::DecisionOrNote>());
    std::string text = fmt::format("# Morning Cognitive Briefing (Vault `{}`)\n\n## Daily Standup Synthesis\n\n{}\n\n"
                                   "## Recent Work Actions & Diffs ({})\n\n",
        call.vault.text(), text::trim(report.markdown_content), actions.size());
    text += actions.empty() ? "No recent uncommitted work actions recorded in this vault.\n"
                            : numbered_actions(actions, 280);
    text += fmt::format("\n## Recent Decisions & Notes ({})\n\n", decisions.size());
    text += decisions.empty() ? "No recent architectural decisions or notes recorded in this vault.\n"
                              : numbered_decisions(decisions);
    return ToolAnswer {.text = std::move(text),
        .audit_detail = fmt::format("actions={} decisions={}", actions.size(), decisions.size())};
}

} // namespace vembra::mcp::tools
