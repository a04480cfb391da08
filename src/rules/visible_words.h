#pragma once

#include <string>
#include <string_view>

namespace vembra::rules {

// A text as people compare it: whatever its capitals, accents and widths, and however its words are joined, so that
// "tax return" is in "Tax_Return-2026.pdf".
std::string visible_words(std::string_view text);

// Arabic and Hebrew write "the" as a part of the word.
std::string without_articles(std::string_view visible_words);

} // namespace vembra::rules
