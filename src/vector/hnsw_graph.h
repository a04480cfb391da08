#pragma once

#include "vector/vector_table.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vembra::vector {

struct LinkedRows;

struct Near {
    uint32_t node;
    float score; // cosine
};

// A hierarchical navigable small-world graph: each vector knows some near ones, and a few vectors also stand on higher,
// sparser layers that lead a search quickly to the right region. HnswBuilder makes it; from then on any number of
// threads may search it.
class HnswGraph {
public:
    static constexpr size_t MOST_NEIGHBOURS = 16; // on the layers above the lowest
    static constexpr size_t MOST_NEIGHBOURS_BELOW = 32; // on the lowest
    static constexpr size_t EF_CONSTRUCTION = 128; // candidates held while a vector is added
    static constexpr size_t EF_SEARCH = 64; // and, at least, while searching
    static constexpr size_t most_neighbours(size_t layer) { return layer ? MOST_NEIGHBOURS : MOST_NEIGHBOURS_BELOW; }

    explicit HnswGraph(size_t dims);

    VectorTable const& vectors() const { return m_vectors; }
    size_t node_count() const { return m_levels.size(); }
    size_t max_level() const { return m_max_level; }
    uint32_t entry_point() const { return m_entry_point; } // 0 while there is no node
    size_t level(uint32_t node) const { return m_levels[node]; }
    std::span<uint32_t const> neighbours(uint32_t node, size_t layer) const;

    // A vector on its way through the graph.
    struct Query {
        explicit Query(Int8View);
        VectorTable vector;
        std::vector<uint64_t> sign_code;
    };
    float score(Query const& query, uint32_t node) const { return m_vectors.score(node, query.vector, 0); }
    // The nodes from which to search the lowest layer. There are several, so that one wrong turn on the way down, where
    // mostly signs are compared, doesn't end in the wrong region.
    std::vector<Near> descend(Query const&) const;
    // The best `ef` nodes that can be reached on a layer from some starts, the nearest first.
    std::vector<Near> search_layer(Query const&, std::span<Near const> starts, size_t ef, size_t layer) const;

private:
    friend class HnswBuilder;
    friend Result<LinkedRows> decode_graph(ByteView);
    void reserve(size_t nodes);
    uint32_t add(Int8View vector, size_t level);
    void set_neighbours(uint32_t node, size_t layer, std::vector<Near> const&);
    float sign_similarity(Query const&, uint32_t node) const;
    size_t upper_list(uint32_t node, size_t layer) const { return m_first_upper_list[node] + layer - 1; }

    VectorTable m_vectors;
    std::vector<uint64_t> m_sign_codes;
    std::vector<uint8_t> m_levels;
    size_t m_max_level = 0;
    uint32_t m_entry_point = 0;

    // Lists of equal room: on the lowest layer one for each node; above it, a node has as many in a row as its level.
    std::vector<uint32_t> m_lowest;
    std::vector<uint8_t> m_lowest_counts;
    std::vector<uint32_t> m_upper;
    std::vector<uint8_t> m_upper_counts;
    std::vector<uint32_t> m_first_upper_list;
};

} // namespace vembra::vector
