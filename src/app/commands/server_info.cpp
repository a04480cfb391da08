#include "app/commands/server_info.h"

#include "base/text.h"
#include "base/version.h"
#include "commands/assistant_commands.h"
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/catalogue.h"
#include "storage/vaults/vault_profiles.h"

namespace vembra::app {

namespace {

struct McpServerInfo {
    std::string name = "vembra-workstream-mcp";
    std::string version {VERSION};
    std::string transport = "stdio";
    std::vector<std::string> tools;
    std::string binary_path;
    bool server_installed = false;
    uint64_t tools_count = 0;
    uint64_t resources_count = 0;
    uint64_t prompts_count = 0;
    std::string active_vault_id;
    ComplianceMode compliance_mode = ComplianceMode::Standard;

    static records::RecordTable const& record()
    {
        using S = McpServerInfo;
        static records::RecordTable const table("McpServerInfo", "",
            {
                records::field(&S::name, "name"),
                records::field(&S::version, "version"),
                records::field(&S::transport, "transport"),
                records::field(&S::tools, "tools"),
                records::field(&S::binary_path, "binary_path"),
                records::field(&S::server_installed, "server_installed"),
                records::field(&S::tools_count, "tools_count"),
                records::field(&S::resources_count, "resources_count"),
                records::field(&S::prompts_count, "prompts_count"),
                records::field(&S::active_vault_id, "active_vault_id"),
                records::field(&S::compliance_mode, "compliance_mode"),
            });
        return table;
    }
};

// In the order in which the server announces them.
std::vector<std::string> tool_names()
{
    std::vector<std::string> result;
    for (mcp::Json const& tool : mcp::tool_list())
        result.push_back(tool["name"]);
    return result;
}

Result<McpServerInfo> get_mcp_server_info(commands::Context const& context)
{
    VaultId const vault = context.daemon.active_vault_id();
    auto const [path, installed] = commands::locate_mcp_server_binary();
    McpServerInfo info {
        .tools = tool_names(),
        .binary_path = text::repaired(path.string()),
        .server_installed = installed,
        .resources_count = mcp::resource_list().size(),
        .prompts_count = mcp::prompt_list().size(),
        .active_vault_id = vault.text(),
        .compliance_mode = storage::vault_profile_in_force(context.daemon.storage(), vault).compliance_mode,
    };
    info.tools_count = info.tools.size();
    return info;
}

} // namespace

void add_server_info_command(commands::CommandRegistry& commands)
{
    commands.add("get_mcp_server_info", "MCP server info", {}, get_mcp_server_info);
}

} // namespace vembra::app
