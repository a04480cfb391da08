#pragma once

#include "vector/hnsw_graph.h"

namespace vembra::vector {

// Adds vectors to a graph one after the other, and takes some out. The same vectors in the same order always give the
// same graph, also when it was laid aside in between.
class HnswBuilder {
public:
    HnswBuilder(HnswGraph, size_t expected_nodes);

    void insert(Int8View vector); // of the graph's length
    void remove(std::vector<bool> const& gone); // by node; the others move up
    HnswGraph finish() && { return std::move(m_graph); }

private:
    size_t random_level();
    Near descend(HnswGraph::Query const&, size_t to_layer) const;
    std::vector<Near> choose_neighbours(std::vector<Near> const& nearest, size_t most) const;
    void connect(uint32_t node, size_t layer, std::vector<Near> const& nearest);
    std::vector<Near> neighbours_without(std::vector<bool> const& gone, uint32_t node, size_t layer) const;

    HnswGraph m_graph;
    uint64_t m_random = 0x9E3779B97F4A7C15;
};

} // namespace vembra::vector
