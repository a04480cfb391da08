#pragma once

#include "records/projects.h"
#include "storage/storage.h"

namespace vembra::storage {

// Stores what was worked out about a project, beside the project itself, and tells other devices of it. A project keeps
// the identifier under which it was first stored.
Result<void> store_project_intelligence(Storage&, VaultId const&, records::ProjectIntelligenceRecord);

} // namespace vembra::storage
