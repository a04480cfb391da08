#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <filesystem>

namespace vembra::platform {
class SecretProtector;
}

namespace vembra::storage {

// The raw key of the system or the personal database, kept sealed beside it. It is made once, before the database;
// while that exists, a missing or unusable key is an error, because a new one could never open it. The caller holds
// the lock under which databases are opened, so that two programs don't make two keys.
Result<SecretBytes> load_or_protect_sqlcipher_key(std::filesystem::path const& database, platform::SecretProtector&);

} // namespace vembra::storage
