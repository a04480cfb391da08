#pragma once

#include "base/result.h"
#include "records/vault_id.h"

#include <filesystem>
#include <stop_token>

// What keeps the databases of a data folder whole: their copies (kept_copy.h) and their mending (mending.h). None of it
// may be asked for within a read or a write.
namespace vembra::storage {

class Connection;
class Storage;

// Makes the copies anew that are older than a day of work, and mends what turns out to be damaged. For a thread that
// has time.
void look_after_databases(Storage&, std::stop_token = {});
// The same once this program has ended, for one that is soon done. To be called before it has threads.
void look_after_databases_afterwards(std::filesystem::path const& system_database);
Result<void> mend_databases(Storage&); // looks through all of them at once, and mends what is damaged

// In the write of a vault that erases something: its words and vectors stay in the indexes and in the log for a while.
// Who erases it for a user wipes them at once, and where the program ends before that, it is done with the next copy.
// So is what other computers have erased: files that are edited all day are no reason to clean up at each exchange.
Result<void> note_traces(Connection&);
Result<void> wipe_noted_traces(Storage&, VaultId const&);

// What was erased since the copies were made can't be read in them any more, nor in a damaged file that was kept.
void erase_from_copies(Storage&, VaultId const&);
// The same for what came in since a time. Copies from before that don't hold it.
void erase_from_copies_since(Storage&, VaultId const&, int64_t since_ms);
void erase_from_system_copies(Storage&);

} // namespace vembra::storage
