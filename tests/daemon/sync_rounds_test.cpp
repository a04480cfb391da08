#include "daemon/care/sync_rounds.h"

#include "daemon/care/sync_provider.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/vaults/archive_keys.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>

using namespace vembra;

TEST(SyncRounds, begin_by_the_schedule_of_a_vault_that_is_shared)
{
    test::TemporaryHome const home;
    test::StoppedClock clock;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data/vembra.db"}, clock).value();
    auto const last_round = [&] {
        daemon->sync_rounds().keep_schedule();
        daemon->sync_rounds().wait();
        return daemon->sync_rounds().engine().state({}).last_sync_time_ms;
    };
    daemon->sync_rounds().keep_schedule();
    clock.ms += HOUR_MS;
    EXPECT_FALSE(last_round()) << "nobody shares it";

    ASSERT_TRUE(storage::put_archive_key_under_passphrase(daemon->storage(), {}, "four ferries at the pier"));
    ASSERT_TRUE(daemon::sync::save_sync_configuration(
        *daemon, records::SyncProviderKind::LocalFileSystem, (home.path() / "shared").string()));
    EXPECT_FALSE(last_round());
    clock.ms += 15 * MINUTE_MS - 1;
    EXPECT_FALSE(last_round());
    clock.ms += 1;
    EXPECT_TRUE(last_round());
}
