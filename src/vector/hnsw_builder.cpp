#include "vector/hnsw_builder.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

namespace vembra::vector {

HnswBuilder::HnswBuilder(HnswGraph graph, size_t expected_nodes)
    : m_graph(std::move(graph))
{
    m_graph.reserve(expected_nodes);
    for (size_t node = 0; node < m_graph.node_count(); ++node)
        random_level();
}

// Each layer holds a sixteenth of the nodes of the one below it.
size_t HnswBuilder::random_level()
{
    constexpr double HIGHEST = 16;
    m_random ^= m_random >> 12;
    m_random ^= m_random << 25;
    m_random ^= m_random >> 27;
    double const fraction = double((m_random * 0x2545F4914F6CDD1D) >> 11) * 0x1p-53;
    static double const inverse_log = -1 / std::log(double(HnswGraph::MOST_NEIGHBOURS));
    return size_t(std::min(std::floor(std::log(std::clamp(fraction, 1e-12, 0.999999999999)) * inverse_log), HIGHEST));
}

void HnswBuilder::insert(Int8View vector)
{
    size_t const level = random_level();
    uint32_t const node = m_graph.add(vector, level);
    if (node > 0) {
        HnswGraph::Query const query(vector);
        Near start = descend(query, level);
        for (size_t layer = std::min(level, m_graph.m_max_level) + 1; layer-- > 0;) {
            std::vector<Near> const nearest =
                m_graph.search_layer(query, {&start, 1}, HnswGraph::EF_CONSTRUCTION, layer);
            start = nearest.front();
            connect(node, layer, nearest);
        }
    }
    if (node == 0 || level > m_graph.m_max_level) {
        m_graph.m_max_level = level;
        m_graph.m_entry_point = node;
    }
}

// By exact scores, unlike a search: a bad start here would cost every later search.
Near HnswBuilder::descend(HnswGraph::Query const& query, size_t to_layer) const
{
    Near best {m_graph.m_entry_point, m_graph.score(query, m_graph.m_entry_point)};
    for (size_t layer = m_graph.m_max_level; layer > to_layer; --layer) {
        for (bool moved = true; moved;) {
            moved = false;
            for (uint32_t neighbour : m_graph.neighbours(best.node, layer)) {
                float const score = m_graph.score(query, neighbour);
                if (score > best.score) {
                    best = {neighbour, score};
                    moved = true;
                }
            }
        }
    }
    return best;
}

// A neighbour that is nearer to one already chosen than to the node itself can be reached over that one, so its place
// goes to another direction. Without this, a hundred passages that resemble each other know only themselves, and no
// search that starts elsewhere finds them, nor does one that starts there get away. The near ones that are left take
// the places that are left, but for some that stay free for later ways out.
std::vector<Near> HnswBuilder::choose_neighbours(std::vector<Near> const& nearest, size_t most) const
{
    VectorTable const& vectors = m_graph.m_vectors;
    std::vector<Near> chosen;
    std::vector<Near> left;
    for (Near const& candidate : nearest) {
        if (chosen.size() == most)
            break;
        bool const leads_elsewhere = std::ranges::all_of(chosen,
            [&](Near const& other) { return vectors.score(candidate.node, vectors, other.node) < candidate.score; });
        (leads_elsewhere ? chosen : left).push_back(candidate);
    }
    for (size_t i = 0; i < left.size() && chosen.size() < most * 3 / 4; ++i)
        chosen.push_back(left[i]);
    return chosen;
}

void HnswBuilder::connect(uint32_t node, size_t layer, std::vector<Near> const& nearest)
{
    size_t const most = HnswGraph::most_neighbours(layer);
    VectorTable const& vectors = m_graph.m_vectors;
    std::vector<Near> const chosen = choose_neighbours(nearest, HnswGraph::MOST_NEIGHBOURS);
    m_graph.set_neighbours(node, layer, chosen);

    for (Near const& other : chosen) {
        std::vector<Near> back = {{node, other.score}};
        for (uint32_t neighbour : m_graph.neighbours(other.node, layer))
            back.push_back({neighbour, vectors.score(neighbour, vectors, other.node)});
        std::ranges::stable_sort(back, std::greater(), &Near::score);
        m_graph.set_neighbours(other.node, layer, back.size() > most ? choose_neighbours(back, most) : back);
    }
}

void HnswBuilder::remove(std::vector<bool> const& gone)
{
    HnswGraph left(m_graph.m_vectors.dims());
    left.reserve(m_graph.node_count());
    std::vector<uint32_t> place(m_graph.node_count());
    for (uint32_t node = 0; node < m_graph.node_count(); ++node) {
        if (gone[node])
            continue;
        place[node] = left.add(m_graph.m_vectors[node], m_graph.level(node));
        if (place[node] == 0 || m_graph.level(node) > left.m_max_level) {
            left.m_max_level = m_graph.level(node);
            left.m_entry_point = place[node];
        }
    }
    for (uint32_t node = 0; node < m_graph.node_count(); ++node) {
        for (size_t layer = 0; !gone[node] && layer <= m_graph.level(node); ++layer) {
            std::vector<Near> neighbours = neighbours_without(gone, node, layer);
            for (Near& neighbour : neighbours)
                neighbour.node = place[neighbour.node];
            left.set_neighbours(place[node], layer, neighbours);
        }
    }
    m_graph = std::move(left);
}

// What a node could reach over the ones that go, it reaches directly from now on.
std::vector<Near> HnswBuilder::neighbours_without(std::vector<bool> const& gone, uint32_t node, size_t layer) const
{
    VectorTable const& vectors = m_graph.m_vectors;
    std::span<uint32_t const> const neighbours = m_graph.neighbours(node, layer);
    std::vector<uint32_t> met(neighbours.begin(), neighbours.end());
    std::unordered_set<uint32_t> known {node};
    known.insert(met.begin(), met.end());
    std::vector<Near> reached;
    for (size_t i = 0; i < met.size() && reached.size() < HnswGraph::EF_CONSTRUCTION; ++i) {
        if (!gone[met[i]]) {
            reached.push_back({met[i], vectors.score(met[i], vectors, node)});
            continue;
        }
        for (uint32_t next : m_graph.neighbours(met[i], layer)) {
            if (known.insert(next).second)
                met.push_back(next);
        }
    }
    std::ranges::stable_sort(reached, std::greater(), &Near::score);
    size_t const most = HnswGraph::most_neighbours(layer);
    return reached.size() > most ? choose_neighbours(reached, most) : reached;
}

} // namespace vembra::vector
