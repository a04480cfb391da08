#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor {

// The text of a PDF file by pages: "Page 3", "Page 4 (Part 2)", or "Page 3 (OCR)" for scanned ones; then its outline,
// its filled form fields and the comments on it.
Extraction extract_pdf(ByteView file);

} // namespace vembra::ingestor
