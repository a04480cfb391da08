#pragma once

#include "records/documents.h"
#include "storage/storage.h"

#include <optional>

namespace vembra::storage {

// The one that was stored last, whichever program did that. It costs as much with ten documents as with a million.
Result<std::optional<records::DocumentArtifact>> newest_document(Storage&, VaultId const&);

} // namespace vembra::storage
