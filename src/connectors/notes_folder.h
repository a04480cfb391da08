#pragma once

#include "base/result.h"
#include "records/vault_id.h"

#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::ingestor {
class Ingestor;
}
namespace vembra::storage {
class Storage;
}

// Notes that lie as files in a folder of this machine, as Obsidian keeps them. They are documents like all files, so
// one that was also opened elsewhere is stored once.
namespace vembra::connectors {

// Stores the notes that are new or changed, and erases those whose files are gone. Gives the number of both.
Result<uint64_t> fetch_notes(
    storage::Storage&, ingestor::Ingestor&, VaultId const&, std::string_view folder, std::stop_token = {});

// Identifiers of the notes that are stored from there.
Result<std::vector<std::string>> list_notes(storage::Storage&, VaultId const&, std::string_view folder);

} // namespace vembra::connectors
