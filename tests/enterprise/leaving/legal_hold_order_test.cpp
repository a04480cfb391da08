#include "enterprise/leaving/remote_shred.h"

#include "enterprise/control_plane.h"
#include "enterprise/device/key_leases.h"
#include "places.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/legal_holds.h"
#include "support/control_plane_server.h"
#include "support/program.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace vembra;
using namespace vembra::enterprise;
using namespace vembra::storage;
using testing::HasSubstr;

namespace {

// A device that its organisation has lent the keys of its vault and of a space.
class LegalHoldOrder : public testing::Test {
protected:
    LegalHoldOrder()
    {
        EXPECT_TRUE(storage->write_system([&](Connection& system) -> Result<void> {
            TRY(ensure_local_enterprise_state_table(system));
            TRY(system.run(
                "INSERT INTO local_enterprise_state (tenant_id, control_plane_url) VALUES ('acme', ?1)", plane.url()));
            return system.execute("INSERT INTO local_team_spaces (space_id, tenant_id, slug, display_name, "
                                  "created_at_ms) VALUES ('rockets', 'acme', '', '', 1)");
        }));
        int64_t const now = storage->clock().now_ms() / SECOND_MS;
        EXPECT_TRUE(leases->store(*storage,
            {.tenant_id = "acme",
                .key = SecretBytes(Bytes(32, 7)),
                .issued_at_unix = now,
                .max_offline_seconds = 3600,
                .expires_at_unix = now + 3600}));
        std::vector<SpaceDekLease> spaces;
        spaces.push_back({"rockets", {1, SecretBytes(Bytes(32, 8))}, now + 3600});
        EXPECT_TRUE(leases->store(*storage, "acme", std::move(spaces)));
        for (char const* vault : {"personal", "org:acme", "space:rockets"}) {
            EXPECT_TRUE(storage->write(VaultId(vault), [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
                TRY(db.run("INSERT INTO decisions_and_notes (id, vault_id, title, created_at) VALUES ('n', ?1, ?2, "
                           "1)",
                    vault, TRY(cipher.seal("n", fmt::format("Zürich, from {}", vault)))));
                return {};
            }));
        }
    }
    Result<RemoteShredOutcome> give(bool is_online = true)
    {
        auto const command = plane.signed_command({.command_id = "c:1",
            .tenant_id = "acme",
            .mode = {.kind = protocol::ShredMode::Kind::LegalHoldQuiesceAndShred,
                .worm_upload_presigned_url = plane.archive_url()}});
        std::vector<std::string> const trusted {plane.authority_key_hex()};
        auto const device = crypto::SigningKey::from_seed(Bytes(32, 2)).value();
        auto const control_plane = ControlPlane::at(plane.url(), plane.token(), net::make_http_client()).value();
        return handle_remote_shred({*storage, trusted, device, "d", is_online ? &control_plane : nullptr}, command);
    }
    bool is_there(char const* file) { return std::filesystem::exists(vaults / file); }

    test::ControlPlaneServer plane;
    std::shared_ptr<KeyLeases> leases = std::make_shared<KeyLeases>(nullptr);
    test::TemporaryStorage storage {StorageOptions {.leases = leases}};
    std::filesystem::path const vaults = storage.database_path().parent_path() / "vaults";
};

} // namespace

TEST_F(LegalHoldOrder, saves_everything_where_its_owner_can_open_it_and_then_erases)
{
    ASSERT_FALSE(give(false)->receipt);
    leases->forget_tenant("acme"); // as after a restart
    auto const outcome = give();
    ASSERT_TRUE(outcome) << outcome.error().message;
    ASSERT_TRUE(outcome->receipt) << outcome->reason;
    EXPECT_FALSE(is_there("org_acme.db") || is_there("spaces/rockets.db"));
    EXPECT_TRUE(storage->read_system(list_held_vaults)->empty());
    EXPECT_EQ(plane.receipts().size(), 1u);

    auto const archive = storage.home() / "archive.vbz";
    std::ofstream(archive, std::ios::binary) << plane.archive();
    std::string const opened = test::output_of(fmt::format("python3 {}/docs/open_legal_hold_archive.py {} {}",
        VEMBRA_SOURCE_DIR, archive.string(), hex_encode(Bytes(32, 7))));
    if (opened.find("ModuleNotFoundError") != std::string::npos)
        GTEST_SKIP() << opened;
    auto const text = nlohmann::json::parse(opened.substr(0, opened.rfind("exit")), nullptr, false);
    ASSERT_TRUE(text.is_object()) << opened;
    std::vector<std::string> titles;
    for (auto const& vault : text["vaults"])
        titles.push_back(vault["decisions"][0]["title"]);
    EXPECT_THAT(titles, testing::ElementsAre("Zürich, from org:acme", "Zürich, from space:rockets"));
    EXPECT_THAT(opened, testing::Not(HasSubstr("from personal")));
}

TEST_F(LegalHoldOrder, erases_nothing_before_the_organisation_has_everything)
{
    std::string const ack = "/v1/enterprise/shred/c%3A1/worm-flush-ack";
    auto const fails = [&](char const* what) {
        auto const outcome = give();
        ASSERT_TRUE(outcome) << outcome.error().message;
        EXPECT_EQ(outcome->kind, RemoteShredOutcome::Kind::LegalHoldDeferred) << what;
        EXPECT_TRUE(is_there("org_acme.db") && is_there("spaces/rockets.db")) << what;
        EXPECT_THAT(
            storage->read_system(list_held_vaults).value(), testing::UnorderedElementsAre("org:acme", "space:rockets"));
        EXPECT_EQ(storage->read(VaultId("org:acme"), [](Connection&) { return Result<void>(); }).error().code,
            ErrorCode::Locked);
    };
    std::string const of_another_archive =
        ControlPlane::at(plane.url(), plane.token(), net::make_http_client())
            ->send({"POST", ack}, {.body = R"({"commandId":"c:1","etag":"archive-1","blake3Hex":"00","byteLen":0})"})
            .value();
    plane.server().set("/archive", {.status = 503});
    fails("it isn't taken");
    plane.server().set("/archive", {.headers = "ETag: \"archive-1\"\r\n"});
    fails("it got lost");
    plane.server().set(ack, {.body = R"({"wormFlushAck":"true"})"});
    fails("it is refused");
    plane.server().set(ack, {.body = R"({"wormFlushAck":true,"serverSigHex":")" + std::string(128, '0') + R"("})"});
    fails("somebody else says that it arrived");
    plane.server().set(ack, {.body = of_another_archive});
    fails("another one arrived");
    EXPECT_TRUE(plane.receipts().empty());
}

TEST_F(LegalHoldOrder, a_part_that_cannot_be_read_is_not_taken_for_an_empty_one)
{
    ASSERT_TRUE(storage->write(VaultId("org:acme"),
        [](Connection& db) { return db.execute("ALTER TABLE meetings RENAME COLUMN title TO lost"); }));
    EXPECT_THAT(give()->reason, HasSubstr("title"));
    EXPECT_TRUE(is_there("org_acme.db"));
}
