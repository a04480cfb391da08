#include "vector/hnsw_graph.h"

#include <algorithm>
#include <array>
#include <bit>

namespace vembra::vector {

// One bit a dimension, set where the vector isn't negative.
static void append_sign_code(std::vector<uint64_t>& codes, Int8View vector)
{
    for (; !vector.empty(); vector = vector.subspan(std::min<size_t>(64, vector.size()))) {
        uint64_t word = 0;
        for (size_t i = 0; i < 64 && i < vector.size(); ++i)
            word |= uint64_t(vector[i] >= 0) << i;
        codes.push_back(word);
    }
}

HnswGraph::HnswGraph(size_t dims)
    : m_vectors(dims)
{
}

HnswGraph::Query::Query(Int8View values)
    : vector(values.size(), values)
{
    append_sign_code(sign_code, values);
}

void HnswGraph::reserve(size_t nodes)
{
    m_vectors.reserve(nodes);
    m_levels.reserve(nodes);
    m_lowest.reserve(nodes * MOST_NEIGHBOURS_BELOW);
}

uint32_t HnswGraph::add(Int8View vector, size_t level)
{
    auto const node = uint32_t(node_count());
    m_vectors.add(vector);
    append_sign_code(m_sign_codes, vector);
    m_levels.push_back(uint8_t(level));
    m_lowest.resize(m_lowest.size() + MOST_NEIGHBOURS_BELOW);
    m_lowest_counts.push_back(0);
    m_first_upper_list.push_back(uint32_t(m_upper_counts.size()));
    m_upper.resize(m_upper.size() + level * MOST_NEIGHBOURS);
    m_upper_counts.resize(m_upper_counts.size() + level);
    return node;
}

std::span<uint32_t const> HnswGraph::neighbours(uint32_t node, size_t layer) const
{
    if (layer == 0)
        return {&m_lowest[node * MOST_NEIGHBOURS_BELOW], m_lowest_counts[node]};
    if (layer > m_levels[node])
        return {};
    size_t const list = upper_list(node, layer);
    return {&m_upper[list * MOST_NEIGHBOURS], m_upper_counts[list]};
}

void HnswGraph::set_neighbours(uint32_t node, size_t layer, std::vector<Near> const& chosen)
{
    size_t const list = layer ? upper_list(node, layer) : node;
    uint32_t* place = (layer ? m_upper : m_lowest).data() + list * most_neighbours(layer);
    (layer ? m_upper_counts : m_lowest_counts)[list] = uint8_t(chosen.size());
    for (Near const& neighbour : chosen)
        *place++ = neighbour.node;
}

float HnswGraph::sign_similarity(Query const& query, uint32_t node) const
{
    size_t const words = query.sign_code.size();
    int different = 0;
    for (size_t word = 0; word < words; ++word)
        different += std::popcount(m_sign_codes[node * words + word] ^ query.sign_code[word]);
    return 1 - 2 * float(different) / float(m_vectors.dims());
}

std::vector<Near> HnswGraph::descend(Query const& query) const
{
    uint32_t best = m_entry_point;
    float best_score = sign_similarity(query, best);
    for (size_t layer = m_max_level; layer > 1; --layer) {
        for (bool moved = true; moved;) {
            moved = false;
            for (uint32_t neighbour : neighbours(best, layer)) {
                float const score = sign_similarity(query, neighbour);
                if (score > best_score) {
                    best = neighbour;
                    best_score = score;
                    moved = true;
                }
            }
        }
    }
    constexpr size_t STARTS = 4;
    Near const start {best, score(query, best)};
    return m_max_level ? search_layer(query, {&start, 1}, STARTS, 1) : std::vector {start};
}

namespace {

// Which nodes a search has met. Each thread keeps one for all its searches; a new search only takes a new number.
class Visited {
public:
    static Visited& start(size_t nodes)
    {
        thread_local Visited visited;
        if (visited.m_marks.size() < nodes || ++visited.m_search == 0) {
            visited.m_marks.assign(std::max(nodes, visited.m_marks.size()), 0);
            visited.m_search = 1;
        }
        return visited;
    }
    bool meet(uint32_t node) { return std::exchange(m_marks[node], m_search) != m_search; }

private:
    std::vector<uint32_t> m_marks;
    uint32_t m_search = 0;
};

// Score and node in one number that sorts like them: the greater score is better, then the smaller node.
class Ranked {
public:
    Ranked(float score, uint32_t node)
    {
        auto const bits = std::bit_cast<uint32_t>(score);
        uint32_t const ordered = bits >> 31 ? ~bits : bits | 0x80000000;
        m_key = uint64_t(ordered) << 32 | uint32_t(~node);
    }
    uint32_t node() const { return uint32_t(~m_key); }
    float score() const
    {
        auto const ordered = uint32_t(m_key >> 32);
        return std::bit_cast<float>(ordered >> 31 ? ordered & 0x7fffffff : ~ordered);
    }
    auto operator<=>(Ranked const&) const = default;

private:
    uint64_t m_key;
};

} // namespace

std::vector<Near> HnswGraph::search_layer(
    Query const& query, std::span<Near const> starts, size_t ef, size_t layer) const
{
    Visited& visited = Visited::start(node_count());
    std::vector<Ranked> candidates; // a heap with the best on top
    std::vector<Ranked> results; // a heap with the worst on top
    results.reserve(ef + 1);
    for (Near const& start : starts.first(std::min(starts.size(), ef))) {
        visited.meet(start.node);
        candidates.emplace_back(start.score, start.node);
    }
    results = candidates;
    std::ranges::make_heap(candidates);
    std::ranges::make_heap(results, std::greater());

    while (!candidates.empty()) {
        std::ranges::pop_heap(candidates);
        Ranked const nearest = candidates.back();
        candidates.pop_back();
        if (results.size() >= ef && nearest.score() < results.front().score())
            break;

        // The memory of all new neighbours is asked for before the first of them is needed.
        std::array<uint32_t, MOST_NEIGHBOURS_BELOW> fresh;
        size_t fresh_count = 0;
        for (uint32_t neighbour : neighbours(nearest.node(), layer)) {
            if (!visited.meet(neighbour))
                continue;
            fresh[fresh_count++] = neighbour;
            m_vectors.prefetch(neighbour);
        }
        for (size_t i = 0; i < fresh_count; ++i) {
            Ranked const met {score(query, fresh[i]), fresh[i]};
            if (results.size() >= ef && met.score() <= results.front().score())
                continue;
            candidates.push_back(met);
            std::ranges::push_heap(candidates);
            results.push_back(met);
            std::ranges::push_heap(results, std::greater());
            if (results.size() > ef) {
                std::ranges::pop_heap(results, std::greater());
                results.pop_back();
            }
        }
    }

    std::ranges::sort(results, std::greater());
    std::vector<Near> found;
    found.reserve(results.size());
    for (Ranked const& result : results)
        found.push_back({result.node(), result.score()});
    return found;
}

} // namespace vembra::vector
