#pragma once

#include "base/secret_bytes.h"
#include "storage/databases/database.h"

#include <filesystem>

// Early versions kept their databases in clear. Such a file is encrypted when it is opened for the first time.
namespace vembra::storage {

// Opens a database as Database::open() does and converts it first where that is due. The caller holds the lock under
// which databases are opened.
Result<std::shared_ptr<Database>> open_or_convert(
    std::filesystem::path const&, SecretBytes const& key, platform::SecretProtector&, Database::Role);

// A conversion that was cut short may have left the database under another name. That comes before anybody asks whether
// the database is there.
Result<void> take_back_unfinished_conversion(std::filesystem::path const& database);

} // namespace vembra::storage
