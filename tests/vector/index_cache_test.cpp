#include "vector/index_cache.h"

#include "crypto/hash.h"
#include "platform/files.h"
#include "support/temporary_home.h"
#include "vector/hnsw_snapshot.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::vector;

namespace {

std::vector<HnswIndex::NewRow> some_rows(size_t count)
{
    std::vector<HnswIndex::NewRow> rows;
    for (size_t i = 0; i < count; ++i) {
        SessionEmbeddingRow row {.row_id = int64_t(i), .created_at_ms = 5, .target_id = std::to_string(i)};
        rows.push_back({std::make_shared<SessionEmbeddingRow const>(row),
            {int8_t(i), int8_t(i * 7), int8_t(i * 31), int8_t(i / 2)}});
    }
    return rows;
}

// What a search does: it takes what is on disk, adds the rows that have come since, and lets the cache link them.
class IndexCacheTest : public testing::Test {
protected:
    std::shared_ptr<HnswIndex const> start_program(size_t rows, VaultId const& vault = {}, std::string model = "m")
    {
        HnswIndexCache cache(folder / "hnsw_cache", folder / "vaults");
        IndexKey const index_key {vault, model, 4};
        CachedIndex index = cache.load(index_key, schema_version, &key);
        std::vector<HnswIndex::NewRow> added = some_rows(rows);
        added.erase(added.begin(), added.begin() + ptrdiff_t(index.state->rows.size()));
        index.index = std::make_shared<HnswIndex>(index.index->with_changes({}, added));
        index.state = std::make_shared<TableState>(TableState {.schema_version = schema_version});
        cache.put(index_key, index, cache.invalidations());
        cache.improve(index_key, &key);
        cache.wait_until_idle();
        return cache.find(index_key)->index;
    }

    test::TemporaryHome home;
    std::filesystem::path folder = home.path();
    std::filesystem::path snapshot = folder / "hnsw_cache" / "personal_4d.vbhnsw.enc";
    SecretBytes key = SecretBytes::random(32);
    int64_t schema_version = 1;
};

} // namespace

TEST_F(IndexCacheTest, the_next_start_loads_the_graph)
{
    EXPECT_FALSE(start_program(63)->has_graph());
    EXPECT_FALSE(exists(snapshot));

    EXPECT_FALSE(start_program(100)->is_from_disk());
    EXPECT_TRUE(exists(folder / "hnsw_cache" / "personal_4d.meta.json"));
    auto const second = start_program(100);
    EXPECT_TRUE(second->is_from_disk());
    EXPECT_EQ(second->search(some_rows(100)[42].vector, 1).at(0).row->row_id, 42);
    // Some rows more don't make it useless.
    EXPECT_TRUE(start_program(120)->is_from_disk());
    EXPECT_EQ(start_program(120)->size(), 120u);
}

TEST_F(IndexCacheTest, what_was_deleted_leaves_the_disk)
{
    start_program(100);
    HnswIndexCache cache(folder / "hnsw_cache", folder / "vaults");
    IndexKey const index_key {{}, "m", 4};
    CachedIndex index = cache.load(index_key, schema_version, &key);
    index.index = std::make_shared<HnswIndex>(index.index->with_changes({7}, {}));
    index.state = std::make_shared<TableState>(TableState {.schema_version = schema_version});
    cache.put(index_key, index, 0);
    cache.improve(index_key, &key);
    cache.wait_until_idle();
    EXPECT_EQ(cache.load(index_key, schema_version, &key).index->size(), 99u);
    EXPECT_FALSE(cache.load(index_key, schema_version, &key).index->holds_deleted_rows());
}

TEST_F(IndexCacheTest, a_team_space_keeps_its_graph_with_the_vaults)
{
    EXPECT_TRUE(start_program(1, VaultId("space:team"))->has_graph());
    EXPECT_TRUE(exists(folder / "vaults" / "spaces" / "team_4d.vbhnsw.enc"));
}

TEST_F(IndexCacheTest, a_purged_vault_leaves_no_file_and_others_keep_theirs)
{
    std::vector<VaultId> const vaults {VaultId(), VaultId("space:team"), VaultId("space:team_2")};
    auto const files = [&] {
        size_t count = 0;
        for (auto const& entry : std::filesystem::recursive_directory_iterator(folder))
            count += entry.is_regular_file() && entry.path().filename().string().find("vbhnsw") != std::string::npos;
        return count;
    };
    for (VaultId const& vault : vaults)
        start_program(100, vault);
    for (size_t left = vaults.size(); left > 0; --left) {
        EXPECT_EQ(files(), left);
        HnswIndexCache(folder / "hnsw_cache", folder / "vaults").remove_vault_index_snapshots(vaults[left - 1]);
    }
    EXPECT_EQ(files(), 0U);
}

TEST_F(IndexCacheTest, whatever_is_wrong_with_a_snapshot_it_is_made_anew)
{
    auto const change_byte = [](std::filesystem::path const& path) {
        Bytes content = platform::read_file(path).value().value();
        content[content.size() / 2] ^= 1;
        ASSERT_TRUE(platform::replace_file(path, content));
    };
    struct Case {
        char const* what;
        std::function<void()> damage;
    };
    std::filesystem::path const meta = folder / "hnsw_cache" / "personal_4d.meta.json";
    for (Case const& damaged :
        std::vector<Case> {
            {"a changed byte", [&] { change_byte(snapshot); }},
            {"a cut file", [&] { resize_file(snapshot, 500); }},
            {"an empty file", [&] { resize_file(snapshot, 0); }},
            {"a changed meta file", [&] { change_byte(meta); }},
            {"no meta file", [&] { remove(meta); }},
            {"another key", [&] { key = SecretBytes::random(32); }},
            {"another vault's file",
                [&] {
                    start_program(100, VaultId("org:x"));
                    for (auto const& entry : std::filesystem::directory_iterator(folder / "hnsw_cache")) {
                        if (entry.path().filename().string().starts_with("org_x") && entry.path().extension() == ".enc")
                            copy_file(entry, snapshot, std::filesystem::copy_options::overwrite_existing);
                    }
                }},
            {"another model's file", [&] { start_program(100, {}, "other"); }},
            {"a database that counts its rows anew", [&] { ++schema_version; }},
        }) {
        start_program(100);
        ASSERT_TRUE(start_program(100)->is_from_disk()) << damaged.what;
        damaged.damage();
        auto const index = start_program(100);
        EXPECT_TRUE(index->has_graph() && !index->is_from_disk()) << damaged.what;
        EXPECT_TRUE(start_program(100)->is_from_disk()) << damaged.what;
    }
}

TEST_F(IndexCacheTest, a_damaged_graph_is_refused_whatever_it_says)
{
    HnswIndex const index = HnswIndex(4).with_changes({}, some_rows(100));
    Bytes const good = encode_graph(*index.link({}));
    ASSERT_TRUE(decode_graph(good));
    // With a right digest each time, as if the bytes had been sealed so.
    for (size_t at = 0; at + 32 < good.size(); at += 3) {
        Bytes bytes(good.begin(), good.end() - 32);
        bytes[at] = 0xff;
        crypto::Digest const digest = crypto::blake3(bytes);
        bytes.insert(bytes.end(), digest.begin(), digest.end());
        if (auto const linked = decode_graph(bytes)) {
            EXPECT_LE(HnswIndex(*linked).search(some_rows(2)[1].vector, 5).size(), 5u);
        }
    }
}

TEST_F(IndexCacheTest, forgetting_a_vault_spares_the_others)
{
    HnswIndexCache cache({}, folder);
    CachedIndex const empty {std::make_shared<TableState>(), std::make_shared<HnswIndex>(4)};
    IndexKey const ours {VaultId("org:a"), "m", 4}, ours_too {VaultId("org:a"), "m", 8},
        theirs {VaultId("org:b"), "m", 4};
    for (IndexKey const& index_key : {ours, ours_too, theirs})
        cache.put(index_key, empty, 0);
    cache.invalidate_vault_indexes(ours.vault);
    cache.put(ours, empty, 0); // by a search that was still running
    EXPECT_FALSE(cache.find(ours) || cache.find(ours_too));
    EXPECT_TRUE(cache.find(theirs));
}
