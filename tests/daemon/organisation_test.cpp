#include "daemon/care/organisation.h"

#include "daemon/runtime/runtime_state.h"
#include "enterprise/overview.h"
#include "storage/vaults/vault_profiles.h"
#include "support/control_plane_server.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <atomic>
#include <future>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

namespace {

class OrganisationRound : public testing::Test {
protected:
    std::shared_ptr<daemon::DaemonRuntimeState> start(bool asks_first)
    {
        return daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock, {},
            {.management_file = "/nowhere", .asks_before_opening = asks_first})
            .value();
    }
    static Result<void> add_note(Storage& storage, VaultId const& vault)
    {
        return storage.write(vault, [](Connection& db) -> Result<void> {
            TRY(db.run("INSERT INTO decisions_and_notes (id, created_at) VALUES (lower(hex(randomblob(8))), 1)"));
            return {};
        });
    }

    test::TemporaryHome home;
    test::StoppedClock clock {now_ms()};
    test::ControlPlaneServer plane {clock};
    VaultId const vault {"org:acme"};
};

} // namespace

TEST_F(OrganisationRound, asks_before_a_vault_is_opened_and_leaves_one_that_was_erased)
{
    {
        auto const program = start(false);
        ASSERT_TRUE(enterprise::save_local_enterprise_state(program->storage(),
            {.tenant_id = "acme",
                .control_plane_url = plane.url(),
                .bearer_token = plane.token(),
                .authority_pubkey_hex = plane.authority_key_hex()}));
        for (VaultId const& each : {vault, VaultId()})
            ASSERT_TRUE(add_note(program->storage(), each));
    }
    auto const program = start(true);
    EXPECT_EQ(add_note(program->storage(), vault).error().code, ErrorCode::Locked);
    EXPECT_TRUE(add_note(program->storage(), {}));
    program->organisation_rounds().keep_schedule();
    program->organisation_rounds().wait();
    EXPECT_TRUE(add_note(program->storage(), vault));
    program->switch_vault(vault);

    plane.order({.command_id = "c", .tenant_id = "acme"});
    auto const key = program->active_vault().key;
    clock.ms += HOUR_MS;
    program->organisation_rounds().keep_schedule();
    program->organisation_rounds().wait();
    EXPECT_TRUE(program->active_vault().id.is_personal());
    EXPECT_FALSE(key->holds_key());
    EXPECT_FALSE(get_vault_profile(program->storage(), vault));
    EXPECT_EQ(enterprise::last_erasure(program->storage()).value()->id, "c"); // the window tells of it
    EXPECT_EQ(program->storage()
                  .read({}, [](Connection& db) { return db.one<int>("SELECT COUNT(*) FROM decisions_and_notes"); })
                  .value(),
        2);
}

TEST_F(OrganisationRound, comes_again_soon_while_nobody_answers)
{
    std::atomic<int> asked = 0;
    plane.server().answer_with("/v1/enterprise/heartbeat", [&](std::string const&) -> test::HttpServer::Answer {
        ++asked;
        return {.status = 503};
    });
    auto const program = start(true);
    ASSERT_TRUE(enterprise::save_local_enterprise_state(
        program->storage(), {.tenant_id = "acme", .control_plane_url = plane.url(), .bearer_token = plane.token()}));
    auto const asked_after = [&](int64_t seconds) {
        clock.ms += seconds * SECOND_MS;
        program->organisation_rounds().keep_schedule();
        program->organisation_rounds().wait();
        return asked.load();
    };
    EXPECT_EQ(asked_after(0), 1);
    EXPECT_EQ(asked_after(59), 1);
    EXPECT_EQ(asked_after(1), 2);
    EXPECT_EQ(asked_after(60), 2) << "less and less often";
    program->organisation_rounds().want_round();
    EXPECT_EQ(asked_after(1), 3);
}

TEST_F(OrganisationRound, that_is_wanted_while_another_runs_follows_it)
{
    std::atomic<int> asked = 0;
    std::promise<void> answered;
    plane.server().answer_with("/v1/enterprise/heartbeat", [&](std::string const&) -> test::HttpServer::Answer {
        if (++asked == 1)
            answered.get_future().wait();
        return {.status = 500};
    });
    auto const program = start(true);
    ASSERT_TRUE(enterprise::save_local_enterprise_state(
        program->storage(), {.tenant_id = "acme", .control_plane_url = plane.url(), .bearer_token = plane.token()}));
    daemon::OrganisationRounds& rounds = program->organisation_rounds();
    rounds.keep_schedule();
    rounds.want_round();
    rounds.keep_schedule();
    answered.set_value();
    rounds.wait();
    rounds.keep_schedule();
    rounds.wait();
    EXPECT_EQ(asked, 2);
}
