#include "enterprise/leaving/heartbeat.h"

#include "enterprise/device/device.h"
#include "enterprise/leaving/event_stream.h"
#include "records/record.h"
#include "storage/program/enterprise_access.h"
#include "storage/program/enterprise_state.h"
#include "support/control_plane_server.h"
#include "support/stopped_clock.h"
#include "support/temporary_storage.h"

#include <fmt/format.h>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise;
using namespace vembra::storage;
using testing::HasSubstr;

namespace {

// A device that is set up with an organisation's control plane and has a note in its vault.
class Heartbeat : public testing::Test {
protected:
    Heartbeat()
    {
        EXPECT_TRUE(save_local_enterprise_state(*storage,
            {.tenant_id = "acme",
                .control_plane_url = plane.url(),
                .bearer_token = plane.token(),
                .authority_pubkey_hex = plane.authority_key_hex()}));
        add_note();
    }
    void add_note()
    {
        auto const added = storage->write(VaultId("org:acme"), [](Connection& db) {
            return db.run("INSERT INTO decisions_and_notes (id, created_at) VALUES (lower(hex(randomblob(8))), 1)");
        });
        EXPECT_TRUE(added) << added.error().message;
    }
    bool is_there() { return std::filesystem::exists(file); }
    Result<std::vector<protocol::ShredReceipt>> ask() { return run_enterprise_heartbeat(*storage, device, {}); }

    test::StoppedClock clock {now_ms()};
    test::ControlPlaneServer plane {clock};
    std::shared_ptr<KeyLeases> leases = std::make_shared<KeyLeases>(nullptr);
    test::TemporaryStorage storage {StorageOptions {.leases = leases, .clock = &clock}};
    Device device {*storage, leases, net::make_http_client(), {.management_file = "/nowhere"}};
    std::filesystem::path const file = storage.database_path().parent_path() / "vaults" / "org_acme.db";
};

} // namespace

TEST_F(Heartbeat, carries_out_the_orders_for_this_device)
{
    EXPECT_EQ(ask()->size(), 0u);
    EXPECT_TRUE(is_there());
    plane.order({.command_id = "for another", .tenant_id = "acme", .target_device_id = "dev_2"});
    plane.order({.command_id = "for all", .tenant_id = "acme"});
    EXPECT_EQ(ask()->size(), 1u);
    EXPECT_FALSE(is_there());
    ASSERT_EQ(plane.receipts().size(), 1u);
    EXPECT_EQ(plane.receipts().at(0).command_id, "for all");

    // The device has left.
    EXPECT_FALSE(storage->read_system(load_enterprise_state)->enrolled());
    EXPECT_FALSE(enterprise_policy_sync_status(*storage)->configured);
    int const requests = plane.server().requests();
    EXPECT_FALSE(ask());
    EXPECT_EQ(plane.server().requests(), requests);
}

TEST_F(Heartbeat, a_device_says_that_it_is_erased_until_that_is_heard)
{
    std::string const ack = "/v1/enterprise/shred/c/ack";
    plane.order({.command_id = "c", .tenant_id = "acme"});
    plane.server().set(ack, {.status = 500});
    auto const first = ask();
    ASSERT_EQ(first->size(), 1u);
    EXPECT_FALSE(is_there());
    plane.server().answer_with(ack, [&](std::string const& request) {
        EXPECT_THAT(request, HasSubstr(first->at(0).ed25519_sig_hex));
        return test::HttpServer::Answer();
    });
    EXPECT_EQ(ask()->size(), 1u);
    EXPECT_FALSE(ask()) << "it has left";
}

TEST_F(Heartbeat, erases_nothing_for_whoever_cannot_show_the_policy)
{
    auto const policy = plane.signed_policy({.tenant_id = "acme", .policy_epoch = 5, .expires_at_unix = INT64_MAX});
    plane.set_policy(policy);
    ASSERT_TRUE(ask());
    plane.order({.command_id = "c", .tenant_id = "acme"});
    for (auto const& change : std::vector<std::function<void(protocol::SignedPolicyEnvelope&)>> {
             [](auto& policy) { policy.policy_epoch = 4; },
             [](auto& policy) { policy.expires_at_unix = 1; },
             [](auto& policy) { policy.tenant_id = " "; },
             [](auto& policy) { policy.tenant_id = "globex"; },
         }) {
        protocol::SignedPolicyEnvelope changed = policy;
        change(changed);
        plane.set_policy(changed);
        EXPECT_FALSE(ask());
        EXPECT_TRUE(is_there());
    }
    plane.set_policy({.tenant_id = "acme",
        .policy_epoch = 6,
        .byod_policy_mode = protocol::ByodPolicyMode::ManagedOnly,
        .expires_at_unix = INT64_MAX});
    EXPECT_THAT(ask().error().message, HasSubstr("MDM-managed"));
    EXPECT_TRUE(is_there());
    EXPECT_FALSE(storage->read(VaultId("org:acme"), [](Connection&) { return Result<void>(); }));
}

TEST_F(Heartbeat, an_order_that_is_withdrawn_before_all_is_saved_leaves_the_vault_as_it_was)
{
    auto const can_read = [&] {
        return storage->read(VaultId("org:acme"), [](Connection&) { return Result<void>(); }).has_value();
    };
    auto const order = plane.signed_command({.command_id = "c",
        .tenant_id = "acme",
        .mode = {.kind = protocol::ShredMode::Kind::LegalHoldQuiesceAndShred,
            .worm_upload_presigned_url = plane.server().url("/nowhere")},
        .scope = {.spaces = {{"mast"}}}});
    auto const hand_out = [&](std::vector<protocol::RemoteShredCommand> orders) {
        auto const policy = plane.signed_policy({.tenant_id = "acme", .policy_epoch = 1, .expires_at_unix = INT64_MAX});
        plane.server().set("/v1/enterprise/heartbeat",
            {.body = records::serialize(protocol::EnterpriseHeartbeatResponse {
                 .policy_envelope = policy, .pending_shred_commands = std::move(orders)})});
        return ask().has_value();
    };
    for (bool const is_given : {true, false, true, false}) { // the answer may lack it once
        ASSERT_TRUE(hand_out(is_given ? std::vector {order} : std::vector<protocol::RemoteShredCommand>()));
        EXPECT_FALSE(can_read());
        clock.ms += 23 * HOUR_MS;
    }
    ASSERT_TRUE(hand_out({}));
    EXPECT_FALSE(can_read());
    clock.ms += 2 * HOUR_MS;
    ASSERT_TRUE(hand_out({}));
    EXPECT_TRUE(can_read());
    EXPECT_TRUE(is_there());
}

TEST_F(Heartbeat, an_order_that_was_interrupted_is_finished_without_the_control_plane)
{
    auto const order = plane.signed_command({.command_id = "c", .tenant_id = "acme"});
    ASSERT_TRUE(storage->write_system([&](Connection& system) {
        return quiesce_tenant_for_shred(system, "acme", "c", records::serialize(order), true);
    }));
    plane.server().set("*", {.status = 503});
    EXPECT_TRUE(finish_pending_order(*storage, device));
    EXPECT_FALSE(is_there());
    EXPECT_TRUE(storage->read_system(list_pending_shreds)->empty());
}

// Its orders still count for what the device has of it, and nobody else's do.
TEST_F(Heartbeat, an_earlier_organisation_keeps_its_own_authority)
{
    test::ControlPlaneServer next(system_clock(), "globex");
    ASSERT_TRUE(ask()); // its policy tells who signs
    ASSERT_TRUE(save_local_enterprise_state(*storage,
        {.tenant_id = "globex",
            .control_plane_url = next.url(),
            .bearer_token = next.token(),
            .authority_pubkey_hex = next.authority_key_hex()}));
    protocol::RemoteShredCommand const order {.command_id = "c", .tenant_id = "acme"};
    EXPECT_FALSE(follow_order(*storage, device, next.signed_command(order)));
    EXPECT_TRUE(is_there());
    int const requests = next.server().requests();
    EXPECT_TRUE(follow_order(*storage, device, plane.signed_command(order)));
    EXPECT_FALSE(is_there());
    EXPECT_EQ(next.server().requests(), requests) << "another organisation hears nothing of it";
}

TEST_F(Heartbeat, events_close_vaults_and_bring_orders)
{
    auto const event = [&](char const* type, char const* tenant, std::string const& more = "") {
        return fmt::format(
            "data: "
            "{{\"eventId\":\"e\",\"eventType\":\"{}\",\"tenantId\":\"{}\",\"policyEpoch\":7{},\"issuedAtUnix\":1}} "
            "\r\n\n",
            type, tenant, more);
    };
    auto const order = plane.signed_command({.command_id = "c", .tenant_id = "acme"});
    auto const hear = [&](std::string const& stream) {
        plane.server().set("/v1/enterprise/events", {.body = stream});
        std::string orders;
        auto const heard = run_event_listener(
            *storage, *device.control_plane(), [&](auto const& order) { orders += order.command_id; }, {});
        EXPECT_TRUE(heard) << heard.error().message;
        return orders;
    };
    EXPECT_EQ(hear("event: x\n: alive\n\n " + event("revoke_capability", "acme") + "data: {}\n"
                  + event("revoke_capability", "globex") + event("policy_epoch_bumped", "acme")
                  + event("remote_shred", "acme")
                  + event("remote_shred", "globex", ",\"shredCommand\":" + records::serialize(order))),
        "");
    EXPECT_TRUE(storage->read(VaultId("org:acme"), [](Connection&) { return Result<void>(); }));
    EXPECT_FALSE(*storage->read_system([](Connection& system) { return find_tenant_access(system, "globex"); }));
    EXPECT_TRUE(ask()) << "a number that nobody signed keeps no policy out";

    EXPECT_EQ(hear(event("remote_shred", "acme", ",\"shredCommand\":" + records::serialize(order))), "c");
    hear(event("revoke_capability", "acme"));
    EXPECT_EQ(
        storage->read(VaultId("org:acme"), [](Connection&) { return Result<void>(); }).error().code, ErrorCode::Locked);
}

TEST(MountGate, keeps_vaults_closed_until_their_organisation_was_asked)
{
    MountGate gate;
    EXPECT_TRUE(gate.pass());
    gate.close();
    EXPECT_EQ(gate.pass().error().code, ErrorCode::Locked);
    gate.begin_asking();
    auto waiting = std::async(std::launch::async, [&] { return gate.pass(); });
    EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    gate.open();
    EXPECT_TRUE(waiting.get());
    gate.begin_asking(); // with the next round
    EXPECT_TRUE(gate.pass());
}
