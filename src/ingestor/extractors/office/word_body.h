#pragma once

#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor::extractors {

class WordStyles;

// The sections of word/document.xml, and the heading with which it begins as its title.
Extraction extract_word_body(std::string_view xml, WordStyles&);

// Elements that hold no text of the document as it reads now.
bool is_left_out(std::string_view element);
// What an element inside a run of text stands for: "\n" for "w:br". Empty for most.
std::string_view text_of_mark(std::string_view element);

} // namespace vembra::ingestor::extractors
