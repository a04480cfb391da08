#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "places.h"
#include "support/git_repository.h"
#include "support/program.h"
#include "support/repeated.h"
#include "support/server_process.h"
#include "support/temporary_home.h"

#include <algorithm>
#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

using namespace vembra;

namespace {
struct KeptEvents : EventSink {
    void emit(std::string_view event, std::string_view json) override
    {
        kept.push_back(std::string(event) + std::string(json));
    }
    bool send(uint32_t, std::string_view) override { return true; }
    std::vector<std::string> kept;
};
} // namespace

TEST(DocumentCommands, store_list_and_search_a_file)
{
    test::TemporaryHome home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    KeptEvents events;
    auto const call = [&](std::string_view command, std::string const& arguments) {
        return commands::registry().call({*daemon, events}, command, arguments);
    };
    std::string const path = home.path() / "roses.txt";
    std::ofstream(path) << "Roses need water every morning.";

    std::string const artifact = call("ingest_document_path", R"({"filePath": ")" + path + "\"}").value();
    EXPECT_EQ(events.kept, (std::vector<std::string> {"document-ingested" + artifact}));
    std::string const id = records::deserialize<records::DocumentArtifact>(artifact)->artifact_id;

    EXPECT_NE(call("get_recent_document_artifacts", "{}")->find(id), std::string::npos);
    EXPECT_NE(
        call("get_document_chunks_v2", R"({"artifactId": ")" + id + "\"}")->find("every morning"), std::string::npos);
    EXPECT_NE(call("search_document_passages", R"({"query": "water roses"})")->find(id), std::string::npos);
    std::string const found = call("hybrid_rag_search", R"({"query": "what do roses need", "limit": 3})").value();
    EXPECT_TRUE(found.starts_with(R"([[{"citationIndex":1,)")) << found;
    EXPECT_NE(found.find(R"(}],{"passagesSearched":)"), std::string::npos) << found;
    std::string const quick = call("answer_quickly", R"({"question": "what do roses need", "limit": 3})").value();
    EXPECT_NE(quick.find(R"("snippet":"<b>Roses</b> <b>need</b> water every morning.")"), std::string::npos) << quick;
    std::string const context = call("retrieve_cognitive_context", R"({"query": "what do roses need"})").value();
    EXPECT_NE(context.find(R"("graphEntities":[)"), std::string::npos) << context; // by now it may know the document
    EXPECT_NE(context.find(R"(],"tdRrfScores":[{"itemId":"documentchunk:)"), std::string::npos) << context;
    std::string const passage = found.substr(
        found.find("chunkId") + 10, found.find("\"", found.find("chunkId") + 10) - found.find("chunkId") - 10);
    std::string const checked = call("verify_grounded_answer",
        R"({"answerText": "Roses need water every morning.", )"
        R"("retrievedChunkIds": ["missing", ")"
            + passage + "\"]}")
                                    .value();
    EXPECT_NE(checked.find(R"("hasCitation":true)"), std::string::npos) << checked;
    EXPECT_EQ(call("semantic_vector_search", R"({"query": " "})").value(), "[]");
    EXPECT_EQ(call("search_workstream", R"({"query": "?"})").value(), "[]");
    EXPECT_EQ(call("get_document_chunks_v2", R"({"artifactId": "doc_0"})").value(), "[]");
    EXPECT_EQ(call("ingest_document_path", R"({"filePath": "/missing"})").error().message,
        "Could not extract document from path: /missing");
    EXPECT_EQ(call("ingest_document_paths", R"({"filePaths": [")" + path + R"(", "/missing"]})").value(),
        R"(["Could not extract document from path: /missing"])");
    daemon->active_vault().key->lock();
    EXPECT_EQ(call("ingest_document_path", R"({"filePath": ")" + path + "\"}").error().message, "Vault is locked");
    EXPECT_EQ(events.kept.size(), 2u);
}

TEST(DocumentCommands, files_of_a_repository_belong_to_its_project_and_go_to_its_owners_vault)
{
    test::TemporaryHome home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    KeptEvents events;
    auto const ingest = [&](std::filesystem::path const& path) -> Result<records::DocumentArtifact> {
        return records::deserialize<records::DocumentArtifact>(TRY(commands::registry().call(
            {*daemon, events}, "ingest_document_path", R"({"filePath": ")" + path.string() + "\"}")));
    };
    test::GitRepository repository(home.path() / "Apollo");
    repository.git("remote add origin https://ada:secret@git.example/acme/apollo.git");
    repository.write("notes/0.txt", "Where to land.");
    repository.write("notes/1.txt", "When to land.");
    std::ofstream(home.path() / "own.txt") << "My own affairs.";

    auto const first = ingest(repository.folder() / "notes/0.txt").value();
    EXPECT_EQ(first.project_name, "Apollo");
    EXPECT_EQ(first.vault_id, "personal");
    EXPECT_EQ(ingest(home.path() / "own.txt")->project_name, std::nullopt);
    auto const project = [](storage::Connection& db) {
        return db.one<std::string>("SELECT root_path || ' ' || git_remote || ' ' || last_branch || "
                                   "(SELECT ' ' || entity_id FROM kg_entities WHERE entity_type = 'Project') FROM "
                                   "projects WHERE name = 'Apollo'");
    };
    EXPECT_EQ(daemon->storage().read(VaultId::personal(), project).value(),
        repository.folder().string() + " https://git.example/acme/apollo.git main proj:apollo");

    // The device joins the organisation that owns the repository, and a folder within one of the user's own.
    ASSERT_TRUE(daemon->storage().write_system([&](storage::Connection& system) {
        return system.run("INSERT INTO org_policy_manifests VALUES ('m', 'acme', 'Acme', '[]', 0, 0, 0, 1, "
                          "'[\"git.example/acme\"]', ?1, 'key', 'signature', 1)",
            "[\"" + (home.path() / "settings/work").string() + "\"]");
    }));
    test::GitRepository settings(home.path() / "settings");
    settings.write("work/plan.txt", "Whom to send.");
    EXPECT_EQ(ingest(settings.folder() / "work/plan.txt")->vault_id, "org:acme");
    EXPECT_EQ(ingest(repository.folder() / "notes/1.txt")->vault_id, "org:acme");
    EXPECT_EQ(ingest(repository.folder() / "notes/0.txt")->vault_id, "org:acme"); // whatever other vaults know
}

TEST(DocumentCommands, tell_what_they_left_out_of_a_folder)
{
    test::TemporaryHome home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    KeptEvents events;
    std::filesystem::path const folder = home.path() / "Papers";
    std::filesystem::create_directories(folder / "Logs" / "2026");
    std::filesystem::create_directories(folder / ".git");
    std::filesystem::create_directories(folder / "closed");
    std::filesystem::create_directory_symlink("closed", folder / "shortcut");
    std::ofstream(folder / "Logs" / "2026" / "voyage.txt") << "We sailed at noon.";
    std::ofstream(folder / "plan.txt") << "Where to sail.";
    std::ofstream(folder / "long.txt") << std::string(60'000'000, 'x');
    std::vector<std::string> expected {"/Logs: folders of this name hold what programs keep for themselves",
        "/long.txt: only its first 4 MB are stored", "/shortcut: a link to another folder"};
    if (::geteuid() != 0) { // who may read everything
        std::filesystem::permissions(folder / "closed", std::filesystem::perms::none);
        expected.insert(expected.begin() + 1, "/closed: Permission denied");
    }
    auto told = records::deserialize<std::vector<std::string>>(
        commands::registry()
            .call({*daemon, events}, "ingest_document_paths", R"({"filePaths": [")" + folder.string() + "\"]}")
            .value())
                    .value();
    std::ranges::sort(told);
    for (std::string& line : told)
        line.erase(0, folder.string().size());
    EXPECT_EQ(told, expected);
    std::filesystem::permissions(folder / "closed", std::filesystem::perms::owner_all);
}

TEST(DocumentCommands, a_file_that_needs_more_memory_than_there_is_stops_no_others)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "It takes more memory for itself.";
#endif
    test::TemporaryHome home;
    std::ofstream(home.path() / "long.txt") << test::repeated("A sentence of a very long book. ", 1'500'000);
    std::ofstream(home.path() / "short.txt") << "A sentence.";
    std::string const printed = test::output_of(
        fmt::format("cd '{}'; export MALLOC_ARENA_MAX=1; ulimit -v 350000; timeout 100 {}/remember long.txt short.txt",
            home.path().string(), VEMBRA_BIN_DIR));
    EXPECT_NE(printed.find("1 files ("), std::string::npos) << printed;
    EXPECT_NE(printed.find("long.txt: Failed to read file "), std::string::npos) << printed;
}

TEST(DocumentCommands, know_a_document_by_its_name)
{
    test::TemporaryHome home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    KeptEvents events;
    std::filesystem::create_directory(home.path() / "Documents");
    std::ofstream(home.path() / "Documents" / "sailing plan.txt") << "Where to sail.";
    auto const stored =
        commands::registry().call({*daemon, events}, "ingest_document_path", R"({"filePath": "sailing plan.txt"})");
    EXPECT_TRUE(stored) << stored.error().message;
}

// The first needs so long for what it has read that the other one has stored the newer text by then.
TEST(DocumentCommands, of_two_programs_the_one_that_read_the_newer_text_counts)
{
    test::TemporaryHome home;
    std::string const file = home.path() / "log.txt";
    auto const save = [&](std::string_view text) { std::ofstream(file) << text; };
    auto const ask = [](test::ServerProcess& program, std::string_view command, std::string_view arguments) {
        program.send(fmt::format(R"({{"cmd": "{}", "args": {}}})", command, arguments));
    };
    auto const answer = [](test::ServerProcess& program) {
        std::string line = program.line().value_or(R"({"error":"it has ended"})");
        while (line.starts_with(R"({"event")"))
            line = program.line().value_or("");
        return line;
    };
    std::string const that_file = fmt::format(R"({{"filePath": "{}"}})", file);
    save("The first round.");
    test::ServerProcess one(VEMBRA_BIN_DIR "/vembra-call", {home.path() / "data" / "vembra.db"});
    ask(one, "ingest_document_path", that_file);
    answer(one);
    test::ServerProcess other(VEMBRA_BIN_DIR "/vembra-call", {home.path() / "data" / "vembra.db"});
    ask(other, "ingest_document_path", that_file);
    answer(other);
    for (int round = 0; round < 20; ++round) {
        save(test::repeated(fmt::format("Round {} goes on.\n", round), 10'000));
        ask(one, "ingest_document_path", that_file);
        std::this_thread::sleep_for(std::chrono::milliseconds(2 + 2 * (round % 10)));
        save(fmt::format("Round {} is over.", round));
        ask(other, "ingest_document_path", that_file);
        answer(one);
        answer(other);
        ask(one, "search_document_passages", R"({"query": "over"})");
        EXPECT_NE(answer(one).find(fmt::format("Round {} is", round)), std::string::npos);
    }
}
