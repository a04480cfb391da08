#include "rag/rank/page_rank.h"

#include <algorithm>
#include <unordered_map>

namespace vembra::rag {

std::vector<std::pair<float, std::string>> personalized_pagerank(
    std::span<std::string const> seeds, std::span<records::KgRelation const> relations)
{
    constexpr int ITERATIONS = 10;
    constexpr float GOES_ON = 0.85F;
    constexpr float GOES_BACK = 1 - GOES_ON;
    struct Way {
        size_t from;
        size_t to;
        float weight;
    };
    std::vector<std::string> places;
    std::unordered_map<std::string, size_t> index;
    auto const place_of = [&](std::string const& id) {
        auto const [place, is_new] = index.try_emplace(id, places.size());
        if (is_new)
            places.push_back(id);
        return place->second;
    };
    std::vector<size_t> starts;
    for (std::string const& seed : seeds)
        starts.push_back(place_of(seed));
    std::vector<Way> ways;
    for (records::KgRelation const& relation : relations) {
        size_t const source = place_of(relation.source_id);
        size_t const target = place_of(relation.target_id);
        if (relation.weight > 0)
            ways.push_back({source, target, relation.weight});
        if (relation.weight > 0 && source != target)
            ways.push_back({target, source, relation.weight});
    }
    std::vector<float> leaving(places.size());
    for (Way const& way : ways)
        leaving[way.from] += way.weight;

    std::vector<float> scores(places.size());
    for (size_t start : starts)
        scores[start] += 1 / float(starts.size());
    for (int i = 0; i < ITERATIONS; ++i) {
        std::vector<float> next(places.size());
        for (Way const& way : ways)
            next[way.to] += way.weight / leaving[way.from] * scores[way.from] * GOES_ON;
        float back = GOES_BACK;
        for (size_t place = 0; place < places.size(); ++place)
            back += leaving[place] > 0 ? 0 : scores[place] * GOES_ON; // no way leads on
        for (size_t start : starts)
            next[start] += back / float(starts.size());
        scores = std::move(next);
    }
    std::vector<std::pair<float, std::string>> visited;
    for (size_t place = 0; place < places.size(); ++place)
        visited.emplace_back(scores[place], places[place]);
    std::ranges::stable_sort(visited, std::greater(), &std::pair<float, std::string>::first);
    return visited;
}

} // namespace vembra::rag
