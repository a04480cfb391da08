#include "storage/vaults/protected_settings.h"

#include "base/text.h"
#include "platform/secret_protector.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage {

// Some owners write it before the digits, others don't.
static constexpr std::string_view PREFIX = "dpapi:v1:";

Result<std::optional<SecretBytes>> get_protected_setting(Storage& storage, std::string_view key)
{
    std::optional<std::string> const value = TRY(get_setting(storage, key));
    if (!value || value->empty()) // a secret that was taken away leaves its name
        return std::nullopt;
    std::string_view digits = *value;
    if (digits.starts_with(PREFIX))
        digits.remove_prefix(PREFIX.size());
    std::optional<Bytes> const blob = hex_decode(digits);
    if (!blob)
        return fail(ErrorCode::Unreadable, fmt::format("The setting '{}' is damaged", key));
    return TRY(storage.protector().unprotect(*blob));
}

Result<void> set_protected_setting(Storage& storage, std::string_view key, ByteView secret)
{
    Bytes const blob = TRY(storage.protector().protect(secret));
    return set_setting(storage, key, hex_encode(blob));
}

static std::string sync_secret_key(VaultId const& vault, std::string_view name)
{
    return fmt::format("sync_secret_{}_{}", vault.text(), name);
}

Result<void> protect_sync_secret(Storage& storage, VaultId const& vault, std::string_view name, std::string_view secret)
{
    return set_protected_setting(storage, sync_secret_key(vault, name), bytes_of(secret));
}

Result<std::optional<SecretBytes>> unprotect_sync_secret(Storage& storage, VaultId const& vault, std::string_view name)
{
    auto secret = get_protected_setting(storage, sync_secret_key(vault, name));
    if (!secret)
        return fail(secret.error().prefixed(fmt::format("Failed to unprotect sync secret '{}': ", name)));
    if (*secret && !text::is_valid(text_of((*secret)->view())))
        return fail(ErrorCode::Unreadable, fmt::format("Invalid UTF-8 in sync secret '{}'", name));
    return secret;
}

} // namespace vembra::storage
