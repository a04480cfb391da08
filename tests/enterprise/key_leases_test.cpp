#include "enterprise/device/key_leases.h"

#include "storage/databases/connection.h"
#include "storage/program/enterprise_access.h"
#include "storage/program/enterprise_state.h"
#include "support/stopped_clock.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise;

namespace {

constexpr int64_t ISSUED = 1'800'000'000;

class LentKey : public testing::Test {
protected:
    LentKey()
    {
        EXPECT_TRUE(storage->write_system([](storage::Connection& system) -> Result<void> {
            TRY(storage::ensure_local_enterprise_state_table(system));
            TRY(system.run("INSERT INTO local_enterprise_state (tenant_id, policy_epoch) VALUES ('acme', 1)"));
            return {};
        }));
        lend();
    }
    void lend()
    {
        ++issued;
        EXPECT_TRUE(leases->store(*storage,
            OrgDbKeyLease {.tenant_id = " acme ",
                .device_id = "d",
                .key = SecretBytes::random(32),
                .issued_at_unix = issued,
                .max_offline_seconds = 3600,
                .expires_at_unix = ISSUED + 10 * 86400}));
    }
    // Seconds since the lease came. The clock that never goes back began at the machine's start.
    bool opens(int64_t wall, int64_t monotonic)
    {
        return leases->resolve_org_db_key(*storage, "acme", issued + wall, uint64_t(monotonic) * 1'000'000'000)
            .has_value();
    }

    int64_t issued = ISSUED;
    test::StoppedClock clock {ISSUED * SECOND_MS};
    std::shared_ptr<KeyLeases> leases = std::make_shared<KeyLeases>(nullptr);
    test::TemporaryStorage storage {storage::StorageOptions {.leases = leases, .clock = &clock}};
};

constexpr int64_t UP = ISSUED; // what the stopped clock says for how long the machine has been on

} // namespace

TEST_F(LentKey, is_there_within_the_limits_of_its_lease_whatever_the_clocks_say)
{
    struct Look {
        int64_t wall, monotonic;
        bool opens;
    };
    struct {
        char const* what;
        std::vector<Look> looks;
    } const cases[] = {
        {"an hour without contact", {{3600, UP + 3600, true}, {3601, UP + 3601, false}, {1, UP + 3602, false}}},
        {"the clock stands still", {{0, UP + 3600, true}, {0, UP + 3601, false}}},
        {"one of them stood still", {{3601, UP + 10, false}}},
        {"the clock was set back", {{600, UP + 600, true}, {540, UP + 660, true}, {539, UP + 661, false}}},
        {"the machine was started again",
            {{1800, UP + 1800, true}, {2000, 100, true}, {3500, 1600, true}, {3599, 1801, false}}},
        {"and its clock set back meanwhile", {{1800, UP + 1800, true}, {1805, 100, false}}},
    };
    for (auto const& [what, looks] : cases) {
        lend();
        for (Look const& look : looks)
            EXPECT_EQ(opens(look.wall, look.monotonic), look.opens) << what << ", " << look.wall;
    }
}

TEST_F(LentKey, is_counted_down_by_many_short_looks_too)
{
    bool open = true;
    for (int i = 0; open && i < 5000; ++i)
        open = leases->resolve_org_db_key(*storage, "acme", ISSUED, uint64_t(UP) * 1'000'000'000 + i * 900'000'000ull)
                   .has_value();
    EXPECT_FALSE(open);
}

TEST_F(LentKey, stays_when_two_look_at_once_and_the_first_comes_last)
{
    constexpr uint64_t LATER = uint64_t(UP + 10) * 1'000'000'000;
    EXPECT_TRUE(leases->resolve_org_db_key(*storage, "acme", ISSUED + 10, LATER));
    EXPECT_TRUE(leases->resolve_org_db_key(*storage, "acme", ISSUED + 10, LATER - 1000));
}

TEST_F(LentKey, is_renewed_for_programs_that_run_already)
{
    KeyLeases other(nullptr);
    auto const other_opens = [&](int64_t wall, int64_t monotonic) {
        return other.resolve_org_db_key(*storage, "acme", issued + wall, uint64_t(monotonic) * 1'000'000'000)
            .has_value();
    };
    ASSERT_TRUE(other_opens(3000, UP + 3000));
    clock.ms += 3000 * SECOND_MS;
    issued += 3000;
    lend();
    EXPECT_TRUE(other_opens(3000, UP + 6000));
    EXPECT_FALSE(other_opens(3601, UP + 6601));
}

TEST_F(LentKey, opens_where_the_clock_is_some_minutes_slow)
{
    issued += 600;
    lend();
    EXPECT_TRUE(opens(-600, UP));
}

// An earlier version took one from a control plane whose clock was a year ahead.
TEST_F(LentKey, is_replaced_where_it_was_issued_in_the_future)
{
    int64_t const today = issued;
    issued += 365 * 86400;
    clock.ms = issued * SECOND_MS;
    lend();
    clock.ms = today * SECOND_MS;
    ASSERT_TRUE(storage->write_system([&](storage::Connection& system) {
        return system.run("UPDATE local_enterprise_state SET last_seen_utc_unix = ?1, read_access_locked = 1", today);
    }));
    issued = today;
    lend();
    EXPECT_TRUE(opens(1, UP + 1));
}

// Whose vaults no time closes, no clock closes either.
TEST_F(LentKey, isnt_missed_where_an_organisation_lends_none)
{
    ASSERT_TRUE(storage->write_system([](storage::Connection& system) {
        return system.run("INSERT INTO local_enterprise_state (tenant_id, policy_epoch) VALUES ('brick', 1)");
    }));
    for (int64_t const hours_ahead : {0, 5, 0, 0})
        EXPECT_TRUE(leases->resolve_org_db_key(*storage, "brick", ISSUED + hours_ahead * 3600, uint64_t(UP) * 1000));
}

TEST_F(LentKey, of_a_space_opens_what_was_closed_where_the_organisation_lends_nothing_else)
{
    auto const execute = [&](auto const& change) { ASSERT_TRUE(storage->write_system(change)); };
    execute([](auto& system) {
        return system.run("UPDATE local_enterprise_state SET sealed_lease_json = NULL WHERE tenant_id = 'acme'");
    });
    auto const opens_after_lease_until = [&](int64_t expires) {
        execute([](auto& system) { return storage::lock_tenant_read_access(system, "acme"); });
        std::vector<SpaceDekLease> all;
        all.push_back({"mast", {1, SecretBytes::random(32)}, ISSUED + expires});
        EXPECT_TRUE(leases->store(*storage, "acme", std::move(all)));
        return opens(0, UP);
    };
    EXPECT_TRUE(opens_after_lease_until(100));
    EXPECT_FALSE(opens_after_lease_until(100)) << "an answer from before";
    EXPECT_TRUE(opens_after_lease_until(200));
}

TEST_F(LentKey, isnt_closed_for_good_by_a_store_that_cant_answer)
{
    auto const rename = [&](char const* change) {
        return storage->write_system([&](storage::Connection& system) { return system.execute(change); });
    };
    ASSERT_TRUE(rename("ALTER TABLE local_enterprise_state RENAME COLUMN last_monotonic_ns TO lost"));
    EXPECT_FALSE(opens(1, UP + 1));
    ASSERT_TRUE(rename("ALTER TABLE local_enterprise_state RENAME COLUMN lost TO last_monotonic_ns"));
    EXPECT_TRUE(opens(2, UP + 2));
}

TEST_F(LentKey, opens_again_when_an_order_left_the_vault_as_it_was)
{
    auto const execute = [&](auto const& change) { ASSERT_TRUE(storage->write_system(change)); };
    execute([](auto& system) { return quiesce_tenant_for_shred(system, "acme", "c", "{}", false); });
    EXPECT_FALSE(opens(1, UP + 1));
    execute([](auto& system) { return storage::clear_pending_shred(system, "acme"); });
    EXPECT_TRUE(opens(2, UP + 2));
}

TEST_F(LentKey, of_a_space_stays_the_one_that_its_vault_was_made_with)
{
    SecretBytes const first = SecretBytes::random(32), second = SecretBytes::random(32);
    auto const lend_space = [&](uint32_t epoch, SecretBytes const& key, int64_t expires) {
        std::vector<SpaceDekLease> all;
        all.push_back({"mast", {epoch, key.copy()}, expires});
        return leases->store(*storage, "acme", std::move(all));
    };
    ASSERT_TRUE(lend_space(4, first, 100));
    ASSERT_TRUE(lend_space(5, second, 200));
    leases = std::make_shared<KeyLeases>(nullptr);
    ASSERT_TRUE(opens(1, UP + 1));
    EXPECT_EQ(leases->held_space_key("mast")->key, first);
    EXPECT_EQ(leases->held_space_key("mast")->expires_at_unix, 200);
    ASSERT_EQ(leases->shared_space_keys("mast").size(), 2u);
    EXPECT_EQ(leases->shared_space_keys("mast")[0], second);
}
