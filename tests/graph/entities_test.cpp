#include "graph/entities.h"

#include "graph/identifiers.h"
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
    EXPECT_EQ(all[0].updated_at_ms, 1'700'000'000'001) << "other devices take the later one";

    // Under its own identifier it may get another name, type and vault, and stays readable.
    ASSERT_TRUE(upsert({"a", "team-x", "Search", "Module", std::nullopt, std::nullopt, 7, 1'700'000'000'000}));
    EXPECT_TRUE(stored("personal")->empty());
    auto const moved = stored("team-x").value();
    ASSERT_EQ(moved.size(), 1u);
    EXPECT_EQ(moved[0].canonical_name, "Search");
    EXPECT_EQ(moved[0].summary, std::nullopt);
    EXPECT_GT(moved[0].updated_at_hlc, all[0].updated_at_hlc);
}

TEST(Entities, a_relation_needs_both_its_ends)
{
    test::TemporaryStorage storage;
    VaultId const vault("personal");
    auto const relation = [](std::string id, std::string from, std::string to) {
        return records::KgRelation {
            .relation_id = id, .vault_id = "personal", .source_id = from, .target_id = to, .relation_type = "USES"};
    };
    auto const written = graph::write_graph(*storage, vault,
        {{"a", "personal", "Lens", "Concept", {}, {}, 1, 1}, {"b", "personal", "Lamp", "Concept", {}, {}, 1, 1}},
        {relation("1", "a", "b"), relation("2", "a", "gone"), relation("3", "b", "b"), relation("1", "b", "a")});
    ASSERT_TRUE(written);
    EXPECT_EQ(*written, 1u);
}

TEST(GraphNames, are_the_same_on_every_device)
{
    EXPECT_EQ(graph::slugify("  My Module.rs "), "my-module-rs");
    EXPECT_EQ(graph::slugify("C++ / Größe"), "c-größe");
    VaultId const vault("personal");
    EXPECT_EQ(graph::entity_id(vault, "Person", " Ada "), graph::entity_id(vault, "person", "Ada"));
    EXPECT_NE(graph::entity_id(vault, "concept", "C++"), graph::entity_id(vault, "concept", "C"));
}
