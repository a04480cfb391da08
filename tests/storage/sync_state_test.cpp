#include "storage/sync/sync_state.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

TEST(SyncState, each_kind_of_record_remembers_how_far_it_was_sent)
{
    test::TemporaryStorage storage;
    VaultId const vault;
    auto const cursor = [&](std::string_view kind) {
        auto const found =
            storage->read(vault, [&](Connection& db) { return sync::load_outbound_cursor(db, vault, kind); });
        return *found ? found.value()->stamp + "/" + found.value()->id : "none";
    };
    EXPECT_EQ(cursor("meetings"), "none");
    for (std::string_view const stamp : {"2", "1"}) // its caller may go back
        ASSERT_TRUE(storage->write(vault, [&](Connection& db) {
            return sync::upsert_outbound_cursor(db, vault, "meetings", {std::string(stamp), "m1"}, 0);
        }));
    EXPECT_EQ(cursor("meetings"), "1/m1");
    EXPECT_EQ(cursor("chat_threads"), "none");

    sync::HlcRange range;
    for (std::string_view const stamp : {"2", "", "1", "3"})
        range.widen(stamp);
    EXPECT_EQ(*range.first + *range.last, "13");
}
