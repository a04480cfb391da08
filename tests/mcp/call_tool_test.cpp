#include "daemon/runtime/runtime_state.h"
#include "mcp/catalogue.h"
#include "mcp/tools/tool.h"
#include "storage/documents/documents.h"
#include "storage/program/audit_log.h"
#include "storage/program/enterprise_access.h"
#include "storage/vaults/vault_profiles.h"
#include "support/documents.h"
#include "support/http_server.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <thread>

using namespace vembra;
using namespace vembra::mcp;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

namespace {
constexpr char SENTENCE[] = "The ferry to Sandholm leaves from pier four.";

struct CallTool : ::testing::Test {
    CallTool()
        : daemon(daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value())
    {
        store("doc-1", SENTENCE);
    }

    void store(std::string const& id, std::string const& text)
    {
        EXPECT_TRUE(storage::save_document(daemon->storage(), test::artifact(id), {test::chunk(id, 0, text)}));
    }

    Result<std::string> call(std::string_view tool, Json const& arguments)
    {
        return tools::call_tool(*daemon, tool, arguments, {.client = "harbour-agent 2.1"});
    }
    void store_key(std::string const& stored)
    {
        ASSERT_TRUE(daemon->storage().write_system([&](storage::Connection& system) {
            return system.run("UPDATE vault_profiles SET dek_wrapped_hex = ?1 WHERE vault_id = 'personal'", stored);
        }));
    }
    std::vector<std::string> audited()
    {
        auto const entries = daemon->storage().read(VaultId::personal(),
            [](storage::Connection& db) { return storage::read_audit_chain(db, VaultId::personal()); });
        std::vector<std::string> texts;
        for (auto const& entry : entries.value())
            texts.push_back(entry.event_type + " " + entry.summary);
        return texts;
    }

    test::TemporaryHome home;
    std::shared_ptr<daemon::DaemonRuntimeState> daemon;
};
} // namespace

TEST_F(CallTool, answers_from_documents)
{
    for (auto const& [tool, arguments] : {
             std::pair("ask_memory", Json {{"query", "Where does the ferry to Sandholm leave from?"}}),
             std::pair("search_documents", Json {{"query", "ferry"}}),
             std::pair("get_document_chunks", Json {{"artifact_id", "doc-1"}}),
             std::pair("get_document_chunks", Json {{"artifact_id", "/home/ann/notes.txt"}}),
             std::pair("get_document_chunks", Json {{"artifact_id", ".../notes.txt"}}),
             std::pair("get_document_chunks", Json {{"artifact_id", "ann/notes.txt"}}),
         }) {
        auto const answer = call(tool, arguments);
        ASSERT_TRUE(answer) << answer.error().message;
        EXPECT_THAT(*answer, HasSubstr("pier four")) << tool;
    }
}

TEST_F(CallTool, a_document_is_not_taken_for_another_of_its_name)
{
    auto other = test::artifact("doc-2");
    other.file_path_or_url = "/home/ann/Downloads/notes.txt";
    ASSERT_TRUE(storage::save_document(daemon->storage(), other, {test::chunk("doc-2", 0, "The ferry is sold.")}));
    EXPECT_THAT(call("get_document_chunks", {{"artifact_id", ".../notes.txt"}}).error().message,
        HasSubstr("several have that name"));
    EXPECT_THAT(call("get_document_chunks", {{"artifact_id", "ann/notes.txt"}}).value(), HasSubstr("pier four"));
}

TEST_F(CallTool, a_book_comes_in_pieces)
{
    std::vector<records::DocumentChunkV2> chapters;
    for (uint32_t i = 0; i < 100; ++i)
        chapters.push_back({.chunk_id = fmt::format("book#{}", i),
            .artifact_id = "book",
            .vault_id = "personal",
            .chunk_index = i,
            .raw_text = fmt::format("Chapter {}. {}", i, std::string(1000, 'x')),
            .created_at_ms = 1000});
    ASSERT_TRUE(storage::save_document(daemon->storage(), test::artifact("book"), chapters));
    std::string const first = call("get_document_chunks", {{"artifact_id", "book"}}).value();
    EXPECT_LT(first.size(), 32'000u);
    EXPECT_THAT(first, HasSubstr("(Chunks 0 to 29 of 100. The next ones: from_chunk 30."));
    std::string const last = call("get_document_chunks", {{"artifact_id", "book"}, {"from_chunk", 90}}).value();
    EXPECT_THAT(last, testing::AllOf(HasSubstr("Chapter 90."), HasSubstr("Chapter 99."), Not(HasSubstr("from_chunk"))));
}

TEST_F(CallTool, passages_are_given_whole_and_nothing_is_claimed_of_them)
{
    std::string const long_text = "The opera opens on 9 May. " + std::string(900, 'x') + " Its last word is Nabucco.";
    store("doc-2", long_text);
    std::string const found = call("ask_memory", {{"query", "Who composed the opera Nabucco?"}}).value();
    EXPECT_THAT(found, HasSubstr("[Vembra Memory • 1 citations • Mode: hybrid • Task: directLookup]"));
    EXPECT_THAT(found, HasSubstr(long_text));
    EXPECT_THAT(call("ask_memory", {{"query", "zeppelin"}}).value(), HasSubstr("[Vembra Memory • 0 citations"));
}

TEST_F(CallTool, the_nearest_passages_come_whole_and_of_others_what_says_most)
{
    for (int i = 0; i < 8; ++i)
        store(fmt::format("doc-{}", i + 2),
            fmt::format("{0} The harbour of town {1} has a lamp. {0}", std::string(600, char('a' + i)), i));
    std::string const found = call("ask_memory", {{"query", "Which harbour has a lamp?"}}).value();
    EXPECT_LT(found.size(), 5'000u); // of 10,000
    for (int i = 0; i < 8; ++i)
        EXPECT_THAT(found, HasSubstr(fmt::format("town {} has", i)));
    EXPECT_THAT(found, HasSubstr("\n[3] in [1]\n"));
}

TEST_F(CallTool, refusals_tell_what_to_change_and_are_not_audited)
{
    size_t const before = audited().size();
    struct {
        char const* tool;
        Json arguments;
        char const* error;
    } const cases[] = {
        {"ask_memory", {{"query", "x"}, {"vault_id", "personal"}}, "Access denied: caller-supplied 'vault_id'"},
        {"nothing", {{"vault_id", ""}}, "Access denied: caller-supplied 'vault_id'"},
        {"Ask_memory", {{"query", "x"}}, "Unknown Vembra MCP tool 'Ask_memory'"},
        {"search_documents", {{"query", 5}}, "Missing required 'query' argument"},
        {"search_workstream", {{"query", " \n"}}, "Argument 'query' cannot be empty"},
        {"get_document_chunks", {{"artifact_id", "doc-2"}}, "Document artifact 'doc-2' not found"},
    };
    for (auto const& [tool, arguments, error] : cases) {
        auto const answer = call(tool, arguments);
        ASSERT_FALSE(answer) << tool;
        EXPECT_THAT(answer.error().message, StartsWith(error));
    }
    EXPECT_EQ(audited().size(), before);
    ASSERT_TRUE(call("search_documents", {{"query", "ferry"}, {"vault_id", nullptr}}));
    EXPECT_THAT(audited().back(),
        StartsWith("MCP_TOOL_INVOKED tool=search_documents client=\"harbour-agent 2.1\" "
                   "asked=\"query: ferry, vault_id: null\" query_len=5 results_count=1 bytes="));
}

TEST_F(CallTool, a_strict_vault_refuses_cloud_models)
{
    records::VaultProfile profile = storage::get_vault_profile(daemon->storage(), VaultId::personal()).value();
    profile.compliance_mode = ComplianceMode::HipaaStrict;
    ASSERT_TRUE(storage::upsert_vault_profile(daemon->storage(), profile));
    auto const answer = call("ask_memory", {{"query", "ferry"}, {"tier", " Cloud "}});
    ASSERT_FALSE(answer);
    EXPECT_THAT(answer.error().message, StartsWith("AI Compliance Firewall Policy Violation: Vault 'personal'"));
    EXPECT_THAT(audited().back(), StartsWith("MCP_CLOUD_LLM_BLOCKED "));
}

// Other devices and earlier versions may have stored some.
TEST_F(CallTool, secrets_stay_out_of_answers)
{
    std::string const token = "ghp_0123456789abcdefghijklmnopqrstuvwxyz";
    store("doc-2", "The harbour office opens its gate with " + token);
    for (auto const& [tool, arguments] : {
             std::pair("search_documents", Json {{"query", "harbour office"}}),
             std::pair("get_document_chunks", Json {{"artifact_id", "doc-2"}}),
         }) {
        std::string const answer = call(tool, arguments).value();
        EXPECT_THAT(answer, HasSubstr("harbour")) << tool;
        EXPECT_THAT(answer, ::testing::Not(HasSubstr(token))) << tool;
    }
}

// Neither is "nothing was found".
TEST_F(CallTool, a_vault_without_its_key_says_so)
{
    struct {
        char const* stored;
        char const* error;
    } const cases[] = {{"PASSPHRASE_LOCKED", "VAULT_LOCKED: "}, {"00ff", "Hardware keychain unprotect failed"}};
    for (auto const& [stored, error] : cases) {
        store_key(stored);
        daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
        for (Json const& tool : tool_list()) {
            auto const answer = call(tool["name"].get<std::string>(), {{"query", "ferry"}});
            ASSERT_FALSE(answer) << tool["name"];
            EXPECT_THAT(answer.error().message, StartsWith(error));
        }
    }
}

TEST_F(CallTool, no_passphrase_is_asked_for_what_an_organisation_has_closed)
{
    ASSERT_TRUE(daemon->storage().write_system([](storage::Connection& system) -> Result<void> {
        TRY(storage::lock_tenant_read_access(system, "acme"));
        return system.execute("INSERT INTO vault_profiles (vault_id, display_name, created_at_ms, updated_at_ms, "
                              "dek_wrapped_hex) VALUES ('org:acme', 'Acme', 1, 1, 'ENTERPRISE_LEASE_BOUND')");
    }));
    daemon->switch_vault(VaultId("org:acme"));
    EXPECT_EQ(call("search_documents", {{"query", "ferry"}}).error().message,
        "VAULT_LOCKED: The memory of 'acme' is closed until this computer hears from it again. Open the Vembra desktop "
        "app, which asks there, then retry.");
}

TEST_F(CallTool, an_assistant_sends_nothing_to_a_cloud_that_the_user_has_left)
{
    Json const question = {{"query", "Where does the ferry to Sandholm leave?"}, {"tier", "cloud"}};
    ASSERT_TRUE(llm::save_llm_settings(
        daemon->storage(), {.active_tier = records::ModelTier::Local, .active_provider = llm::LlmProvider::OpenAi}));
    EXPECT_THAT(call("ask_memory", question).error().message, HasSubstr("questions stay on this machine"));
}

TEST_F(CallTool, a_local_model_answers_when_it_is_asked_for)
{
    test::HttpServer model;
    ASSERT_TRUE(llm::save_llm_settings(
        daemon->storage(), {.active_provider = llm::LlmProvider::LmStudio, .local_endpoint = model.url()}));
    Json const question = {{"query", "Where does the ferry to Sandholm leave?"}, {"tier", "local"}};
    model.set("/v1/chat/completions",
        {.body = R"(data: {"choices": [{"delta": {"content": "It leaves from pier four [1]."}}]})"
                 "\n\n"});
    std::string const written = call("ask_memory", question).value();
    EXPECT_THAT(written, HasSubstr("It leaves from pier four [1]."));
    EXPECT_THAT(written, HasSubstr("[Vembra Memory • Confidence: "));
    model.set("/v1/chat/completions",
        {.body = R"(data: {"choices": [{"delta": {"content": "The passages do not mention it."}}]})"
                 "\n\n"});
    EXPECT_THAT(call("ask_memory", question).value(), HasSubstr("do not mention it.\n\n[1] ")); // and can be looked at
    model.set("/v1/chat/completions", {.status = 500, .body = "out of memory"});
    std::string const text = call("ask_memory", question).value();
    EXPECT_THAT(text, HasSubstr("Local LLM runtime unavailable (Local/OpenAI server HTTP 500"));
    EXPECT_THAT(text, HasSubstr("pier four"));
}

TEST_F(CallTool, a_model_stops_writing_when_nobody_waits_for_the_answer)
{
    test::HttpServer model;
    model.set("/v1/chat/completions", {.silent = true});
    ASSERT_TRUE(llm::save_llm_settings(
        daemon->storage(), {.active_provider = llm::LlmProvider::LmStudio, .local_endpoint = model.url()}));
    std::stop_source client;
    std::jthread const cancelling([&] {
        while (model.requests() == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        client.request_stop();
    });
    auto const start = std::chrono::steady_clock::now();
    Json const question = {{"query", "Where does the ferry to Sandholm leave?"}, {"tier", "local"}};
    EXPECT_TRUE(tools::call_tool(*daemon, "ask_memory", question, {.cancelled = client.get_token()}));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}
