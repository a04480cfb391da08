#pragma once

#include "storage/databases/database.h"

#include <filesystem>

// A data folder of which something is missing. It must not begin as an empty memory by itself.
namespace vembra::storage {

// The vaults' keys lie in the system database, so that a new one in its place would open nothing of theirs.
Result<void> refuse_to_replace(std::filesystem::path const& system, std::filesystem::path const& personal);

// A missing database is what a first start leaves that was cut short, or a lost vault. The system database knows which.
Result<void> refuse_lost_vault(Connection& system, std::filesystem::path const& personal);
void note_vault(Connection& system);

// What an error says to whoever meets a memory that can't be opened any more.
Error with_advice(Error);

// The user wants to go on without what can't be opened. It stays beside the new databases, which the next open makes,
// until something is erased. The keys are kept where they can be, so that they open the backups made with them.
// ErrorCode::Invalid when the memory opens as it is.
Result<void> set_unreadable_memory_aside(std::filesystem::path const& system, platform::SecretProtector&);

} // namespace vembra::storage
