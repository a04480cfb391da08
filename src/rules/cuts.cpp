#include "rules/cuts.h"

#include <algorithm>

namespace vembra::rules {

uint32_t apply_cuts(std::vector<Cut> cuts, std::string& text)
{
    if (cuts.empty())
        return 0;
    std::ranges::stable_sort(
        cuts, [](Cut const& a, Cut const& b) { return a.begin != b.begin ? a.begin < b.begin : a.end > b.end; });
    std::string result;
    result.reserve(text.size());
    size_t done = 0;
    uint32_t count = 0;
    for (Cut const& cut : cuts) {
        if (cut.end <= done && count > 0)
            continue;
        if (cut.begin < done) { // the rest of one that began before
            done = cut.end;
            continue;
        }
        result.append(text, done, cut.begin - done);
        result += cut.mark;
        done = cut.end;
        ++count;
    }
    result.append(text, done);
    text = std::move(result);
    return count;
}

} // namespace vembra::rules
