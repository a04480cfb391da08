#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

#include <optional>
#include <string_view>
#include <utility>

namespace vembra::ingestor::extractors::xlsx {

// An Excel workbook: each sheet's rows as lines "a | b | c", 35 to a section under the header row, then all comments.
Extraction extract_xlsx(ByteView);

// The lines of a sheet as sections that each begin with its first line. `text_bytes_left` ends the repeating.
void add_sheet_sections(
    Sections&, std::string const& name, std::vector<std::string> const& lines, size_t& text_bytes_left);

std::optional<std::pair<size_t, size_t>> parse_cell_ref(std::string_view); // "B3" is row 2, column 1
std::optional<size_t> column_index(std::string_view); // "B" is 1; at most 255

} // namespace vembra::ingestor::extractors::xlsx
