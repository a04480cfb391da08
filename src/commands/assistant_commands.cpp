#include "commands/assistant_commands.h"

#include "base/json/indented.h"
#include "base/json/writer.h"
#include "base/lists.h"
#include "base/text.h"
#include "commands/client_configuration.h"
#include "commands/registry.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/processes.h"

#include <algorithm>
#include <fmt/format.h>
#include <functional>

namespace vembra::commands {

namespace {

enum class Shape { Process, TypedProcess, Http };

struct Client {
    std::vector<std::string_view> names; // the first is the one that the page uses
    std::string_view label;
    std::string_view shown_file;
    Shape shape = Shape::Process;
    std::string_view file = {}; // the user's own, in the home folder; empty when there is none
    std::string_view sign = {}; // is there when the client has been used on this machine
    std::vector<std::string_view> programs = {}; // that start servers for it

    std::string_view list() const { return shape == Shape::TypedProcess ? "servers" : "mcpServers"; }
    ServerEntry entry() const { return {list(), "vembra-workstream"}; }
};

std::vector<Client> const CLIENTS = {
    {{"cursor"}, "Cursor", "~/.cursor/mcp.json", Shape::Process, ".cursor/mcp.json", ".cursor", {"cursor"}},
    {{"claude"}, "Claude Desktop", "~/.config/Claude/claude_desktop_config.json", Shape::Process,
        ".config/Claude/claude_desktop_config.json", ".config/Claude", {"claude-desktop"}},
    {{"claude_code", "claude-code"}, "Claude Code", "~/.claude.json", Shape::Process, ".claude.json", ".claude.json",
        {"claude"}},
    {{"vscode", "vs_code", "vs-code", "copilot", "github-copilot", "github_copilot"}, "VS Code (Copilot MCP)",
        ".vscode/mcp.json", Shape::TypedProcess, ".config/Code/User/mcp.json", ".config/Code/User",
        {"code", "code-insiders"}},
    {{"windsurf"}, "Windsurf", "~/.codeium/windsurf/mcp_config.json", Shape::Process,
        ".codeium/windsurf/mcp_config.json", ".codeium/windsurf", {"windsurf"}},
    {{"http", "streamable_http", "streamable-http"}, "Streamable HTTP (MCP)", "mcp_http_client.json", Shape::Http},
};

Client const* find_client(std::string_view name)
{
    std::string const lower = text::lower(name);
    for (Client const& client : CLIENTS) {
        if (is_one_of(lower, client.names))
            return &client;
    }
    return nullptr;
}

// How a client reaches the server; members in the order of their names.
std::string server_entry(Shape shape, std::string const& program)
{
    std::string json;
    json::Writer writer(json);
    writer.begin_object();
    if (shape == Shape::Http) {
        writer.member("type", "streamable-http");
        writer.member("url", "http://127.0.0.1:41901/mcp");
    } else {
        writer.member("args", std::vector<std::string>());
        writer.member("command", program);
        if (shape == Shape::TypedProcess)
            writer.member("type", "stdio");
    }
    writer.end_object();
    return json;
}

struct McpClientSnippet {
    std::string client;
    std::string filename;
    std::string config_json;
    bool server_installed = false;
    std::string binary_path;

    static records::RecordTable const& record()
    {
        using S = McpClientSnippet;
        static records::RecordTable const table("McpClientSnippet", "",
            {
                records::field(&S::client, "client"),
                records::field(&S::filename, "filename"),
                records::field(&S::config_json, "config_json"),
                records::field(&S::server_installed, "server_installed"),
                records::field(&S::binary_path, "binary_path"),
            });
        return table;
    }
};

Result<McpClientSnippet> get_mcp_client_config(Context const&, std::optional<std::string> name)
{
    Client const* const named = find_client(name.value_or("cursor"));
    Client const& client = named ? *named : CLIENTS.front();
    auto const [path, installed] = locate_mcp_server_binary();
    std::string const program = text::repaired(path.string());
    std::string const document = fmt::format(
        R"({{"{}":{{"{}":{}}}}})", client.entry().list, client.entry().name, server_entry(client.shape, program));
    return McpClientSnippet {
        std::string(client.label), std::string(client.shown_file), json::indented(document), installed, program};
}

struct Assistant {
    std::string client;
    std::string label;
    bool connected = false;

    static records::RecordTable const& record()
    {
        using A = Assistant;
        static records::RecordTable const table("Assistant", "",
            {
                records::field(&A::client, "client"),
                records::field(&A::label, "label"),
                records::field(&A::connected, "connected"),
            });
        return table;
    }
};

// A file may be a link to where the user keeps such files; that one is read and written.
Result<std::filesystem::path> file_of(Client const& client)
{
    auto const home = platform::home_folder();
    if (!home)
        return fail(ErrorCode::NotFound, "This user has no home folder");
    std::error_code error;
    std::filesystem::path const file = *home / client.file;
    std::filesystem::path const target = std::filesystem::canonical(file, error);
    return error ? file : target;
}

Result<std::string> read_text(std::filesystem::path const& file)
{
    auto const content = TRY(platform::read_file(file));
    return content ? std::string(content->begin(), content->end()) : "";
}

// Those that were found on this machine.
Result<std::vector<Assistant>> list_assistants(Context const&)
{
    std::vector<Assistant> result;
    auto const home = platform::home_folder();
    std::error_code error;
    for (Client const& client : CLIENTS) {
        if (!home || client.file.empty() || !std::filesystem::exists(*home / client.sign, error))
            continue;
        auto const document = read_text(TRY(file_of(client)));
        bool const connected = document && has_server(*document, client.entry()).value_or(false);
        result.push_back({std::string(client.names.front()), std::string(client.label), connected});
    }
    return result;
}

// The assistant itself may write its file at any time, and none of that is lost.
Result<void> change_file(
    std::filesystem::path const& file, std::function<Result<std::string>(std::string const&)> const& change)
{
    constexpr int ATTEMPTS = 20;
    for (int i = 0; i < ATTEMPTS; ++i) {
        std::string const before = TRY(read_text(file));
        std::string const after = TRY(change(before));
        if (after == before)
            return {};
        // Replacing a file needs no right to write it, so it is asked for here.
        using std::filesystem::perms;
        std::error_code error;
        if ((std::filesystem::status(file, error).permissions() & perms::owner_write) == perms::none)
            return fail(
                ErrorCode::ReadOnly, fmt::format("{} was left as it is, because it is read-only", file.string()));
        TRY(platform::create_folders(file.parent_path()));
        auto replacement = TRY(platform::FileReplacement::start(file, platform::FileAccess::AsBefore));
        TRY(replacement.write(bytes_of(after)));
        TRY(replacement.sync());
        if (TRY(read_text(file)) == before)
            return replacement.commit();
    }
    return fail(
        ErrorCode::Busy, fmt::format("{} was left as it is, because another program keeps changing it", file.string()));
}

// Which of them has started this server; the nearest, as one may run in another's terminal.
Client const* client_of(uint32_t server)
{
    constexpr size_t WITH_INTERPRETER = 2; // "node /usr/bin/claude"
    for (uint32_t pid = platform::parent_process(server); pid > 1; pid = platform::parent_process(pid)) {
        auto words = platform::command_line(pid);
        words.resize(std::min(words.size(), WITH_INTERPRETER));
        for (Client const& client : CLIENTS) {
            if (std::ranges::any_of(
                    words, [&](std::string const& word) { return is_one_of(text::file_name(word), client.programs); }))
                return &client;
        }
    }
    return nullptr;
}

Result<void> connect_assistant(Context const&, std::string name, bool connected)
{
    Client const* const client = find_client(name);
    if (!client || client->file.empty())
        return fail(ErrorCode::NotFound, fmt::format("Vembra doesn't know the assistant '{}'", name));
    auto const [program, installed] = locate_mcp_server_binary();
    if (connected && !installed)
        return fail(ErrorCode::NotFound, fmt::format("{} is missing", program.string()));

    std::filesystem::path const file = TRY(file_of(*client));
    TRY(change_file(file, [&](std::string const& before) -> Result<std::string> {
        if (!connected && text::trim(before).empty())
            return before;
        auto after = connected
            ? with_server(before, client->entry(), server_entry(client->shape, text::repaired(program.string())))
            : without_server(before, client->entry());
        if (after)
            return after;
        return fail(ErrorCode::Invalid,
            fmt::format("{} was left as it is, because it isn't plain JSON: {}", file.string(), after.error().message));
    }));
    if (!connected) // it may run for days
        platform::end_program(program, [&](uint32_t server) { return client_of(server) == client; });
    return {};
}

} // namespace

ServerProgram locate_mcp_server_binary()
{
    std::filesystem::path path = platform::program_folder() / "vembra-mcp";
    std::error_code error;
    bool const installed = std::filesystem::exists(path, error);
    return {std::move(path), installed};
}

void add_assistant_commands(CommandRegistry& commands)
{
    commands.add("get_mcp_client_config", "MCP client config", {"client"}, get_mcp_client_config);
    commands.add("list_assistants", "Assistants", {}, list_assistants);
    commands.add("connect_assistant", "Connect assistant", {"client", "connected"}, connect_assistant);
}

} // namespace vembra::commands
