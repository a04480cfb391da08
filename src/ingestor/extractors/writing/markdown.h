#pragma once

#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor::extractors::markdown {

// Cuts text with Markdown headings along them into sections of about 1,000 bytes. Paragraphs, tables and fenced code
// stay whole.
Sections extract_markdown(std::string_view);

// What its front matter and its first heading call it.
std::vector<std::string> titles_in(std::string_view);

} // namespace vembra::ingestor::extractors::markdown
