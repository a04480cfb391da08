#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"
#include "records/documents.h"

#include <string>
#include <string_view>

namespace vembra::ingestor {

// Reads a document's text with the reader of its kind. `strict` is the vault's rule for personal data; some readers
// leave out more under it.
Extraction extract_by_kind(records::DocumentSourceKind, ByteView file, std::string_view path, bool strict);

// Which reader that is, and its version: "epub 2". It is stored with what was read, so that a document is read again
// once its reader has learnt something.
std::string reader_of(records::DocumentSourceKind, ByteView file, std::string_view path);

} // namespace vembra::ingestor
