#pragma once

#include "records/app_category.h"
#include "records/embedding_target_kind.h"
#include "vector/hnsw_graph.h"

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace vembra::vector {

// What a search may filter by, and how its owner finds the rest again. A row that was written anew is another object.
struct SessionEmbeddingRow {
    int64_t row_id = 0; // the database's own number
    int64_t created_at_ms = 0;
    std::string target_id;
    records::EmbeddingTargetKind target_kind = records::EmbeddingTargetKind::Session;
    std::optional<std::string> project_name;
    std::optional<std::string> git_branch;
    std::string app_name;
    records::AppCategory app_category = records::AppCategory::General;
    int64_t start_time = 0;
};
using RowPointer = std::shared_ptr<SessionEmbeddingRow const>;

// A graph and the row that each of its nodes stands for; empty where that one is gone.
struct LinkedRows {
    std::shared_ptr<HnswGraph const> graph;
    std::vector<RowPointer> rows;
    size_t gone = 0;
    bool from_disk = false;
};

// All vectors of one vault, one model and one length. Most of them are linked in a graph. The others, written since the
// graph was made, are loose: they are compared one by one, so that a new row is found at once and no question waits for
// a graph. An index never changes; a changed table gives a new one that shares the graph.
class HnswIndex {
public:
    explicit HnswIndex(size_t dims);
    explicit HnswIndex(LinkedRows);

    size_t dims() const { return m_loose.dims(); }
    size_t size() const;
    bool is_from_disk() const { return m_linked->from_disk; } // its graph was made in another run of the program
    bool has_graph() const { return m_linked->graph && m_linked->graph->node_count(); }

    struct Hit {
        RowPointer row;
        float score; // cosine
    };
    using Accept = std::function<bool(SessionEmbeddingRow const&)>;
    // The best rows, the nearest first, then the newest; only those that `accept` takes, when it is given.
    std::vector<Hit> search(Int8View query, size_t count, Accept const& accept = {}) const;

    struct NewRow {
        RowPointer row;
        std::vector<int8_t> vector;
    };
    HnswIndex with_changes(std::vector<int64_t> gone_row_ids, std::vector<NewRow> const& added) const;

    // Whether so many rows are loose that linking them pays. A graph that isn't there yet is worth it from `fewest`
    // rows.
    bool wants_linking(size_t fewest) const;
    bool holds_deleted_rows() const { return m_linked->gone; } // their vectors still lead the way through the graph
    // A graph of all rows, which takes a while; nothing when it was told to stop.
    std::optional<LinkedRows> link(std::stop_token) const;
    // The same rows, linked by a graph as far as it knows them.
    HnswIndex linked_by(LinkedRows) const;

private:
    struct Found {
        float score;
        RowPointer const* row;
    };
    std::vector<Found> search_graph(Int8View query, size_t count, Accept const&) const;

    std::shared_ptr<LinkedRows const> m_linked;
    VectorTable m_loose;
    std::vector<RowPointer> m_loose_rows;
};

} // namespace vembra::vector
