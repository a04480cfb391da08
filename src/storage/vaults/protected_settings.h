#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"

#include <optional>
#include <string_view>

namespace vembra::storage {

class Storage;

// Settings that are secrets: tokens, passwords, seeds. On disk they lie sealed for this user.
Result<std::optional<SecretBytes>> get_protected_setting(Storage&, std::string_view key);
Result<void> set_protected_setting(Storage&, std::string_view key, ByteView secret);

// A password of a sync provider: "webdav_password" or "s3_secret_key".
Result<std::optional<SecretBytes>> unprotect_sync_secret(Storage&, VaultId const&, std::string_view name);
Result<void> protect_sync_secret(Storage&, VaultId const&, std::string_view name, std::string_view secret);

} // namespace vembra::storage
