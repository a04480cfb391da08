#pragma once

#include "records/graph.h"

#include <cstdint>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace vembra::rag {

// What the user's work is about, as places and the ways between them. The ways from one place weigh 1 together.
class KgGraph {
public:
    KgGraph() = default;
    KgGraph(std::span<records::KgEntity const>, std::span<records::KgRelation const>);

    std::vector<std::string> const& places() const { return m_places; }
    // How often each place is come by on walks that begin at the seeds, and go back there now and then. A seed that is
    // named twice counts twice.
    std::vector<float> personalized_pagerank(std::span<std::string const> seeds) const;

private:
    uint32_t place_of(std::string const& id);

    std::vector<std::string> m_places;
    std::unordered_map<std::string, uint32_t> m_index;
    std::vector<size_t> m_offsets {0}; // of each place's ways, and their end
    std::vector<uint32_t> m_targets;
    std::vector<float> m_weights;
};

} // namespace vembra::rag
