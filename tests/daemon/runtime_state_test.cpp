#include "daemon/runtime/runtime_state.h"
#include "storage/databases/record_rows.h"
#include "storage/knowledge/decisions.h"
#include "storage/program/metrics.h"
#include "storage/vaults/vault_keys.h"
#include "support/desktop_session.h"
#include "support/embedding_model.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using daemon::DaemonRuntimeState;
using storage::Connection;

namespace {
struct Runtime : ::testing::Test {
    std::shared_ptr<DaemonRuntimeState> open()
    {
        return DaemonRuntimeState::open({.database = database}, clock).value();
    }
    // Changes the key of "personal" as it lies on disk.
    void store_key(storage::Storage& storage, std::string const& stored)
    {
        ASSERT_TRUE(storage.write_system([&](Connection& system) {
            return system.run("UPDATE vault_profiles SET dek_wrapped_hex = ?1 WHERE vault_id = 'personal'", stored);
        }));
    }

    test::TemporaryHome home;
    std::filesystem::path const database = home.path() / "data" / "vembra.db";
    test::StoppedClock clock;
};
} // namespace

TEST_F(Runtime, clock_starts_above_what_any_vault_holds)
{
    std::string const device = open()->hlc().device_id();
    auto add = [](std::string const& stamp) {
        return [stamp](Connection& db) {
            return db.run("INSERT INTO chat_threads (id, title, created_at_ms, updated_at_ms, hlc_timestamp) "
                          "VALUES (?1, '', 0, 0, ?1)",
                stamp);
        };
    };
    {
        auto const daemon = open();
        ASSERT_TRUE(daemon->storage().write(VaultId(), add("018bcfe56800:0002:a1b2c3d4")));
        ASSERT_TRUE(daemon->storage().write(VaultId("org:acme"), add("018bcfe56801:0007:a1b2c3d4")));
    }
    auto const daemon = open();
    EXPECT_EQ(daemon->hlc().now().substr(0, 17), "018bcfe56801:0008");
    EXPECT_EQ(daemon->hlc().device_id(), device);
}

TEST_F(Runtime, a_missing_key_is_never_made_up_and_found_again_later)
{
    std::string const key = open()
                                ->storage()
                                .read_system([](Connection& system) {
                                    return system.one<std::string>("SELECT dek_wrapped_hex FROM vault_profiles");
                                })
                                .value();
    struct {
        char const* stored;
        bool locked;
    } const cases[] = {{"PASSPHRASE_LOCKED", true}, {"00ff", false}};
    for (auto const& [stored, locked] : cases) {
        store_key(open()->storage(), stored);
        auto const daemon = open();
        EXPECT_EQ(daemon->active_vault().locked(), locked);
        EXPECT_FALSE(daemon->active_vault().key->holds_key());
        EXPECT_FALSE(daemon->open_vault());

        store_key(daemon->storage(), key);
        EXPECT_TRUE(daemon->open_vault()) << stored;
        EXPECT_TRUE(daemon->active_vault().key->holds_key());
        EXPECT_FALSE(daemon->active_vault().locked());
    }
}

TEST_F(Runtime, storage_is_degraded_from_a_failed_write_to_one_that_succeeds)
{
    auto const daemon = open();
    daemon::StorageHealth& health = daemon->storage_health();
    ASSERT_TRUE(daemon->storage().write_system([](Connection& system) {
        return system.execute(
            "CREATE TRIGGER full BEFORE INSERT ON daemon_metrics BEGIN SELECT RAISE(FAIL, 'no'); END");
    }));
    health.record_failure({ErrorCode::Busy, "database is locked"});
    clock.ms += 5;
    health.record_failure({ErrorCode::Full, "database or disk is full"});
    EXPECT_FALSE(health.write_canary());
    EXPECT_TRUE(health.is_degraded());

    ASSERT_TRUE(daemon->storage().write_system([](Connection& system) { return system.execute("DROP TRIGGER full"); }));
    EXPECT_TRUE(health.write_canary());
    EXPECT_FALSE(health.is_degraded());
    EXPECT_EQ(storage::get_daemon_metric(daemon->storage(), "storage_canary_ts").value(), clock.ms);
    EXPECT_EQ(health.last_failure(), (daemon::StorageFailure {"SQLITE_FULL", "database or disk is full", clock.ms}));
}

TEST_F(Runtime, a_vault_is_open_for_others_while_its_key_is_read_anew)
{
    auto const daemon = open();
    std::atomic<bool> is_done = false;
    std::atomic<int> failures = 0;
    {
        std::vector<std::jthread> others;
        for (int i = 0; i < 4; ++i)
            others.emplace_back([&] {
                while (!is_done)
                    failures += !daemon->open_vault();
            });
        for (int i = 0; i < 30'000; ++i)
            EXPECT_TRUE(daemon->load_vault_again());
        is_done = true;
    }
    EXPECT_EQ(failures, 0);
}

TEST_F(Runtime, what_is_noted_while_others_are_embedded_is_found_by_its_meaning_too)
{
    test::make_tiny_model(home.path() / ".local/share/Vembra/models", "rope");
    auto const daemon = open();
    records::DecisionOrNote note {.id = "first", .title = "Rope", .summary = "Rope"};
    ASSERT_TRUE(storage::save_decision_or_note(daemon->storage(), note));
    auto const noted =
        daemon->storage().write({}, [&](Connection& db, storage::ColumnCipher const& cipher) -> Result<void> {
            std::this_thread::sleep_for(std::chrono::milliseconds(1500)); // the vector of the first waits to be written
            note.id = "second";
            TRY(storage::upsert(db, cipher, note));
            daemon->embed_missing_documents();
            return {};
        });
    ASSERT_TRUE(noted) << noted.error().message;
    EXPECT_TRUE(test::wait_until([&] {
        return daemon->storage().read({}, [](Connection& db) {
            return db.one<int>("SELECT COUNT(*) FROM session_embeddings_int8");
        }) == 2;
    }));
}
