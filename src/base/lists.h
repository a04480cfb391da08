#pragma once

#include <algorithm>
#include <initializer_list>
#include <ranges>
#include <string_view>
#include <utility>
#include <vector>

namespace vembra {

// The list may also be given between braces, when it holds texts.
template <typename List = std::initializer_list<std::string_view>> bool is_one_of(auto const& value, List const& list)
{
    return std::ranges::find(list, value) != std::ranges::end(list);
}

// Keeps each value once, in the order in which they came.
template <typename T> void add_new(std::vector<T>& list, auto&& value)
{
    if (!is_one_of(value, list))
        list.emplace_back(std::forward<decltype(value)>(value));
}

} // namespace vembra
