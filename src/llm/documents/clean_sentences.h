#pragma once

#include <string>
#include <string_view>
#include <vector>

// Well-formed sentences out of text that came from noisy documents.
namespace vembra::llm {

// The readable lines, mended, up to about `budget` characters.
std::string prepare_analysis_text(std::string_view text, size_t budget);

// Whether a full stop at the end of a text ends a sentence: "Fig. 3" and "J. Smith" go on, and so does "12.".
bool ends_sentence(std::string_view text);

// Rebuilds paragraphs from lines and gives the sentences worth quoting, in their order.
std::vector<std::string> split_clean_sentences(std::string_view text);

bool is_publisher_boilerplate(std::string_view line); // licences, dates of receipt, addresses

// The first lines that are neither empty nor boilerplate.
std::vector<std::string_view> meaningful_lines(std::string_view text, size_t count);

} // namespace vembra::llm
