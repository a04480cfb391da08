#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor::extractors::markup {

// LaTeX, reStructuredText, AsciiDoc and Org: their titles become headings, what is for the typesetter goes.
Sections extract_rich_markup(ByteView, std::string_view path);

} // namespace vembra::ingestor::extractors::markup
