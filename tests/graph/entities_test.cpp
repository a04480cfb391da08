#include "graph/entities.h"

#include "storage/databases/record_rows.h"
#include "support/temporary_storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using records::KgEntity;

TEST(Entities, one_of_the_same_name_and_type_is_the_stored_one)
{
    test::TemporaryStorage storage;
    auto const upsert = [&](KgEntity const& entity) { return graph::upsert_kg_entities(*storage, {&entity, 1}); };
    auto const stored = [&](std::string_view vault) {
        return storage->read(VaultId(vault), [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return storage::load<KgEntity>(db, &cipher, "WHERE vault_id = ?1 ORDER BY entity_id", vault);
        });
    };
    KgEntity entity {
        "a", "personal", "Graph Engine", "Concept", "finds", Bytes {1}, 1'700'000'000'000, 1'700'000'000'000};
    ASSERT_TRUE(upsert(entity));
    ASSERT_TRUE(upsert({"b", "personal", "graph engine ", "Concept", std::nullopt, std::nullopt, 5, 6}));
    auto const all = stored("personal").value();
    ASSERT_EQ(all.size(), 1u);
    EXPECT_EQ(all[0].canonical_name, "Graph Engine");
    EXPECT_EQ(all[0].summary, "finds");
    EXPECT_EQ(all[0].created_at_ms, 1'700'000'000'000);
    EXPECT_EQ(all[0].updated_at_ms, 6);

    // Under its own identifier it may get another name, type and vault, and stays readable.
    ASSERT_TRUE(upsert({"a", "team-x", "Search", "Module", std::nullopt, std::nullopt, 7, 1'700'000'000'000}));
    EXPECT_TRUE(stored("personal")->empty());
    auto const moved = stored("team-x").value();
    ASSERT_EQ(moved.size(), 1u);
    EXPECT_EQ(moved[0].canonical_name, "Search");
    EXPECT_EQ(moved[0].summary, std::nullopt);
    EXPECT_GT(moved[0].updated_at_hlc, all[0].updated_at_hlc);
}
