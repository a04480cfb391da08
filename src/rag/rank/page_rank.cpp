#include "rag/rank/page_rank.h"

#include <map>

namespace vembra::rag {

uint32_t KgGraph::place_of(std::string const& id)
{
    auto const [place, is_new] = m_index.try_emplace(id, uint32_t(m_places.size()));
    if (is_new)
        m_places.push_back(id);
    return place->second;
}

KgGraph::KgGraph(std::span<records::KgEntity const> entities, std::span<records::KgRelation const> relations)
{
    for (records::KgEntity const& entity : entities)
        place_of(entity.entity_id);
    std::vector<std::map<uint32_t, float>> ways;
    for (records::KgRelation const& relation : relations) {
        uint32_t const source = place_of(relation.source_id);
        uint32_t const target = place_of(relation.target_id);
        ways.resize(m_places.size());
        if (!(relation.weight > 0))
            continue;
        ways[source][target] += relation.weight;
        if (source != target)
            ways[target][source] += relation.weight;
    }
    ways.resize(m_places.size());
    for (std::map<uint32_t, float> const& from : ways) {
        float sum = 0;
        for (auto const& [target, weight] : from)
            sum += weight;
        for (auto const& [target, weight] : from) {
            m_targets.push_back(target);
            m_weights.push_back(weight / sum);
        }
        m_offsets.push_back(m_targets.size());
    }
}

std::vector<float> KgGraph::personalized_pagerank(std::span<std::string const> seeds) const
{
    constexpr int ITERATIONS = 10;
    constexpr float GOES_ON = 0.85F;
    constexpr float GOES_BACK = 1 - GOES_ON;
    std::vector<uint32_t> starts;
    for (std::string const& seed : seeds) {
        if (auto const found = m_index.find(seed); found != m_index.end())
            starts.push_back(found->second);
    }
    std::vector<float> scores(m_places.size());
    if (starts.empty())
        return scores;
    auto const count = float(starts.size());
    for (uint32_t start : starts)
        scores[start] += 1 / count;
    for (int i = 0; i < ITERATIONS; ++i) {
        std::vector<float> next(scores.size());
        float stuck = 0; // where no way leads on
        for (size_t place = 0; place < scores.size(); ++place) {
            if (m_offsets[place] == m_offsets[place + 1])
                stuck += scores[place];
            for (size_t way = m_offsets[place]; way < m_offsets[place + 1]; ++way)
                next[m_targets[way]] += m_weights[way] * (scores[place] * GOES_ON);
        }
        float const back = (stuck * GOES_ON + GOES_BACK) / count;
        for (uint32_t start : starts)
            next[start] += back;
        scores = std::move(next);
    }
    return scores;
}

} // namespace vembra::rag
