#include "enterprise/spaces/team_spaces.h"

#include "base/base64.h"
#include "enterprise/spaces/mesh_store.h"
#include "protocol/vbz.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/knowledge/decisions.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/settings.h"
#include "storage/vaults/archive_keys.h"
#include "storage/vaults/organisation_leases.h"
#include "storage/vaults/protected_settings.h"
#include "storage/vaults/vault_profiles.h"
#include "support/control_plane_server.h"
#include "support/documents.h"
#include "support/stopped_clock.h"
#include "support/temporary_storage.h"
#include "sync/engine.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise;
using namespace vembra::storage;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// What an organisation has lent a device for its team spaces.
struct SpaceKeys : OrganisationLeases {
    Result<void> resolve_org_db_key(Storage&, std::string_view, int64_t, uint64_t) override { return {}; }
    std::optional<SecretBytes> held_organisation_key(std::string_view) override { return std::nullopt; }
    std::optional<SpaceKey> held_space_key(std::string_view space) override
    {
        auto const found = keys.find(std::string(space));
        return found == keys.end() ? std::nullopt : std::optional(SpaceKey {found->second.copy(), INT64_MAX});
    }
    void forget_space_key(std::string_view space) override { keys.erase(std::string(space)); }
    std::optional<SecretBytes> stored_organisation_key(Storage&, std::string_view) override { return std::nullopt; }

    std::map<std::string, SecretBytes> keys;
};

void enrol(Storage& storage)
{
    ASSERT_TRUE(storage.write_system([&](Connection& system) -> Result<void> {
        TRY(ensure_local_enterprise_state_table(system));
        return system.execute("INSERT INTO local_enterprise_state (tenant_id, policy_epoch) VALUES ('acme', 1)");
    }));
}

struct Device {
    explicit Device(test::ControlPlaneServer const& server, Clock const& clock)
        : storage(StorageOptions {.leases = leases, .clock = &clock})
        , engine(
              *storage, {.build_provider = [this](VaultId const& vault) -> Result<std::shared_ptr<sync::SyncProvider>> {
                  return std::make_shared<EnterpriseMeshSyncProvider>(*storage, std::string(vault.body()),
                      [this] { return ControlPlane::from_settings(*storage, nullptr); });
              }})
    {
        enrol(*storage);
        EXPECT_TRUE(set_setting(*storage, CONTROL_PLANE_URL_SETTING, server.url()));
        EXPECT_TRUE(set_protected_setting(*storage, CONTROL_PLANE_TOKEN_SETTING, bytes_of(server.token())));
    }

    void note(VaultId const& vault, std::string const& id, std::string const& text)
    {
        EXPECT_TRUE(save_decision_or_note(
            *storage, {.id = id, .vault_id = vault.text(), .title = text, .content = text, .created_at = 1}));
    }
    std::vector<std::string> notes(VaultId const& vault)
    {
        std::vector<std::string> found;
        EXPECT_TRUE(storage->read(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
            for (auto const& note : TRY(storage::load<records::DecisionOrNote>(db, &cipher, "ORDER BY id")))
                found.push_back(note.title);
            return {};
        }));
        return found;
    }
    void erase(VaultId const& vault, std::string const& id)
    {
        EXPECT_TRUE(storage->write(vault, [&](Connection& db) {
            return erase_record(db, vault, RecordKind::Decision, id, deletion_now(*storage, db, "test").value());
        }));
    }
    std::string sync(VaultId const& vault)
    {
        auto const report = engine.sync_now(vault);
        return report ? fmt::format("{} sent, {} taken over", report->pushed_segments, report->pulled_segments)
                      : report.error().message;
    }

    std::shared_ptr<SpaceKeys> leases = std::make_shared<SpaceKeys>();
    test::TemporaryStorage storage;
    sync::SyncEngine engine;
};

struct TeamSpaces : testing::Test {
    TeamSpaces()
    {
        for (Device* const device : {&anns, &bens}) {
            device->leases->keys.emplace("mast", key.copy());
            EXPECT_TRUE(upsert_team_space(*device->storage, team()));
        }
    }
    TeamSpace team() const
    {
        return {.tenant_id = "acme",
            .space_id = "mast",
            .slug = "mast",
            .display_name = "Mast",
            .control_plane_url = server.url()};
    }

    SecretBytes const key = SecretBytes::random(32);
    test::StoppedClock clock {now_ms()};
    test::ControlPlaneServer server;
    Device anns {server, clock};
    Device bens {server, clock};
    VaultId const mast {"space:mast"};
};

} // namespace

TEST_F(TeamSpaces, two_devices_share_a_note_and_nothing_of_their_own)
{
    anns.note({}, "secret", "The ring is for Ben");
    anns.note(mast, "plan", "Paint the mast in May");
    EXPECT_EQ(anns.sync(mast), "1 sent, 0 taken over");
    EXPECT_EQ(bens.sync(mast), "0 sent, 1 taken over");
    EXPECT_THAT(bens.notes(mast), ElementsAre("Paint the mast in May"));
    EXPECT_THAT(bens.notes({}), IsEmpty());

    for (auto const& segment : server.segments("mast")) {
        auto const file = base64_decode(segment.vbz_base64).value();
        EXPECT_TRUE(protocol::vbz::decode_bundle(file, key));
        EXPECT_EQ(text_of(file).find("mast in May"), std::string_view::npos);
        EXPECT_THAT(segment.index_entries, IsEmpty());
    }
}

TEST_F(TeamSpaces, get_what_is_kept_there_on_purpose_and_nothing_else)
{
    auto const add = [&](std::string const& id, std::optional<std::string> const& program) {
        records::DocumentArtifact document = test::artifact(id, "Title of " + id);
        document.vault_id = mast.text();
        document.app_name = program;
        if (id == "written")
            document.file_path_or_url = "vembra://project/mast";
        document.source_path = document.file_path_or_url;
        document.hlc_timestamp.clear();
        records::DocumentChunkV2 passage = test::chunk(id, 0, "Source: /home/ann/notes.txt");
        passage.vault_id = mast.text();
        passage.hlc_timestamp.clear();
        EXPECT_TRUE(save_document(*anns.storage, document, {passage}));
    };
    add("given", std::nullopt);
    add("fetched", "connector:slack");
    add("written", std::nullopt);
    anns.note(mast, "dec_meeting1_0", "Said in a meeting");
    ASSERT_TRUE(save_decision_or_note(*anns.storage,
        {.id = "copied", .vault_id = mast.text(), .title = "Clipboard: My bank", .category = "smart_clipboard"}));
    ASSERT_TRUE(anns.storage->write(mast, [](Connection& db) -> Result<void> {
        TRY(db.run("INSERT INTO chat_threads (id, vault_id, title, created_at_ms, updated_at_ms, hlc_timestamp) "
                   "VALUES ('t', 'space:mast', 'Asked', 1, 1, ?1)",
            TRY(db.stamp())));
        return {};
    }));
    EXPECT_EQ(anns.sync(mast), "1 sent, 0 taken over");
    ASSERT_TRUE(anns.storage->write(mast, [&](Connection& db) {
        return write_tombstone(
            db, mast, "kgRelation", "rel:likes:ann:ben", deletion_now(*anns.storage, db, "test").value());
    }));
    EXPECT_EQ(anns.sync(mast), "0 sent, 0 taken over");
    bens.sync(mast);
    std::string taken;
    ASSERT_TRUE(bens.storage->read(mast, [&](Connection& db) {
        return db.each("SELECT title || ' ' || file_path_or_url FROM document_artifacts UNION ALL "
                       "SELECT contextual_text FROM document_chunks_v2 UNION ALL SELECT title FROM chat_threads",
            [&](Row const& row) { taken += std::string(row.text(0)) + "\n"; });
    }));
    EXPECT_EQ(taken, "Title of given notes.txt\nSource: notes.txt\n");
    EXPECT_THAT(bens.notes(mast), IsEmpty());
}

TEST_F(TeamSpaces, a_control_plane_that_lies_changes_no_memory)
{
    anns.note(mast, "plan", "Paint the mast in May");
    anns.note(mast, "price", "It costs 300");
    anns.sync(mast);
    bens.sync(mast);
    auto const before = server.segments("mast");
    anns.erase(mast, "price");
    anns.sync(mast);
    bens.sync(mast);
    ASSERT_THAT(bens.notes(mast), ElementsAre("Paint the mast in May"));

    struct {
        char const* lie;
        std::function<void(protocol::MeshSyncPushRequest&)> tell;
    } const cases[] = {
        {"old files are new", [](auto& segment) { segment.file_name.replace(4, 3, "0ff"); }},
        {"they come from another device", [](auto& segment) { segment.origin_device_id = "dev_0badc0de"; }},
        {"from this one", [&](auto& segment) { segment.origin_device_id = bens.storage->hlc().device_id(); }},
        {"and hold something else", [](auto& segment) { segment.vbz_base64[200] ^= 1; }},
        {"or nothing that could be read", [](auto& segment) { segment.vbz_base64 = "%"; }},
        {"or lie elsewhere", [](auto& segment) { segment.file_name = "../../vembra_workstream.db"; }},
    };
    for (auto const& [lie, tell] : cases) {
        auto told = before;
        std::ranges::for_each(told, tell);
        server.change_segments("mast", told);
        clock.ms += 2 * DAY_MS; // what was sent is looked for again
        for (Device* const device : {&anns, &bens}) {
            device->sync(mast);
            EXPECT_THAT(device->notes(mast), ElementsAre("Paint the mast in May")) << lie;
            EXPECT_THAT(device->notes({}), IsEmpty()) << lie;
        }
    }
}

// Somebody who has the key may say of his records what he likes.
TEST_F(TeamSpaces, what_comes_through_a_space_stays_in_it)
{
    std::string const stamp = anns.storage->hlc().now();
    records::VbzPayload payload {
        .vault_id = mast.text(), .origin_device_id = "dev_0badc0de", .start_hlc = stamp, .end_hlc = stamp};
    payload.decisions_and_notes = {
        {.id = "d", .vault_id = "personal", .title = "Read me", .created_at = 1, .updated_at_hlc = stamp}};
    payload.document_artifacts = {{.artifact_id = "doc", .vault_id = "personal", .title = "Read me"}};
    payload.chat_threads = {{.id = "t", .title = "What Ben asked", .hlc_timestamp = stamp}};
    payload.work_actions = {{.action_id = "a", .summary = "What Ben did", .hlc_timestamp = stamp}};
    payload.tombstones = {
        {.tombstone_id = "own:chatThread", .hlc_timestamp = stamp, .entity_type = "chatThread", .entity_id = "own"}};
    for (auto& playbook :
        records::pack_memory_carriers({}, {}, {{.proc_id = "p", .playbook_title = "Do", .hlc_timestamp = stamp}}))
        payload.decisions_and_notes.push_back(std::move(playbook));
    ASSERT_TRUE(bens.storage->write(mast, [](Connection& db) {
        return db.execute("INSERT INTO chat_threads (id, vault_id, title, created_at_ms, updated_at_ms, hlc_timestamp) "
                          "VALUES ('own', 'space:mast', 'Asked', 1, 1, '')");
    }));
    protocol::MeshSyncPushRequest segment {
        .space_id = "mast", .origin_device_id = payload.origin_device_id, .end_hlc = stamp};
    auto const leave = [&](std::string const& name) {
        auto const file = protocol::vbz::encode_bundle(payload, key, 3).value().archive;
        segment.file_name = name;
        segment.vbz_base64 = base64_encode(file);
        auto all = server.segments("mast");
        all.push_back(segment);
        server.change_segments("mast", all);
    };
    leave("seg_018bcfe56800_0002_a1b2c3d4.vbz");
    payload.vault_id = "personal";
    leave("seg_018bcfe56801_0002_a1b2c3d4.vbz");
    EXPECT_THAT(bens.sync(mast), HasSubstr("1 taken over"));
    EXPECT_THAT(bens.notes(mast), ElementsAre("Read me"));
    EXPECT_EQ(bens.storage->read(mast,
                  [](Connection& db) {
                      return db.one<std::string>(
                          "SELECT group_concat(id) FROM (SELECT id FROM chat_threads UNION ALL "
                          "SELECT action_id FROM work_actions UNION ALL SELECT proc_id FROM procedural_memories)");
                  }),
        "own")
        << "nobody says what somebody else has done or asked";
    for (VaultId const& vault : {VaultId(), mast}) {
        EXPECT_EQ(bens.storage->read(vault,
                      [](Connection& db) {
                          return db.one<int>(
                              "SELECT (SELECT COUNT(*) FROM decisions_and_notes WHERE vault_id = 'personal')"
                              " + (SELECT COUNT(*) FROM document_artifacts WHERE vault_id = 'personal')");
                      }),
            0)
            << vault.text();
    }
}

TEST_F(TeamSpaces, belong_to_the_organisation_that_made_them)
{
    anns.note(mast, "plan", "Paint the mast in May");
    TeamSpace other = team();
    other.tenant_id = "evil";
    other.control_plane_url = "https://evil.example";
    EXPECT_THAT(upsert_team_space(*anns.storage, other).error().message, HasSubstr("another organisation"));
    EXPECT_EQ(get_team_space(*anns.storage, "mast").value()->control_plane_url, server.url());

    // Nor does this device tell its next organisation what it shared with the former one.
    test::ControlPlaneServer next;
    ASSERT_TRUE(set_setting(*anns.storage, CONTROL_PLANE_URL_SETTING, next.url()));
    anns.sync(mast);
    EXPECT_THAT(next.segments("mast"), IsEmpty());
    EXPECT_EQ(next.server().requests(), 0);
}

TEST_F(TeamSpaces, go_along_when_their_organisations_control_plane_moves)
{
    test::ControlPlaneServer next;
    for (test::ControlPlaneServer* const plane : {&server, &next}) {
        plane->lend({.id = "mast"});
        auto const asked = ControlPlane::at(plane->url(), plane->token(), nullptr).value();
        ASSERT_TRUE(add_leased_team_space(*anns.storage, asked, "acme", "mast"));
        EXPECT_EQ(get_team_space(*anns.storage, "mast").value()->control_plane_url, plane->url());
    }
}

TEST_F(TeamSpaces, viewers_take_over_and_send_nothing)
{
    TeamSpace viewed = team();
    viewed.role = SpaceRole::Viewer;
    ASSERT_TRUE(bens.storage->write_system([](Connection& system) {
        return system.execute("UPDATE local_team_spaces SET space_role = 'viewer'");
    })) << "since the beginning";
    bens.note(mast, "own", "Seen by nobody");
    anns.note(mast, "plan", "Paint the mast in May");
    anns.sync(mast);
    EXPECT_EQ(bens.sync(mast), "0 sent, 1 taken over");
    EXPECT_EQ(server.segments("mast").size(), 1u);

    // Nor later, when they may write: what they forgot was to go from their computer only.
    bens.erase(mast, "plan");
    ASSERT_TRUE(upsert_team_space(*bens.storage, team()));
    EXPECT_EQ(bens.sync(mast), "0 sent, 0 taken over");
    bens.note(mast, "new", "Seen by all");
    EXPECT_EQ(bens.sync(mast), "1 sent, 0 taken over");
    anns.sync(mast);
    EXPECT_THAT(anns.notes(mast), ElementsAre("Seen by all", "Paint the mast in May"));
    ASSERT_TRUE(upsert_team_space(*bens.storage, viewed));
    bens.note(mast, "second", "Seen by nobody");
    ASSERT_TRUE(upsert_team_space(*bens.storage, team()));
    EXPECT_EQ(bens.sync(mast), "0 sent, 0 taken over");
}

TEST(TeamSpace, is_remembered_as_it_was_told)
{
    test::StoppedClock clock;
    test::TemporaryStorage storage {StorageOptions {.clock = &clock}};
    EXPECT_THAT(*list_team_spaces(*storage), IsEmpty());
    EXPECT_FALSE(storage->read_system([](Connection& db) { return has_team_spaces(db); }).value()) << "by looking";

    for (char const* const id : {" b ", "a"}) {
        ASSERT_TRUE(upsert_team_space(*storage,
            {.tenant_id = "acme",
                .space_id = id,
                .slug = "s",
                .display_name = " S ",
                .role = SpaceRole::Admin,
                .control_plane_url = " https://plane.example// "}));
        clock.ms += 1;
    }
    ASSERT_TRUE(set_space_last_synced_hlc(*storage, " b", "stamp", 7));
    ASSERT_TRUE(upsert_team_space(*storage,
        {.tenant_id = "acme",
            .space_id = "b",
            .slug = "t",
            .display_name = "T",
            .compliance_mode = ComplianceMode::GdprStrict}));
    auto const spaces = list_team_spaces(*storage).value();
    ASSERT_EQ(spaces.size(), 2u);
    EXPECT_EQ(records::serialize(spaces[0]),
        R"({"spaceId":"b","tenantId":"acme","slug":"t","displayName":"T","role":"member",)"
        R"("complianceMode":"gdprStrict","keyEpoch":1,"controlPlaneUrl":"https://plane.example",)"
        R"("lastSyncedHlc":"stamp","lastSyncedAtMs":7,"createdAtMs":1000000})");
    records::VaultProfile const profile = get_vault_profile(*storage, spaces[0].vault()).value();
    EXPECT_EQ(profile.compliance_mode, ComplianceMode::GdprStrict);
    EXPECT_FALSE(profile.allow_cloud_llm);

    ASSERT_TRUE(storage->write_system([](Connection& db) {
        return db.execute(
            "UPDATE local_team_spaces SET space_role = 'Owner', compliance_mode = 'Standard', key_epoch = 0");
    }));
    auto const changed = get_team_space(*storage, " b ").value().value();
    EXPECT_EQ(changed.role, SpaceRole::Member);
    EXPECT_EQ(changed.compliance_mode, ComplianceMode::Standard);
    EXPECT_EQ(changed.key_epoch, 1u);
}

// Nothing else would open what its vault holds.
TEST(TeamSpace, keeps_its_key)
{
    auto const leases = std::make_shared<SpaceKeys>();
    test::TemporaryStorage storage {StorageOptions {.leases = leases}};
    TeamSpace const team {.tenant_id = "acme", .space_id = "mast", .slug = "mast", .display_name = "Mast"};
    VaultId const mast("space:mast");
    ASSERT_TRUE(upsert_team_space(*storage, team));
    auto const seal = [](Connection&, ColumnCipher const& cipher) { return cipher.seal("row", "plan"); };
    std::string const sealed = storage->write(mast, seal).value();
    auto const opened = [&] { return storage->cipher(mast).value().open("row", sealed).value_or("lost"); };
    storage.reopen();
    EXPECT_EQ(opened(), "plan");
    ASSERT_TRUE(upsert_team_space(*storage, team));
    EXPECT_EQ(opened(), "plan");
    // The organisation lends a key afterwards: the members' files are sealed with it from then on, and no others.
    enrol(*storage);
    leases->keys.emplace("mast", SecretBytes::random(32));
    storage.reopen();
    ASSERT_TRUE(upsert_team_space(*storage, team));
    EXPECT_EQ(opened(), "plan");
    EXPECT_TRUE(archive_keys(*storage, mast).value().front() == leases->keys.at("mast"));
}

TEST(TeamSpace, leaves_nothing_on_a_disk_where_its_organisation_forbids_it)
{
    test::TemporaryStorage storage;
    enrol(*storage);
    ASSERT_TRUE(storage->write_system([](Connection& system) -> Result<void> {
        return system.execute("UPDATE local_enterprise_state SET byod_policy_mode = 'zero_disk_byod'");
    }));
    ASSERT_TRUE(
        upsert_team_space(*storage, {.tenant_id = "acme", .space_id = "mast", .slug = "m", .display_name = "M"}));
    EXPECT_EQ(get_vault_profile(*storage, VaultId("space:mast")).error().code, ErrorCode::NoRow);
    EXPECT_FALSE(std::filesystem::exists(storage.database_path().parent_path() / "vaults" / "spaces"));
}
