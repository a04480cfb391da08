#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/vault_bridge/listener.h"
#include "daemon/runtime/workstation_lock.h"
#include "mcp/protocol/versions.h"
#include "places.h"
#include "storage/vaults/vault_keys.h"
#include "support/program.h"
#include "support/server_process.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <set>
#include <thread>

using namespace vembra;
using mcp::Json;
using test::request;
using test::ServerProcess;

namespace {
struct Server : ::testing::Test {
    test::TemporaryHome home;
    std::filesystem::path const program = VEMBRA_BIN_DIR "/vembra-mcp";
    std::string const database = home.path() / "data" / "vembra.db";

    // Another server finds everything free and answers.
    void expect_usable_store()
    {
        ServerProcess server(program, {"--db", database});
        server.send(request(1, "tools/call", R"({"name":"search_documents","arguments":{"query":"ferry"}})"));
        server.close_input();
        Json const answer = Json::parse(server.line().value_or("null"));
        EXPECT_EQ(answer["result"]["isError"], false) << answer;
        EXPECT_EQ(server.wait(), 0);
    }
};
} // namespace

TEST_F(Server, a_database_that_cannot_be_opened_is_told_in_one_line)
{
    std::string const file = home.path() / "file";
    std::ofstream(file) << "no folder, and no database either";
    struct {
        std::string path;
        std::vector<std::string> more;
    } const cases[] = {{file + "/vembra.db", {}}, {file, {"--transport", "http"}}};
    for (auto const& [path, more] : cases) {
        std::vector<std::string> arguments = more;
        arguments.push_back("--db=" + path);
        ServerProcess server(program, arguments);
        std::string const output = server.rest();
        EXPECT_EQ(server.wait(), 1);
        ASSERT_EQ(output.find('\n'), output.size() - 1) << output;
        Json const message = Json::parse(output);
        std::string const cause = message["error"]["message"];
        EXPECT_EQ(output,
            fmt::format(R"({{"error":{{"code":-32000,"data":{{"kind":"DatabaseOffline","path":"{}"}},"message":{}}},)"
                        R"("id":null,"jsonrpc":"2.0"}})"
                        "\n",
                path, Json(cause).dump()));
        EXPECT_TRUE(cause.starts_with("Vembra local database offline: ") && cause.size() > 35) << cause;
    }
}

TEST_F(Server, answers_everything_that_is_asked_at_once)
{
    ServerProcess server(program, {"--db", database});
    constexpr int COUNT = 300;
    std::set<Json> open;
    for (int id = 0; id < COUNT; ++id) {
        open.insert(id);
        server.send(request(id, "tools/call",
            fmt::format(R"({{"name":"search_{}","arguments":{{"query":"ferry {}"}}}})",
                id % 2 ? "documents" : "workstream", id)));
    }
    server.close_input();
    while (std::optional<std::string> const line = server.line()) {
        Json const answer = Json::parse(*line);
        EXPECT_EQ(answer["result"]["isError"], false) << answer;
        EXPECT_EQ(open.erase(answer["id"]), 1u);
    }
    EXPECT_TRUE(open.empty());
    EXPECT_EQ(server.wait(), 0);
}

// What a new user sees first: the questions that ./dev run proposes about its documents.
TEST_F(Server, answers_the_first_questions_of_a_new_user)
{
    std::string const source = VEMBRA_SOURCE_DIR;
    std::string const stored =
        test::output_of(fmt::format("VEMBRA_DB_PATH={0} {1}/remember {2}/README.md {2}/CONTRIBUTING.md "
                                    "{2}/tests/support/samples/*",
            database, VEMBRA_BIN_DIR, source));
    ASSERT_TRUE(stored.ends_with("exit 0")) << stored;
    ServerProcess server(program, {"--db", database});
    for (auto const& [question, answer] : {
             std::pair("When does the roof repair start?", "on 7 April"),
             std::pair("Why was the exhibition postponed?", "is still being restored"),
             std::pair("What does the budget say about lighting?", "5250"),
         }) {
        server.send(
            request(1, "tools/call", Json {{"name", "ask_memory"}, {"arguments", {{"query", question}}}}.dump()));
        std::string const answered = server.line().value_or("");
        EXPECT_NE(answered.find(answer), answered.npos) << answered;
    }
}

TEST_F(Server, asks_the_desktop_program_for_the_key_of_a_memory_under_a_passphrase)
{
    auto const search = [](ServerProcess& server) {
        server.send(request(1, "tools/call", R"({"name":"search_documents","arguments":{"query":"ferry"}})"));
        return server.line().value_or("");
    };
    // The user would see it at once.
    auto const search_soon = [&](ServerProcess& server, std::string_view expected) {
        std::string answer = search(server);
        for (int tries = 0; tries < 20 && !text::contains(answer, expected); ++tries) {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            answer = search(server);
        }
        return answer;
    };
    auto const desktop = daemon::DaemonRuntimeState::open({.database = database}).value();
    ServerProcess server(program, {"--db", database});
    EXPECT_THAT(search(server), testing::HasSubstr(R"("isError":false)"));
    {
        daemon::VaultBridgeListener bridge(*desktop);
        ASSERT_TRUE(bridge.start());
        ASSERT_TRUE(desktop->storage().keys().put_under_passphrase({}, "four ferries at the pier"));
    }
    std::string const refused = "VAULT_LOCKED: Vembra vault 'personal' is passphrase-locked "
                                "(BRIDGE_UNAVAILABLE: Vembra desktop vault bridge is not active";
    EXPECT_THAT(search_soon(server, refused), testing::HasSubstr(refused));
    {
        daemon::VaultBridgeListener bridge(*desktop);
        ASSERT_TRUE(bridge.start());
        desktop->active_vault().key->lock();
        EXPECT_THAT(search(server), testing::HasSubstr("Unlock Vembra desktop app with your passphrase"));
        ASSERT_TRUE(desktop->load_vault_again());
        EXPECT_THAT(search(server), testing::HasSubstr(R"("isError":false)"));
        daemon::zeroize_vault_key_on_lock(*desktop);
        EXPECT_THAT(search_soon(server, "VAULT_LOCKED"), testing::HasSubstr("VAULT_LOCKED"));
        ASSERT_TRUE(desktop->storage().keys().open_with_passphrase({}, "four ferries at the pier"));
        ASSERT_TRUE(desktop->load_vault_again());
        EXPECT_THAT(search(server), testing::HasSubstr(R"("isError":false)"));
    }
    EXPECT_THAT(search_soon(server, refused), testing::HasSubstr(refused)); // the program that had the key has ended
    ServerProcess later(program, {"--db", database});
    EXPECT_THAT(search(later), testing::HasSubstr("Open the Vembra desktop app and unlock your vault"));
    daemon::VaultBridgeListener next(*desktop); // takes the place that the last one has left
    ASSERT_TRUE(next.start());
    EXPECT_THAT(search(later), testing::HasSubstr(R"("isError":false)"));
}

TEST_F(Server, ends_with_a_client_that_goes_away)
{
    std::string const question =
        request(1, "tools/call", R"({"name":"search_documents","arguments":{"query":"ferry"}})");
    std::string const deep_question =
        request(1, "tools/list", "{\"a\":" + std::string(100'000, '[') + std::string(100'000, ']') + "}");
    struct {
        char const* name;
        std::vector<std::string> lines;
        bool hears_answers;
        int status;
    } const cases[] = {
        {"without a word", {}, true, 1},
        {"after rubbish", {"{\"id\":", "\xff\xfe", "[[],1,null]", deep_question}, true, 0},
        {"without hearing the answers", std::vector(100, question), false, 0},
    };
    for (auto const& [name, lines, hears_answers, status] : cases) {
        ServerProcess server(program, {"--db", database});
        if (!hears_answers)
            server.close_output();
        for (std::string const& line : lines)
            server.send(line);
        server.close_input();
        server.rest();
        EXPECT_EQ(server.wait(), status) << name;
        expect_usable_store();
    }
}
