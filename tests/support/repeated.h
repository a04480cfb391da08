#pragma once

#include <string>
#include <string_view>

namespace vembra::test {

inline std::string repeated(std::string_view text, size_t count)
{
    std::string result;
    while (count--)
        result += text;
    return result;
}

} // namespace vembra::test
