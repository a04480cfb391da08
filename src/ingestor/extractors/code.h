#pragma once

#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor {

// Source code cut into sections of whole lines: along its top-level definitions where its language has a grammar, else
// into overlapping windows of about 50 lines. Headings tell lines and names: "Lines 12–40 (parse_config)".
Sections chunk_source_text(std::string_view code, std::string_view path);

} // namespace vembra::ingestor
