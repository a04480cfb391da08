#include "commands/registry.h"
#include "daemon/capture/web_clips.h"
#include "daemon/care/sync_rounds.h"
#include "daemon/runtime/runtime_state.h"
#include "enterprise/device/device.h"
#include "storage/databases/connection.h"
#include "storage/storage.h"
#include "support/control_plane_server.h"
#include "support/kept_events.h"
#include "support/temporary_home.h"

#include <fstream>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

using namespace vembra;
using Json = nlohmann::json;
using testing::HasSubstr;
using testing::Not;

namespace {

struct Computer {
    explicit Computer(test::ControlPlaneServer const& organisation)
        : server(organisation)
    {
        start();
    }
    void start()
    {
        daemon.reset();
        daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, system_clock(), {},
            {.anchors = {{server.authority_key_hex(), server.authority_key_hex()}}, .tpm = nullptr})
                     .value();
    }
    Json call(std::string_view command, Json const& arguments = Json::object())
    {
        auto const answered = commands::registry().call({*daemon, events}, command, arguments.dump());
        return answered ? Json::parse(*answered) : Json(answered.error().message);
    }
    Json turn_to(std::string const& vault) { return call("switch_active_vault", {{"vaultId", vault}}); }
    std::string keep(std::string const& name, std::string const& text)
    {
        std::ofstream(home.path() / name) << text;
        call("ingest_document_path", {{"filePath", home.path() / name}});
        for (Json const& document : call("get_recent_document_artifacts", {{"limit", 10}})) {
            if (document["filePathOrUrl"] == (home.path() / name).string())
                return document["artifactId"];
        }
        return "";
    }
    std::string search(std::string const& query) { return call("hybrid_rag_search", {{"query", query}}).dump(); }

    test::ControlPlaneServer const& server;
    test::TemporaryHome home;
    std::shared_ptr<daemon::DaemonRuntimeState> daemon;
    test::KeptEvents events;
};

// Ann and Ben belong to an organisation that has made them members of one space.
struct TeamOfTwo : testing::Test {
    TeamOfTwo()
    {
        server.lent.spaces.push_back({.id = "mast"});
        for (Computer* const computer : {&ann, &ben})
            enrol(*computer);
    }
    void enrol(Computer& computer) const
    {
        setenv("VEMBRA_MDM_CONTROL_PLANE_URL", server.url().c_str(), true);
        setenv("VEMBRA_MDM_ORG_ENROLL_TOKEN", server.token().c_str(), true);
        EXPECT_TRUE(computer.daemon->device().load_mdm_enrollment().value());
        unsetenv("VEMBRA_MDM_CONTROL_PLANE_URL");
        unsetenv("VEMBRA_MDM_ORG_ENROLL_TOKEN");
    }
    static Json item(char const* kind, std::string const& id)
    {
        return {{"spaceId", "mast"}, {"itemKind", kind}, {"itemId", id}};
    }

    test::ControlPlaneServer server;
    Computer ann {server};
    Computer ben {server};
};

} // namespace

TEST_F(TeamOfTwo, share_a_document_that_one_of_them_published)
{
    std::string const plan = ann.keep("plan.txt", "The mast is painted in May. Ask Carla about the varnish.");
    ann.keep("secret.txt", "The ring for Ben is in the drawer.");
    ASSERT_EQ(ann.call("list_team_spaces").size(), 1u);

    // What is shown before is what others read, and no more.
    Json publish = item("document", plan);
    Json const preview = ann.call("preview_publishing", publish);
    ASSERT_TRUE(preview.is_object()) << preview;
    EXPECT_EQ(preview["organisation"], "acme");
    EXPECT_EQ(preview["controlPlaneUrl"], server.url());
    EXPECT_THAT(preview["passages"][0]["text"], HasSubstr("Carla about the varnish"));
    EXPECT_TRUE(server.segments("mast").empty());
    publish["shownDigest"] = "something else";
    EXPECT_THAT(ann.call("publish_item_to_team_space", publish), HasSubstr("changed since it was shown"));
    publish["shownDigest"] = preview["digest"];
    Json const receipt = ann.call("publish_item_to_team_space", publish);
    ASSERT_TRUE(receipt.is_object()) << receipt;
    EXPECT_EQ(receipt["vaultId"], "space:mast");
    EXPECT_TRUE(receipt["syncedToControlPlane"]);

    auto const segments = server.segments("mast");
    ASSERT_EQ(segments.size(), 1u);
    std::string const told = records::serialize(segments[0]);
    EXPECT_THAT(told, Not(HasSubstr(ann.home.path().string()))) << "nobody learns where it lies";
    ASSERT_EQ(segments[0].index_entries.size(), preview["passages"].size());
    EXPECT_EQ(segments[0].index_entries[0].snippet, preview["passages"][0]["text"]);

    EXPECT_THAT(ben.search("varnish"), Not(HasSubstr("Carla")));
    ben.turn_to("space:mast");
    Json const round = ben.call("trigger_sync_now");
    ASSERT_TRUE(round.is_object()) << round;
    EXPECT_THAT(ben.search("who knows about the varnish?"), HasSubstr("Carla"));
    EXPECT_THAT(ben.search("Where is the ring?"), Not(HasSubstr("drawer")));
    ben.start();
    ben.turn_to("space:mast");
    EXPECT_THAT(ben.search("varnish"), HasSubstr("Carla")) << "the key that was lent outlasts the program";
    ben.turn_to("personal");
    EXPECT_THAT(ben.search("varnish"), Not(HasSubstr("Carla"))) << "a space stays apart";

    // Whoever deletes it there takes it from everybody, and from the organisation's search.
    ben.turn_to("space:mast");
    Json const copy = ben.call("get_recent_document_artifacts", {{"limit", 10}})[0];
    EXPECT_EQ(ben.call("delete_document", {{"artifactId", copy["artifactId"]}}), Json());
    ASSERT_TRUE(ben.call("trigger_sync_now").is_object());
    ann.turn_to("space:mast");
    ASSERT_TRUE(ann.call("trigger_sync_now").is_object());
    EXPECT_THAT(ann.search("varnish"), Not(HasSubstr("Carla")));
    for (auto const& segment : server.segments("mast"))
        EXPECT_TRUE(segment.index_entries.empty());
    ann.turn_to("personal");
    EXPECT_THAT(ann.search("varnish"), HasSubstr("Carla")) << "her own stays";
}

TEST_F(TeamOfTwo, publish_a_decision_once_however_often_it_is_told)
{
    ann.call("record_decision", {{"title", "Paint"}, {"content", "The mast becomes green."}});
    std::string const id = ann.call("list_decisions", {{"limit", 1}})[0]["id"];
    Json const refusals[][2] = {
        {item("decision", "nowhere"), "Decision 'nowhere' not found in personal vault"},
        {item("meeting", "nowhere"), "Meeting 'nowhere' not found"},
        {item("document", "nowhere"),
            "Document 'nowhere' not found in personal vault and cannot be published from personal vault"},
        {{{"spaceId", "boat"}, {"itemKind", "decision"}, {"itemId", id}},
            "Team Space 'boat' is not provisioned locally"},
    };
    for (auto const& [arguments, message] : refusals)
        EXPECT_EQ(ann.call("publish_item_to_team_space", arguments), message);
    EXPECT_THAT(ann.call("publish_item_to_team_space", item("Decision", id)).dump(), HasSubstr("invalid args"));

    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(ann.call("publish_item_to_team_space", item("decision", id))["syncedToControlPlane"]);
    EXPECT_EQ(server.segments("mast").size(), 1u);
    ann.turn_to("space:mast");
    EXPECT_EQ(ann.call("list_decisions", {{"limit", 10}}).size(), 1u);

    EXPECT_EQ(ben.call("sync_team_space_now", {{"spaceId", "mast"}}), 1);
    EXPECT_EQ(ben.call("sync_team_space_now", {{"spaceId", "mast"}}), 0);
    EXPECT_EQ(ben.call("sync_team_space_now", {{"spaceId", "boat"}}), "Team Space 'boat' not provisioned");
    ben.daemon->sync_rounds().wait();
    ben.turn_to("space:mast");
    EXPECT_EQ(ben.call("list_decisions", {{"limit", 10}})[0]["content"], "The mast becomes green.");
}

// What a team is told can't be taken back from its members' heads, so "it failed" must mean that nobody has got it.
TEST_F(TeamOfTwo, get_nothing_of_what_could_not_be_published)
{
    ann.call("record_decision", {{"title", "Paint"}, {"content", "The mast becomes green."}});
    Json const paint = item("decision", ann.call("list_decisions", {{"limit", 1}})[0]["id"]);
    auto const decisions = [](Computer& computer) {
        computer.turn_to("space:mast");
        Json const round = computer.call("trigger_sync_now");
        EXPECT_TRUE(round.is_object()) << round;
        return computer.call("list_decisions", {{"limit", 10}}).size();
    };
    server.breaks_down = true;
    EXPECT_THAT(ann.call("publish_item_to_team_space", paint), HasSubstr("Enterprise sync push failed (500"));
    server.breaks_down = false;
    EXPECT_EQ(decisions(ben), 1u) << "it had arrived, and he was faster";
    EXPECT_EQ(decisions(ann), 0u);
    EXPECT_EQ(decisions(ben), 0u);
    for (auto const& segment : server.segments("mast"))
        EXPECT_TRUE(segment.index_entries.empty());

    EXPECT_TRUE(ann.call("publish_item_to_team_space", paint)["syncedToControlPlane"]);
    EXPECT_EQ(decisions(ben), 1u);
}

TEST_F(TeamOfTwo, keep_nothing_of_a_document_as_it_was_before_it_was_edited)
{
    std::string plan = "# Paint\n\nThe mast becomes green.\n\n# Price\n\nNobody may know that it costs 300.\n";
    std::string const before = ann.keep("plan.md", plan);
    ASSERT_TRUE(ann.call("publish_item_to_team_space", item("document", before)).is_object());
    ben.turn_to("space:mast");
    ben.call("trigger_sync_now");
    ASSERT_THAT(ben.search("costs"), HasSubstr("300"));

    std::string const after = ann.keep("plan.md", plan.substr(0, plan.find("# Price")));
    ASSERT_NE(after, before);
    ASSERT_TRUE(ann.call("publish_item_to_team_space", item("document", after)).is_object());
    ben.call("trigger_sync_now");
    EXPECT_THAT(ben.search("costs"), Not(HasSubstr("300")));
    EXPECT_EQ(ben.call("get_recent_document_artifacts", {{"limit", 10}}).size(), 1u);
    auto const segments = server.segments("mast");
    ASSERT_EQ(segments.size(), 1u);
    for (auto const& entry : segments[0].index_entries) {
        EXPECT_THAT(entry.snippet, Not(HasSubstr("300")));
        EXPECT_THAT(entry.external_id, Not(HasSubstr(after))) << "who has the same file can't tell that she has it";
    }
}

TEST_F(TeamOfTwo, lose_nothing_by_what_one_of_them_keeps_out)
{
    std::string const plan = ann.keep("plan.txt", "The mast is painted in May.");
    ASSERT_TRUE(ann.call("publish_item_to_team_space", item("document", plan)).is_object());
    ann.turn_to("space:mast");
    ann.keep("search.md", "# Search\n\nWho looks for a boat asks Carla."); // called like a window of the system
    ann.call("trigger_sync_now");
    ben.turn_to("space:mast");
    ben.call("trigger_sync_now");
    ASSERT_EQ(ben.call("get_recent_document_artifacts", {{"limit", 10}}).size(), 2u);

    ben.call("add_privacy_rule", {{"kind", "titleKeyword"}, {"pattern", "plan"}, {"purgeExisting", true}});
    EXPECT_THAT(ben.call("crypto_shred_memory"), HasSubstr("belongs to the whole team"));
    EXPECT_THAT(ben.call("update_compliance_settings",
                    {{"complianceMode", "standard"}, {"retentionDays", 1}, {"allowCloudLlm", true}}),
        HasSubstr("belongs to the whole team"));
    ben.daemon->storage().do_upkeep();
    ben.call("trigger_sync_now");
    ann.call("trigger_sync_now");
    for (Computer* const computer : {&ann, &ben})
        EXPECT_EQ(computer->call("get_recent_document_artifacts", {{"limit", 10}}).size(), 2u);
}

// Each text that reaches the others was shown.
TEST_F(TeamOfTwo, are_told_what_the_preview_shows)
{
    ann.call("record_decision",
        {{"title", "Paint"}, {"content", "The mast becomes green."}, {"projectName", "Boat"}, {"tags", {"ferry"}}});
    std::vector<Json> given = {item("decision", ann.call("list_decisions", {{"limit", 1}})[0]["id"])};
    for (char const* const clip : {"Ask Carla about the varnish.", "The sails are in the boat house."})
        given.push_back(item("document",
            daemon::keep_clip(*ann.daemon,
                {.canonical_url = "https://wiki.example/boats/7?token=1234", .title = "Boats", .extracted_text = clip})
                ->artifact_id));
    std::string shown;
    for (Json const& each : given) {
        shown += ann.call("preview_publishing", each).dump();
        ASSERT_TRUE(ann.call("publish_item_to_team_space", each).is_object());
    }
    for (std::string const text : {"Paint", "Boat", "ferry", "https://wiki.example/boats/7\""})
        EXPECT_THAT(shown, HasSubstr(text));
    ben.turn_to("space:mast");
    ben.call("trigger_sync_now");
    Json const documents = ben.call("get_recent_document_artifacts", {{"limit", 10}});
    ASSERT_EQ(documents.size(), 2u);
    EXPECT_EQ(documents[0]["filePathOrUrl"], "https://wiki.example/boats/7");
}

TEST_F(TeamOfTwo, read_only_where_one_may_not_write)
{
    ann.call("record_decision", {{"title", "Paint"}, {"content", "The mast becomes green."}});
    std::string const id = ann.call("list_decisions", {{"limit", 1}})[0]["id"];
    EXPECT_EQ(ann.call("list_team_spaces")[0]["role"], "member");
    server.lent.spaces[0].role = protocol::SpaceRole::Viewer;
    enrol(ann);
    Json const space = ann.call("list_team_spaces")[0];
    EXPECT_EQ(space["role"], "viewer");
    EXPECT_EQ(space["displayName"], "The mast");
    for (char const* const command : {"preview_publishing", "publish_item_to_team_space"})
        EXPECT_EQ(ann.call(command, item("decision", id)), "Access denied: role 'viewer' in Space 'mast' is read-only");
    EXPECT_TRUE(server.segments("mast").empty());
}

// On a device that may keep nothing of it, the organisation is asked.
TEST_F(TeamOfTwo, search_where_nothing_may_be_kept)
{
    std::string const plan = ann.keep("plan.txt", "Ask Carla about the varnish.");
    ASSERT_TRUE(ann.call("publish_item_to_team_space", item("document", plan)).is_object());
    ASSERT_TRUE(ben.daemon->storage().write_system([](storage::Connection& system) {
        return system.execute("UPDATE local_enterprise_state SET byod_policy_mode = 'zero_disk_byod'");
    }));
    Json const found = ben.call("hybrid_rag_search", {{"query", "varnish"}, {"vaultId", "space:mast"}, {"limit", 50}});
    ASSERT_EQ(found[0].size(), 1u) << found;
    EXPECT_EQ(found[0][0]["snippet"], "Ask Carla about the varnish.");
    EXPECT_THAT(found[0][0]["filePathOrUrl"], testing::StartsWith("enterprise://space/mast/"));
    EXPECT_THAT(server.server().last_request(),
        HasSubstr(R"({"query":"varnish","queryVector":null,"spaceIds":["mast"],)"
                  R"("limit":20,"activeRepoSlug":null,"cloudLlmRequested":false})"));
    // Questions to one's own memory stay here.
    int const asked = server.server().requests();
    ben.search("varnish");
    EXPECT_EQ(server.server().requests(), asked);
    EXPECT_EQ(ben.call("sync_team_space_now", {{"spaceId", "boat"}}), 0);
    EXPECT_EQ(ben.call("publish_item_to_team_space", item("document", "x")),
        "ZeroDiskByod policy active: local corporate SQLite staging is disabled");

    // Nor does the next organisation hear of what belongs to this one.
    test::ControlPlaneServer next(system_clock(), "globex");
    ASSERT_TRUE(ben.call("configure_enterprise_control_plane",
                       {{"tenantId", "globex"}, {"controlPlaneUrl", next.url()}, {"bearerToken", next.token()}})
                    .is_object());
    ben.call("hybrid_rag_search", {{"query", "varnish"}, {"vaultId", "space:mast"}, {"limit", 50}});
    EXPECT_THAT(ben.call("invite_team_space_member",
                    {{"spaceId", "mast"}, {"email", "carla@acme.example"}, {"role", "member"}}),
        HasSubstr("another organisation"));
    EXPECT_EQ(next.server().requests(), 0);
}

TEST_F(TeamOfTwo, make_a_space_and_invite_others)
{
    EXPECT_EQ(ann.call("create_team_space", {{"slug", "  "}, {"displayName", ""}}), "Space slug cannot be empty");
    EXPECT_EQ(
        ann.call("create_team_space", {{"slug", "a"}, {"displayName", " "}}), "Space display name cannot be empty");
    Json const made = ann.call(
        "create_team_space", {{"slug", " My Team "}, {"displayName", " My team "}, {"complianceMode", "HIPAA"}});
    ASSERT_TRUE(made.is_object()) << made;
    EXPECT_EQ(made["spaceId"], "space-my-team");
    EXPECT_EQ(made["displayName"], "My team");
    EXPECT_EQ(made["role"], "admin");
    EXPECT_EQ(made["complianceMode"], "hipaaStrict");
    EXPECT_EQ(made["controlPlaneUrl"], server.url());
    EXPECT_EQ(
        ann.call("invite_team_space_member", {{"spaceId", "a/b"}, {"email", " ben@acme.example "}, {"role", "Owner"}}),
        Json({{"spaceId", "a/b"}, {"memberId", "member-1"}, {"email", "ben@acme.example"}, {"displayName", ""},
            {"role", "member"}}));
    EXPECT_THAT(server.server().last_request(),
        HasSubstr(R"({"memberId":null,"email":"ben@acme.example","displayName":null,"role":"member"})"));
}

TEST(TeamSpaceCommands, need_no_organisation)
{
    test::ControlPlaneServer server; // that nobody tells of this computer
    Computer ann(server);
    EXPECT_EQ(ann.call("list_team_spaces"), Json::array());
    Json const made = ann.call("create_team_space", {{"slug", "us"}, {"displayName", "Us"}});
    EXPECT_EQ(made["tenantId"], "local_team");
    EXPECT_EQ(made["controlPlaneUrl"], nullptr);
    EXPECT_EQ(made["role"], "admin");
    ann.call("record_decision", {{"title", "Paint"}, {"content", "The mast becomes green."}});
    Json const arguments = {{"spaceId", made["spaceId"]}, {"itemKind", "decision"},
        {"itemId", ann.call("list_decisions", {{"limit", 1}})[0]["id"]}};
    EXPECT_EQ(ann.call("preview_publishing", arguments)["controlPlaneUrl"], nullptr);
    Json const receipt = ann.call("publish_item_to_team_space", arguments);
    EXPECT_EQ(receipt["syncedToControlPlane"], false);
    EXPECT_EQ(receipt["segmentId"], nullptr);
    ann.turn_to("space:" + made["spaceId"].get<std::string>());
    EXPECT_TRUE(ann.call("crypto_shred_memory")["cryptoShredded"]);
    EXPECT_EQ(ann.call("list_decisions", {{"limit", 10}}), Json::array());
    EXPECT_TRUE(ann.call("record_decision", {{"title", "Sails"}, {"content", "They stay white."}}).is_object());
    EXPECT_EQ(ann.call("invite_team_space_member", {{"spaceId", "x"}, {"email", "b@c"}, {"role", "member"}}),
        "Enterprise Control Plane URL is not configured");
    EXPECT_EQ(server.server().requests(), 0);
}
