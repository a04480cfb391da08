#pragma once

#include <algorithm>
#include <initializer_list>
#include <ranges>
#include <string_view>
#include <utility>
#include <vector>

namespace vembra {

template <std::ranges::range List> bool is_one_of(auto const& value, List const& list)
{
    return std::ranges::find(list, value) != std::ranges::end(list);
}
inline bool is_one_of(std::string_view word, std::initializer_list<std::string_view> words)
{
    return std::ranges::find(words, word) != words.end();
}

// Keeps each value once, in the order in which they came.
template <typename T> void add_new(std::vector<T>& list, auto&& value)
{
    if (!is_one_of(value, list))
        list.emplace_back(std::forward<decltype(value)>(value));
}

} // namespace vembra
