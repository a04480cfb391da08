#pragma once

#include <string>
#include <string_view>
#include <vector>

// What a question quotes is searched for as it stands.
namespace vembra::storage {

// What stands in quotation marks, trimmed, and the text around it. An apostrophe inside a word quotes nothing.
struct QuotedText {
    std::vector<std::string> phrases;
    std::string rest;
};
QuotedText split_quoted_phrases(std::string_view);

// The first quoted phrase, or the whole question.
std::string query_focus_phrase(std::string_view question);

} // namespace vembra::storage
