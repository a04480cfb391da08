#include "daemon/knowledge/document_overviews.h"
#include "llm/settings.h"
#include "storage/activity/sessions.h"
#include "support/command_test.h"
#include "support/http_server.h"

#include <fstream>
#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::commands;
using testing::HasSubstr;
using Json = nlohmann::json;

using KnowledgeCommandsTest = test::CommandTest;

TEST_F(KnowledgeCommandsTest, a_decision_stands_at_its_project_until_it_is_deleted)
{
    Json const decision = call("record_decision",
        {{"projectName", "Lamp"}, {"title", "Keep the brass"},
            {"content", "It dims well. lamp --password=hunter2secret"}, {"tags", {"metal"}}});
    EXPECT_EQ(decision["category"], "decision");
    EXPECT_THAT(std::string(decision["content"]), testing::Not(HasSubstr("hunter2secret")));

    Json const around = call("query_knowledge_graph", {{"seedEntity", "lamp"}, {"hops", 0}});
    EXPECT_EQ(around["entities"].size(), 2u);
    EXPECT_EQ(around["relations"].size(), 2u);
    EXPECT_EQ(around["hopCount"], 1);
    EXPECT_THAT(around.dump(), testing::Not(HasSubstr("hunter2secret")));
    EXPECT_EQ(call("query_knowledge_graph", {{"seedEntity", "nobody"}})["entities"], Json::array());

    EXPECT_EQ(call("delete_decision", {{"id", decision["id"]}}), Json());
    EXPECT_EQ(call("list_decisions", Json::object()), Json::array());
    EXPECT_EQ(call("query_knowledge_graph", {{"seedEntity", "lamp"}})["relations"], Json::array());
}

TEST_F(KnowledgeCommandsTest, a_project_is_described_from_the_work_in_it)
{
    std::filesystem::path const folder = home.path() / "lamp";
    std::filesystem::create_directories(folder / "src");
    std::ofstream(folder / "Cargo.toml") << "[dependencies]\nserde = \"1\"\n";
    std::ofstream(folder / "src/dimmer.rs") << "pub fn dim() {}\n";
    std::ofstream(folder / "README.md")
        << "# Lamp\n\n```\nmake a lamp that nobody has seen before, with all parts\n```\n\n"
           "Lamp dims the light of the old\nlighthouse. It runs by itself.\n";
    ASSERT_TRUE(storage::save_activity_session(daemon->storage(),
        {.id = "s",
            .vault_id = "personal",
            .app_name = "code",
            .window_title = "dimmer.rs - lamp - Visual Studio Code",
            .project_name = "Lamp",
            .workspace_path = folder,
            .start_time = 1000,
            .end_time = 3'601'000,
            .duration_seconds = 3600}));
    call("record_decision",
        {{"projectName", "lamp"}, {"title", "Order the glass"}, {"content", ""}, {"category", "task"}});

    Json const described = call("analyze_workspace_intelligence", {{"projectName", " Lamp "}});
    EXPECT_EQ(described["domain"], "Software Engineering");
    EXPECT_EQ(described["primaryObjective"], "Lamp dims the light of the old lighthouse");
    EXPECT_EQ(described["techStackAndTools"], Json({"Rust", "code"}));
    EXPECT_THAT(std::string(described["executiveSummary"]), HasSubstr("1.0 hours of logged focus across 1 workspace"));
    EXPECT_EQ(described["componentsOrArtifacts"], Json({"dimmer.rs"}));
    EXPECT_EQ(described["nextStepsAndTodos"], Json({"Order the glass"}));

    EXPECT_EQ(call("get_project_intelligence", {{"projectName", "Lamp"}})["domain"], "Software Engineering");
    EXPECT_EQ(call("get_tracked_projects", Json::object())[0]["totalDurationSeconds"], 3600);
    EXPECT_THAT(call("query_knowledge_graph", {{"seedEntity", "Lamp"}}).dump(),
        testing::AllOf(HasSubstr("serde"), HasSubstr("\"dim\"")));
    EXPECT_EQ(call("analyze_workspace_intelligence", {{"projectName", "setup.exe"}}),
        "'setup.exe' is not a valid project name");
    EXPECT_EQ(call("get_project_intelligence", {{"projectName", "other"}}), Json());
}

TEST_F(KnowledgeCommandsTest, a_model_describes_a_document_and_what_it_leaves_out_is_filled_in)
{
    std::string const text = "# The lamp of Skerry Point\n\nAuthors: Ada Lovelace\n\nThe lamp was lit in 1871 and went "
                             "dark in 1987. Its lens weighs two tons and is cleaned each spring by three people.\n";
    std::ofstream(home.path() / "lamp.md") << text;
    auto const stored = daemon->ingestor().ingest_document({.path = home.path() / "lamp.md", .now_ms = 1});
    ASSERT_TRUE(stored && *stored);
    std::string const id = (*stored)->artifact_id;
    daemon->overviews().wait();
    Json const quick = call("get_document_intelligence", {{"artifactId", id}});
    EXPECT_EQ(quick["isExtractiveFallback"], true);

    test::HttpServer model;
    Json const record = {{"document_title", ""}, {"document_type", "article"}, {"key_topics", {"lighthouses"}},
        {"executive_summary", "The lamp of Skerry Point was lit for more than a century before it went dark in 1987."}};
    model.set("/api/tags", {.body = R"({"models":[{"name":"tiny","size":1}]})"});
    model.set("/api/chat",
        {.body = Json({{"message", {{"content", "```json\n" + record.dump() + "\n```"}}}, {"done", true}}).dump()
                + "\n"});
    call("save_llm_settings", {{"activeProvider", "ollama"}, {"activeModel", "tiny"}, {"localEndpoint", model.url()}});
    Json const better = call("reanalyze_document_intelligence", {{"artifactId", id}});
    EXPECT_EQ(better["isExtractiveFallback"], false);
    EXPECT_EQ(better["documentTitle"], "The lamp of Skerry Point");
    EXPECT_EQ(better["keyTopics"], Json({"lighthouses"}));
    EXPECT_EQ(better["authorsOrCreators"], Json({"Ada Lovelace"}));
    EXPECT_EQ(call("get_document_intelligence", {{"artifactId", id}}), better);
}
