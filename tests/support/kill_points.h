#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

namespace vembra::test {

// Where to kill a program whose changes to the disk these are (killed_on_the_way.h): at every one, but of a long run of
// writes only at some.
inline std::vector<size_t> kill_points(std::string_view changes)
{
    constexpr size_t STEP_IN_RUN = 50;
    std::vector<size_t> points;
    for (size_t i = 0; i < changes.size(); ++i) {
        if (changes[i] != 'w' || i == 0 || changes[i - 1] != 'w' || i % STEP_IN_RUN == 0)
            points.push_back(i + 1);
    }
    return points;
}

} // namespace vembra::test
