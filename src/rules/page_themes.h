#pragma once

#include <array>
#include <string_view>

namespace vembra::rules {

// What a sign tells: what a text is about, that it is somebody's own, how it is written, and that it is for everybody
// or for work.
enum Side : size_t { Money, Health, Somebody, Messages, Article, Address, Everybody, SIDES };
using Points = std::array<int, SIDES>;

// By the words of page_words.h. Takes a text in the form of spelled_alike.h; each theme counts for little.
Points points_of_themes(std::string_view text);

} // namespace vembra::rules
