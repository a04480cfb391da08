#include "mcp/handler.h"

#include "mcp/catalogue.h"
#include "mcp/prompts.h"
#include "mcp/resources.h"
#include "mcp/tool_calls.h"
#include "mcp/tools/tool.h"

namespace vembra::mcp {

McpServerHandler::McpServerHandler(std::shared_ptr<daemon::DaemonRuntimeState> daemon)
    : m_daemon(std::move(daemon))
{
}

Outcome McpServerHandler::handle_request(Request const& request)
{
    std::string const& method = request.method;
    if (method == "tools/call")
        return answer_tool_call(*m_daemon, request);
    if (method == "tools/list")
        return Json {{"tools", tool_list()}};
    if (method == "resources/list")
        return Json {{"resources", resource_list()}};
    if (method == "resources/read")
        return read_resource(request);
    if (method == "resources/templates/list")
        return Json {{"resourceTemplates", Json::array()}};
    if (method == "prompts/list")
        return Json {{"prompts", prompt_list()}};
    if (method == "prompts/get")
        return get_prompt(request);
    if (method == "server/discover")
        return discovery();
    if (method == "completion/complete")
        return Json {{"completion", {{"values", Json::array()}}}};
    if (method == "ping" && !request.is_stateless())
        return Json::object();
    return Refusal(ProtocolError {error_code::METHOD_NOT_FOUND, method});
}

Answer McpServerHandler::read_resource(Request const& request)
{
    auto const uri = tools::optional_text(request.params, "uri");
    if (!uri)
        return Refusal(ProtocolError {error_code::INVALID_PARAMS, "The resource's address is missing"});
    tools::Caller const caller {request.client, request.cancelled};
    Answer answer = mcp::read_resource(*m_daemon, *uri, caller);
    if (!answer)
        tools::audit_refusal(*m_daemon, caller, "read_resource", {{"uri", *uri}}, answer.error().message);
    return answer;
}

Answer McpServerHandler::get_prompt(Request const& request)
{
    auto const name = tools::optional_text(request.params, "name");
    if (!name)
        return Refusal(ProtocolError {error_code::INVALID_PARAMS, "The prompt's name is missing"});
    Json const given = request.params.value("arguments", Json());
    Json const arguments = given.is_object() ? given : Json::object();
    tools::Caller const caller {request.client, request.cancelled};
    Answer answer = mcp::get_prompt(*m_daemon, *name, arguments, caller);
    if (!answer)
        tools::audit_refusal(*m_daemon, caller, "get_prompt " + *name, arguments, answer.error().message);
    return answer;
}

} // namespace vembra::mcp
