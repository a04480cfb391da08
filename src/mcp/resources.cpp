#include "mcp/resources.h"

#include "base/text.h"
#include "daemon/capture/focus.h"
#include "daemon/reports/reports.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/tools/renderings.h"
#include "mcp/tools/tool.h"
#include "storage/documents/documents.h"
#include "storage/knowledge/decisions.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::mcp {

namespace {
using tools::ToolCall;

Result<std::string> today(ToolCall const& call)
{
    constexpr size_t MOST = 100;
    auto sessions = daemon::load_today_sessions(call.daemon, call.vault);
    std::ranges::reverse(sessions);
    std::string const lines = tools::session_lines(sessions, TimeZone::local(), MOST);
    return lines.empty() ? "Nothing was recorded today." : lines;
}

Result<std::string> standup(ToolCall const& call)
{
    return daemon::build_latest_standup_report(call.daemon, call.vault, call.daemon.clock().now_ms()).markdown_content;
}

Result<std::string> recent_documents(ToolCall const& call)
{
    std::string text;
    for (auto const& document : TRY(storage::list_document_artifacts(call.daemon.storage(), call.vault, 30)))
        text +=
            text::collapse_white_space(fmt::format("- {} (`{}`)", document.title, document.file_path_or_url)) + "\n";
    return text;
}

Result<std::string> decisions(ToolCall const& call)
{
    return tools::numbered_decisions(TRY(storage::list_decisions(call.daemon.storage(), call.vault, std::nullopt, 50)));
}

struct Resource {
    std::string_view uri;
    Result<std::string> (*text)(ToolCall const&);
};
constexpr Resource RESOURCES[] = {
    {"vembra://workstream/today", today},
    {"vembra://workstream/standup", standup},
    {"vembra://documents/recent", recent_documents},
    {"vembra://decisions", decisions},
};
} // namespace

Answer read_resource(daemon::DaemonRuntimeState& daemon, std::string const& uri, tools::Caller caller)
{
    Json const arguments = {{"uri", uri}};
    auto const call = tools::open_call(daemon, arguments, std::move(caller));
    if (!call)
        return Refusal(ProtocolError {error_code::INVALID_REQUEST, call.error().message});
    auto const resource = std::ranges::find(RESOURCES, uri.substr(0, uri.find('?')), &Resource::uri);
    if (resource == std::end(RESOURCES))
        return Refusal(ProtocolError {error_code::RESOURCE_NOT_FOUND, "Resource not found: " + uri});
    auto const content = resource->text(*call);
    if (!content)
        return Refusal(ProtocolError {error_code::INTERNAL, content.error().message});

    std::string text = tools::marked(*call, uri, *content);
    tools::audit(*call, "read_resource", fmt::format("bytes={}", text.size()));
    return Json {{"contents", Json::array({{{"uri", uri}, {"mimeType", "text/markdown"}, {"text", std::move(text)}}})}};
}

} // namespace vembra::mcp
