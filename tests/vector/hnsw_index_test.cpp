#include "vector/hnsw_index.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <set>

using namespace vembra;
using namespace vembra::vector;

namespace {

constexpr size_t DIMS = 64;

// Vectors in tight groups, as passages on one subject are.
struct Clusters {
    explicit Clusters(size_t count)
    {
        for (size_t i = 0; i < count; ++i)
            centres.push_back(around(std::vector<float>(DIMS), 1));
    }
    std::vector<float> around(std::vector<float> centre, float spread)
    {
        for (float& x : centre)
            x += spread * normal(random);
        return centre;
    }
    std::vector<int8_t> next()
    {
        return quantize_int8(around(centres[random() % centres.size()], 0.3f)).value().values;
    }

    std::mt19937 random {5};
    std::normal_distribution<float> normal;
    std::vector<std::vector<float>> centres;
};

std::vector<HnswIndex::NewRow> rows_of(Clusters& clusters, int64_t first_id, size_t count)
{
    std::vector<HnswIndex::NewRow> rows;
    for (int64_t id = first_id; id < first_id + int64_t(count); ++id) {
        SessionEmbeddingRow row {.row_id = id, .target_id = std::to_string(id), .start_time = id};
        row.project_name = id % 100 ? "usual" : "rare";
        rows.push_back({std::make_shared<SessionEmbeddingRow const>(std::move(row)), clusters.next()});
    }
    return rows;
}

HnswIndex linked(HnswIndex const& index)
{
    return index.linked_by(*index.link({}));
}

std::vector<int64_t> ids(std::vector<HnswIndex::Hit> const& hits)
{
    std::vector<int64_t> result;
    for (HnswIndex::Hit const& hit : hits)
        result.push_back(hit.row->row_id);
    return result;
}

double share_found(HnswIndex const& index, HnswIndex const& exact, Clusters& clusters)
{
    size_t found = 0;
    for (int i = 0; i < 100; ++i) {
        std::vector<int8_t> const query = clusters.next();
        std::vector<int64_t> const hits = ids(index.search(query, 10));
        std::set<int64_t> const truth = [&] {
            auto const best = ids(exact.search(query, 10));
            return std::set<int64_t>(best.begin(), best.end());
        }();
        found += size_t(std::ranges::count_if(hits, [&](int64_t id) { return truth.contains(id); }));
    }
    return double(found) / 1000;
}

} // namespace

TEST(HnswIndex, a_graph_finds_what_comparing_all_vectors_finds)
{
    Clusters clusters(40);
    HnswIndex const exact = HnswIndex(DIMS).with_changes({}, rows_of(clusters, 1, 4000));
    HnswIndex const index = linked(exact);
    ASSERT_TRUE(index.has_graph());
    EXPECT_GE(share_found(index, exact, clusters), 0.97);

    // A filter that few rows pass still gets the best of them.
    std::vector<int8_t> const query = clusters.next();
    auto const rare = [](SessionEmbeddingRow const& row) { return row.project_name == "rare"; };
    EXPECT_EQ(ids(index.search(query, 30, rare)), ids(exact.search(query, 30, rare)));
    EXPECT_TRUE(index.search(query, 5, [](auto const&) { return false; }).empty());
    EXPECT_EQ(index.search(query, 5000).size(), 4000u);
}

TEST(HnswIndex, changes_are_seen_at_once_and_linked_later)
{
    Clusters clusters(20);
    HnswIndex const first = linked(HnswIndex(DIMS).with_changes({}, rows_of(clusters, 1, 1000)));
    std::vector<HnswIndex::NewRow> const added = rows_of(clusters, 1001, 200);
    HnswIndex const changed = first.with_changes({7, 8}, added);
    EXPECT_EQ(changed.size(), 1198u);
    EXPECT_EQ(changed.search(added[5].vector, 1).at(0).row, added[5].row);
    std::vector<int64_t> const all = ids(changed.search(clusters.next(), 2000));
    EXPECT_EQ(all.size(), 1198u);
    EXPECT_FALSE(std::ranges::count(all, 7));

    EXPECT_TRUE(changed.wants_linking(64));
    HnswIndex const again = linked(changed);
    EXPECT_FALSE(again.wants_linking(64));
    EXPECT_EQ(again.size(), 1198u);
    EXPECT_GE(share_found(again, changed, clusters), 0.97);
}

TEST(HnswIndex, deleted_rows_leave_no_gap_in_the_graph)
{
    Clusters clusters(40);
    HnswIndex exact = HnswIndex(DIMS).with_changes({}, rows_of(clusters, 1, 4000));
    HnswIndex index = linked(exact);
    for (int round = 0; round < 10; ++round) { // each time what is near to one another
        std::vector<int64_t> const deleted = ids(exact.search(clusters.next(), exact.size() / 5));
        exact = exact.with_changes(deleted, {});
        index = index.with_changes(deleted, {});
        EXPECT_TRUE(index.holds_deleted_rows());
        index = linked(index);
        EXPECT_FALSE(index.holds_deleted_rows());
    }
    EXPECT_EQ(index.size(), exact.size());
    EXPECT_GE(share_found(index, exact, clusters), 0.97);
}

TEST(HnswIndex, equal_scores_put_the_newest_first)
{
    std::vector<HnswIndex::NewRow> rows;
    for (int64_t id : {1, 3, 2}) {
        SessionEmbeddingRow row {.row_id = id, .target_id = "t", .start_time = id};
        rows.push_back({std::make_shared<SessionEmbeddingRow const>(row), {1, 2, 3}});
    }
    HnswIndex const index = HnswIndex(3).with_changes({}, rows);
    EXPECT_EQ(ids(index.search(std::vector<int8_t> {3, 2, 1}, 2)), (std::vector<int64_t> {3, 2}));
    EXPECT_TRUE(index.search(std::vector<int8_t> {1, 2}, 2).empty());
}

TEST(HnswIndex, many_equal_vectors_are_no_dead_end)
{
    // The first ones, from where every search starts, are all the same.
    Clusters clusters(20);
    std::vector<HnswIndex::NewRow> rows = rows_of(clusters, 1, 1000);
    for (size_t i = 0; i < 300; ++i)
        rows[i].vector = rows[0].vector;
    HnswIndex const index = linked(HnswIndex(DIMS).with_changes({}, rows));
    EXPECT_GT(index.search(rows[0].vector, 10).back().score, 0.999f);
    for (size_t i = 300; i < 1000; i += 50)
        EXPECT_EQ(index.search(rows[i].vector, 1).at(0).row->row_id, rows[i].row->row_id);
}
