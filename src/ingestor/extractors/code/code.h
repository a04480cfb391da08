#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <string_view>

namespace vembra::ingestor::extractors::code {

// Source code cut into sections of whole lines: along its top-level definitions where its language has a grammar, else
// into overlapping windows of about 50 lines. Headings tell lines and names: "Lines 12–40 (parse_config)".
Sections chunk_source_code(ByteView file, std::string_view path);
Sections chunk_source_text(std::string_view code, std::string_view path); // text without secrets

} // namespace vembra::ingestor::extractors::code
