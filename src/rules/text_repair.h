#pragma once

#include <string>
#include <string_view>

// Text out of PDF files and recognised images has damage of its own: words cut at line ends, lost blanks and ligatures,
// invisible characters.
namespace vembra::rules {

// One line of text with everything mended that can be guessed. For text whose blanks can't be trusted.
std::string repair_extracted_text(std::string_view);

// Paragraphs, parted by empty lines, become one line each; rows of a Markdown table stay as they are. Where the places
// of the letters told where the blanks are, guessing more would only cut names like "getElementById".
enum class Blanks { Known, Guessed };
std::string reflow_paragraphs(std::string_view, Blanks);

std::string dehyphenate_lines(std::string_view);

// Whether nearly all of a text stands in words too long to be any. Single ones are names in a program or German.
bool is_run_together_text(std::string_view);
std::string respace_run_together_text(std::string_view);

bool looks_like_text(std::string_view);

} // namespace vembra::rules
