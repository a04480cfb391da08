#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <filesystem>
#include <stop_token>

// Whoever copies the data folder while a program writes gets files whose parts are of different moments. So beside each
// database lies a copy of it as it was at one moment. What can't be read of a damaged database comes from there.
namespace vembra::storage {

class Connection;

std::filesystem::path kept_copy_of(std::filesystem::path const& database);
std::filesystem::path damaged_file_of(std::filesystem::path const& database); // what lay there before it was mended

// ErrorCode::Unreadable, with the first thing that is wrong, when the database is damaged. This reads all of it.
Result<void> check_soundness(Connection&);

bool is_copy_due(std::filesystem::path const& database); // there is none, or one of the day before

// Makes the copy anew, with pauses for whoever else uses the disk. The former one stays until the new one is complete
// and known to be sound. ErrorCode::Busy when another program is doing it, ErrorCode::Full when that would fill the
// disk.
Result<void> renew_kept_copy(std::filesystem::path const& database, SecretBytes const& key, std::stop_token);

// After an erasure: nothing that it took out can be read in a copy or in a damaged file any more. The copy is made anew
// at once; where that fails, there is none.
void erase_from_copies(std::filesystem::path const& database, SecretBytes const& key);

} // namespace vembra::storage
