#pragma once

#include "storage/documents/documents.h"

namespace vembra::storage {

// Passages of one vault, within a write of it.
Result<void> write_document_chunks(Connection&, ColumnCipher const&, std::vector<DocumentChunkV2> const&);

} // namespace vembra::storage
