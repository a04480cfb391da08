#pragma once

#include <string>
#include <string_view>

namespace vembra::rules {

// Puts blanks where words seem to have lost them: "results.The", "HTMLParser", "2021Annual", "Fromthe".
std::string insert_missing_blanks(std::string_view);

// Takes out blanks that cut a word, "Java Script", and gives back lost ligatures, "e ort". The text's words are parted
// by single blanks.
std::string join_cut_words(std::string_view);

} // namespace vembra::rules
