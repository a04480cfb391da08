#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::xlsx {

// The same for the workbooks of Excel 5 to 2003: the stream "Workbook" or "Book" of a compound file. Nothing when it
// holds no readable cells.
Sections extract_xls(ByteView workbook);

} // namespace vembra::ingestor::extractors::xlsx
