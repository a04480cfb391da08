#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"
#include "records/documents.h"

#include <string_view>

namespace vembra::ingestor {

// Reads a document's text with the reader of its kind. `strict` is the vault's rule for personal data; some readers
// leave out more under it.
Extraction extract_by_kind(records::DocumentSourceKind, ByteView file, std::string_view path, bool strict);

} // namespace vembra::ingestor
