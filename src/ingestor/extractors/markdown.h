#pragma once

#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor::extractors::markdown {

// Cuts text with Markdown headings along them into sections of about 1,000 bytes. Each begins with the path of headings
// above it; tables and fenced code stay whole.
Sections extract_markdown(std::string_view);

} // namespace vembra::ingestor::extractors::markdown
