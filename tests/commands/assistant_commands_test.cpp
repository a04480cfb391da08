#include "commands/client_configuration.h"
#include "places.h"
#include "support/command_test.h"
#include "support/server_process.h"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

namespace vembra::commands {
using Json = nlohmann::ordered_json;

struct AssistantCommands : test::CommandTest {
    void write(std::string const& name, std::string_view text)
    {
        std::filesystem::create_directories((home.path() / name).parent_path());
        std::ofstream(home.path() / name) << text;
    }
    std::string read(std::string const& name)
    {
        std::ifstream file(home.path() / name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

static std::string const SERVER = VEMBRA_BIN_DIR "/vembra-mcp";

TEST_F(AssistantCommands, show_the_entry_for_each_client)
{
    struct {
        std::string arguments;
        std::string_view label;
        std::string_view members; // of the entry, in their order
    } const cases[] = {
        {"{}", "Cursor", "mcpServers args command"},
        {R"({"client": "CLAUDE"})", "Claude Desktop", "mcpServers args command"},
        {R"({"client": " claude"})", "Cursor", "mcpServers args command"},
        {R"({"client": "claude-code"})", "Claude Code", "mcpServers args command"},
        {R"({"client": "GitHub-Copilot"})", "VS Code (Copilot MCP)", "servers args command type"},
        {R"({"client": "HTTP"})", "Streamable HTTP (MCP)", "mcpServers type url"},
    };
    for (auto const& [arguments, label, members] : cases) {
        Json const shown = Json::parse(answer("get_mcp_client_config", arguments).value());
        EXPECT_EQ(shown["client"], label);
        EXPECT_EQ(shown["binaryPath"], SERVER);
        EXPECT_EQ(shown["serverInstalled"], true);
        Json const document = Json::parse(shown["configJson"].get<std::string>());
        EXPECT_EQ(shown["configJson"], document.dump(2));
        std::string found = document.begin().key();
        for (auto const& [name, value] : document.front()["vembra-workstream"].items())
            found += " " + name;
        EXPECT_EQ(found, members);
    }
}

TEST(ClientConfiguration, keeps_what_else_stands_in_a_file)
{
    struct {
        std::string_view before;
        std::string_view after;
        std::string_view again; // when the server is taken out
    } const cases[] = {
        {"", "{\n  \"mcpServers\": {\n    \"vembra\": {\n      \"command\": \"new\"\n    }\n  }\n}\n",
            "{\n  \"mcpServers\": {\n  }\n}\n"},
        {"{\n  \"numStartups\": 12345678901234567890123,\n  \"tips\": {\"a\": 1.0}\n}",
            "{\n  \"numStartups\": 12345678901234567890123,\n  \"tips\": {\"a\": 1.0},\n  \"mcpServers\": {\n    "
            "\"vembra\": {\n      \"command\": \"new\"\n    }\n  }\n}",
            "{\n  \"numStartups\": 12345678901234567890123,\n  \"tips\": {\"a\": 1.0},\n  \"mcpServers\": {\n  }\n}"},
        {"{\n\t\"mcpServers\": {\n\t\t\"git\": {\"command\": \"}\\\",\"}\n\t},\n\t\"z\": 1\n}\n",
            "{\n\t\"mcpServers\": {\n\t\t\"git\": {\"command\": \"}\\\",\"},\n\t\t\"vembra\": {\n\t\t  \"command\": "
            "\"new\"\n\t\t}\n\t},\n\t\"z\": 1\n}\n",
            "{\n\t\"mcpServers\": {\n\t\t\"git\": {\"command\": \"}\\\",\"}\n\t},\n\t\"z\": 1\n}\n"},
        {"{\r\n  \"mcpServers\": {\r\n  }\r\n}\r\n",
            "{\r\n  \"mcpServers\": {\r\n    \"vembra\": {\r\n      \"command\": \"new\"\r\n    }\r\n  }\r\n}\r\n",
            "{\r\n  \"mcpServers\": {\r\n  }\r\n}\r\n"},
        {R"({"mcpServers":{"vembra":{"command":"old"},"git":{}},"a":[]})",
            R"({"mcpServers":{"vembra":{"command":"new"},"git":{}},"a":[]})", R"({"mcpServers":{"git":{}},"a":[]})"},
    };
    ServerEntry const entry {"mcpServers", "vembra"};
    for (auto const& [before, after, again] : cases) {
        EXPECT_EQ(with_server(before, entry, R"({"command":"new"})").value(), after);
        EXPECT_EQ(without_server(after, entry).value(), again);
    }
    for (std::string_view const foreign : {"{ // mine\n}", "{\"a\": 1,}", "{\"a\": 1} x", "[]", "{\"mcpServers\": []}",
             "{\"a\": /* b */ 1}", "{\"a\": 1"})
        EXPECT_FALSE(with_server(foreign, entry, "{}")) << foreign;
}

TEST_F(AssistantCommands, connect_those_found_on_this_machine)
{
    EXPECT_EQ(answer("list_assistants").value(), "[]");
    write(".claude.json", R"({"projects":{"/home/me":{"history":[]}}})");
    write(".config/Code/User/settings.json", "{}");
    write(".codeium/windsurf/mcp_config.json", "{}");
    std::filesystem::path const claude = home.path() / ".claude.json";
    std::filesystem::path const windsurf = home.path() / ".codeium/windsurf/mcp_config.json";
    std::filesystem::permissions(claude, std::filesystem::perms(0640));
    std::filesystem::permissions(windsurf, std::filesystem::perms(0444));
    write("dotfiles/cursor.json", "{ // mine\n}");
    std::filesystem::create_directories(home.path() / ".cursor");
    std::filesystem::create_symlink(home.path() / "dotfiles/cursor.json", home.path() / ".cursor/mcp.json");

    for (std::string_view const client : {"claude_code", "vscode"})
        EXPECT_TRUE(answer("connect_assistant", fmt::format(R"({{"client": "{}", "connected": true}})", client)));
    EXPECT_FALSE(answer("connect_assistant", R"({"client": "cursor", "connected": true})"));
    EXPECT_EQ(read("dotfiles/cursor.json"), "{ // mine\n}");
    EXPECT_EQ(std::filesystem::status(claude).permissions(), std::filesystem::perms(0640));
    EXPECT_FALSE(answer("connect_assistant", R"({"client": "windsurf", "connected": true})"));
    EXPECT_EQ(read(".codeium/windsurf/mcp_config.json"), "{}");
    EXPECT_EQ(Json::parse(read(".claude.json"))["mcpServers"]["vembra-workstream"]["command"], SERVER);
    EXPECT_EQ(Json::parse(read(".config/Code/User/mcp.json"))["servers"]["vembra-workstream"]["type"], "stdio");

    write("dotfiles/cursor.json", "{}");
    EXPECT_TRUE(answer("connect_assistant", R"({"client": "cursor", "connected": true})"));
    EXPECT_TRUE(std::filesystem::is_symlink(home.path() / ".cursor/mcp.json"));
    EXPECT_TRUE(answer("connect_assistant", R"({"client": "vscode", "connected": false})"));
    std::vector<std::string> connected;
    for (Json const& assistant : Json::parse(answer("list_assistants").value())) {
        if (assistant["connected"])
            connected.push_back(assistant["client"]);
    }
    EXPECT_THAT(connected, testing::ElementsAre("cursor", "claude_code"));
}

TEST_F(AssistantCommands, who_is_disconnected_gets_no_more_answers_from_a_server_that_runs)
{
    for (std::string const name : {"cursor", "windsurf"})
        write("bin/" + name, "#!/bin/sh\n" + SERVER + " --db " + (home.path() / "memory.db").native() + "\n:\n");
    write(".cursor/mcp.json", "{}");
    test::ServerProcess cursor("/bin/sh", {home.path() / "bin/cursor"});
    test::ServerProcess windsurf("/bin/sh", {home.path() / "bin/windsurf"});
    for (test::ServerProcess* const one : {&cursor, &windsurf}) {
        one->send(test::request(1, "ping"));
        EXPECT_TRUE(one->line());
    }
    EXPECT_TRUE(answer("connect_assistant", R"({"client": "cursor", "connected": false})"));
    EXPECT_TRUE(cursor.wait());
    windsurf.send(test::request(2, "ping"));
    EXPECT_TRUE(windsurf.line());
}

} // namespace vembra::commands
