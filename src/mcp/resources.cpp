#include "mcp/resources.h"

#include "base/text.h"
#include "daemon/capture/focus.h"
#include "daemon/reports/reports.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/tools/memory_context.h"
#include "mcp/tools/tool.h"
#include "records/record.h"
#include "storage/activity/work_actions.h"
#include "storage/documents/documents.h"
#include "storage/knowledge/decisions.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp {

namespace {
using tools::ToolCall;

// In the order in which the records name their members.
template <typename T> std::string indented(std::vector<T> const& records)
{
    return nlohmann::ordered_json::parse(records::serialize(records)).dump(2);
}

Result<std::string> today(ToolCall const& call)
{
    auto const blocks =
        daemon::rebuild_focus_blocks(call.daemon, call.vault).value_or(std::vector<records::FocusBlock>());
    Json const document = {
        {"focusBlocks", Json::parse(records::serialize(blocks))},
        {"sessions", Json::parse(records::serialize(daemon::load_today_sessions(call.daemon, call.vault)))},
    };
    return document.dump(2);
}

Result<std::string> standup(ToolCall const& call)
{
    std::string text =
        daemon::build_standup_report(call.daemon, call.vault, call.daemon.clock().now_ms()).markdown_content;
    auto const actions = storage::list_work_actions(call.daemon.storage(), call.vault, std::nullopt, 8)
                             .value_or(std::vector<records::WorkAction>());
    if (!actions.empty())
        text += "\n\n### Recent Work Actions & Code Changes\n";
    for (records::WorkAction const& action : actions) {
        text += fmt::format("- [{}] {} (+{} / -{} lines)\n", work_action_kind_as_str(action.action_kind),
            action.summary, action.lines_added, action.lines_removed);
        if (action.diff_patch)
            text += fmt::format("  ```\n  {}\n  ```\n", text::trim(*action.diff_patch));
    }
    return text;
}

Result<std::string> recent_documents(ToolCall const& call)
{
    return indented(TRY(storage::list_document_artifacts(call.daemon.storage(), call.vault, 30)));
}

Result<std::string> decisions(ToolCall const& call)
{
    return indented(TRY(storage::list_decisions(call.daemon.storage(), call.vault, std::nullopt, 50)));
}

struct Resource {
    std::string_view uri;
    Result<std::string> (*text)(ToolCall const&);
    bool is_markdown = false;
};
constexpr Resource RESOURCES[] = {
    {"vembra://workstream/today", today},
    {"vembra://workstream/standup", standup, true},
    {"vembra://documents/recent", recent_documents},
    {"vembra://decisions", decisions},
};
} // namespace

Answer read_resource(daemon::DaemonRuntimeState& daemon, std::string const& uri)
{
    Json const no_arguments = Json::object();
    auto const call = tools::open_call(daemon, no_arguments);
    if (!call)
        return Refusal(ProtocolError {error_code::INVALID_REQUEST, call.error().message});
    auto const resource = std::ranges::find(RESOURCES, uri.substr(0, uri.find('?')), &Resource::uri);
    if (resource == std::end(RESOURCES))
        return Refusal(ProtocolError {error_code::RESOURCE_NOT_FOUND, "Resource not found: " + uri});
    auto const content = resource->text(*call);
    if (!content)
        return Refusal(ProtocolError {error_code::INTERNAL, content.error().message});

    std::string text = tools::redact(*call, *content);
    text =
        resource->is_markdown ? tools::wrap_memory_context(call->vault.text(), uri, text) : tools::without_orders(text);
    tools::audit(*call, "read_resource", "uri=" + uri);
    std::string_view const type = resource->is_markdown ? "text/markdown" : "application/json";
    return Json {{"contents", Json::array({{{"uri", uri}, {"mimeType", type}, {"text", std::move(text)}}})}};
}

} // namespace vembra::mcp
