#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor {

// The text of a PDF file by pages, those of scanned ones recognised; then its outline, its filled form fields and the
// comments on it.
Extraction extract_pdf(ByteView file);

} // namespace vembra::ingestor
