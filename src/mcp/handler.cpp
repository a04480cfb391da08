#include "mcp/handler.h"

#include "mcp/catalogue.h"
#include "mcp/prompts.h"
#include "mcp/resources.h"
#include "mcp/tools/tool.h"

#include <fmt/format.h>

namespace vembra::mcp {

static Json announced_tools()
{
    std::vector<std::string_view> names;
    for (tools::Tool const& tool : tools::all_tools())
        names.push_back(tool.name);
    return build_tool_list(names);
}

McpServerHandler::McpServerHandler(std::shared_ptr<daemon::DaemonRuntimeState> daemon)
    : m_daemon(std::move(daemon))
    , m_tools(announced_tools())
{
}

Outcome McpServerHandler::handle_request(Request const& request)
{
    std::string const& method = request.method;
    if (method == "tools/call")
        return call_tool(request);
    if (method == "tools/list")
        return Json {{"tools", m_tools}};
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

// A tool that fails still answers, so that the assistant reads why.
Answer McpServerHandler::call_tool(Request const& request)
{
    auto const name = request.params.find("name");
    if (name == request.params.end() || !name->is_string())
        return Refusal(ProtocolError {error_code::INVALID_PARAMS, "The tool's name is missing"});
    Json const arguments = request.params.value("arguments", Json());
    if (!arguments.is_object() && !arguments.is_null())
        return Refusal(ProtocolError {error_code::INVALID_PARAMS, "The tool's arguments must be an object"});
    auto result =
        tools::call_tool(*m_daemon, name->get<std::string>(), arguments.is_null() ? Json::object() : arguments);
    if (!result) {
        std::string const text = fmt::format("Tool execution error: {}", result.error().message);
        return Json {{"content", Json::array({{{"type", "text"}, {"text", text}}})}, {"isError", true}};
    }
    return Json {{"content", Json::array({{{"type", "text"}, {"text", std::move(result->text)}}})},
        {"structuredContent", std::move(result->structured)}, {"isError", false}};
}

Answer McpServerHandler::read_resource(Request const& request)
{
    auto const uri = tools::optional_text(request.params, "uri");
    if (!uri)
        return Refusal(ProtocolError {error_code::INVALID_PARAMS, "The resource's address is missing"});
    return mcp::read_resource(*m_daemon, *uri);
}

Answer McpServerHandler::get_prompt(Request const& request)
{
    auto const name = tools::optional_text(request.params, "name");
    if (!name)
        return Refusal(ProtocolError {error_code::INVALID_PARAMS, "The prompt's name is missing"});
    Json const arguments = request.params.value("arguments", Json());
    return mcp::get_prompt(*m_daemon, *name, arguments.is_object() ? arguments : Json::object());
}

} // namespace vembra::mcp
