#pragma once

#include "storage/databases/database.h"

#include <filesystem>
#include <memory>

namespace vembra::storage {

// Opens a database as open_or_convert() does. When its file was put there from elsewhere since the last start, it is
// read through first. What is damaged or missing is mended. The caller holds the lock under which databases are opened.
Result<std::shared_ptr<Database>> open_sound(
    std::filesystem::path const&, SecretBytes const& key, platform::SecretProtector&, Database::Role);

// Builds a damaged or missing database anew: from all rows of its file that can be read, and for tables of which some
// can't, from the kept copy. The full text of sessions, passages and meetings is left out, to be filled from the rows.
// The damaged file is kept beside the new one. ErrorCode::Busy when somebody has the database open.
Result<void> mend_database(std::filesystem::path const&, SecretBytes const& key);

// What this program has found out about its files. Whoever writes to a database next carries out an order to mend it,
// because nobody else uses it then.
struct OrderedMending {
    Result<void> result = fail(ErrorCode::Busy, "The database is in use");
};
std::shared_ptr<OrderedMending> order_mending(std::filesystem::path const&);
std::shared_ptr<OrderedMending> take_ordered_mending(std::filesystem::path const&); // empty when there is none
void note_met_damage(std::filesystem::path const&); // something there can't be read; it may be only a search entry
bool take_met_damage(std::filesystem::path const&);

// When the database was last mended, in milliseconds since the Unix epoch.
Result<std::optional<int64_t>> last_mending(Connection&);

} // namespace vembra::storage
