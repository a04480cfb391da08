#pragma once

#include "base/text.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace vembra::storage {

// The records that mention the most of the lower-cased words, then those that weigh most; at least 1 and at most 50.
// Those that mention none stay out, unless there are no words or `keep_all` is set.
template <typename Record, typename TextOf, typename WeightOf>
std::vector<Record> best_matches(std::vector<Record> candidates, std::vector<std::string> const& words, size_t wanted,
    TextOf const& text_of, WeightOf const& weight_of, bool keep_all = false)
{
    std::vector<std::pair<ptrdiff_t, Record>> found;
    for (Record& record : candidates) {
        std::string const text = text::ascii_lower(text::join(text_of(record), " "));
        auto const matches =
            std::ranges::count_if(words, [&](std::string const& word) { return text::contains(text, word); });
        if (matches || words.empty() || keep_all)
            found.emplace_back(matches, std::move(record));
    }
    std::ranges::stable_sort(found, [&](auto const& a, auto const& b) {
        return std::pair(a.first, weight_of(a.second)) > std::pair(b.first, weight_of(b.second));
    });
    found.resize(std::min(found.size(), std::clamp<size_t>(wanted, 1, 50)));
    std::vector<Record> best;
    for (auto& [matches, record] : found)
        best.push_back(std::move(record));
    return best;
}

} // namespace vembra::storage
