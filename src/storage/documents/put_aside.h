#pragma once

#include "storage/documents/documents.h"

namespace vembra::storage {

// What may be the user's or their organisation's lies in a vault of its own in the personal database. No search looks
// there, until the user says whose it is.
VaultId const& put_aside();

Result<std::vector<DocumentArtifact>> list_put_aside(Storage&); // the most recently used first

// It is the user's: it becomes a part of the personal memory. False when it isn't there any more.
Result<bool> keep_put_aside(Storage&, std::string_view artifact_id);

} // namespace vembra::storage
