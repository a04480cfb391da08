#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <string>
#include <string_view>

namespace vembra::ingestor::extractors::csv {

// A table in text, its fields parted by commas, semicolons, tabs or bars, as sections of whole rows under the header
// row: "Rows 1–12".
Sections extract_delimited_text(ByteView);

char detect_delimiter(std::string_view text);
// A cell that a spreadsheet would run as a formula is marked as text.
std::string mark_formula_cell(std::string_view cell);

} // namespace vembra::ingestor::extractors::csv
