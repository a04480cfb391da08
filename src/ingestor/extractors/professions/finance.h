#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::finance {

// Bank statements (OFX, QIF, MT940, camt) as tables of what was paid, and annual reports (XBRL) with their figures. Of
// account numbers only the end can be shown.
Sections extract_financial_document(ByteView, bool masks_accounts);

} // namespace vembra::ingestor::extractors::finance
