#include "storage/vaults/audit_keys.h"

#include "base/time.h"
#include "crypto/aead.h"
#include "platform/secret_protector.h"
#include "storage/vaults/vault_keys.h"

#include <fmt/format.h>

namespace vembra::storage {

static constexpr size_t KEY_SIZE = 32;
static constexpr std::string_view PROTECTED = "dpapi:v1:";
static constexpr std::string_view UNDER_VAULT_KEY = "vault_dek:v1:"; // read, never written

AuditKeys::AuditKeys(
    std::shared_ptr<Database> system, std::shared_ptr<platform::SecretProtector> protector, VaultKeys& vault_keys)
    : m_system(std::move(system))
    , m_protector(std::move(protector))
    , m_vault_keys(vault_keys)
{
}

static std::string setting_of(VaultId const& vault)
{
    return "audit_mac_key:" + vault.text();
}

Result<SecretBytes> AuditKeys::of(VaultId const& vault)
{
    {
        std::scoped_lock const lock(m_mutex);
        if (auto const found = m_keys.find(vault); found != m_keys.end())
            return found->second.copy();
    }
    std::optional<std::string> value = TRY(stored(vault));
    if (!value)
        value = TRY(make(vault));
    SecretBytes key = TRY(open(vault, *value));
    std::scoped_lock const lock(m_mutex);
    m_keys.insert_or_assign(vault, key.copy());
    return key;
}

void AuditKeys::forget(VaultId const& vault)
{
    std::scoped_lock const lock(m_mutex);
    m_keys.erase(vault);
}

Result<std::optional<std::string>> AuditKeys::stored(VaultId const& vault) const
{
    return m_system->reader()->first<std::string>(
        "SELECT setting_value FROM daemon_kv_settings WHERE setting_key = ?1", setting_of(vault));
}

// Another program may be making the same key: the one stored first counts, and both read it back.
Result<std::string> AuditKeys::make(VaultId const& vault)
{
    auto const blob = m_protector->protect(SecretBytes::random(KEY_SIZE).view());
    if (!blob)
        return fail(blob.error().prefixed(
            fmt::format("Hardware keychain DPAPI protection failed for audit MAC key of vault '{}': ", vault.text())));
    Database::Locked const system = m_system->writer();
    TRY(system->run("INSERT INTO daemon_kv_settings (setting_key, setting_value, updated_at_ms) VALUES (?1, ?2, ?3) "
                    "ON CONFLICT(setting_key) DO NOTHING",
        setting_of(vault), std::string(PROTECTED) + hex_encode(*blob), now_ms()));
    TRY(system->sync());
    return system->one<std::string>(
        "SELECT setting_value FROM daemon_kv_settings WHERE setting_key = ?1", setting_of(vault));
}

Result<SecretBytes> AuditKeys::open(VaultId const& vault, std::string_view stored)
{
    if (stored.starts_with(UNDER_VAULT_KEY))
        return open_under_vault_key(vault, stored.substr(UNDER_VAULT_KEY.size()));
    if (!stored.starts_with(PROTECTED))
        return fail(ErrorCode::Unreadable,
            fmt::format("The audit MAC key of vault '{}' is stored in an unknown form", vault.text()));
    std::optional<Bytes> const blob = hex_decode(stored.substr(PROTECTED.size()));
    if (!blob)
        return fail(ErrorCode::Unreadable, "Corrupted hex in wrapped audit_mac_key");
    auto key = m_protector->unprotect(*blob);
    if (!key)
        return fail(
            key.error().prefixed(fmt::format("Failed to unprotect audit MAC key for vault '{}': ", vault.text())));
    if (key->size() != KEY_SIZE)
        return fail(ErrorCode::Unreadable,
            fmt::format("Invalid unwrapped audit MAC key length {} for vault '{}'", key->size(), vault.text()));
    return key;
}

Result<SecretBytes> AuditKeys::open_under_vault_key(VaultId const& vault, std::string_view digits)
{
    std::optional<Bytes> const frame = hex_decode(digits);
    if (!frame)
        return fail(ErrorCode::Unreadable, "Corrupted hex in vault_dek audit_mac_key");
    auto const open_with_key_of = [&](VaultId const& owner) -> Result<SecretBytes> {
        SecretBytes const vault_key = TRY(m_vault_keys.of(owner));
        return crypto::decrypt_secret_frame(vault_key.view(), *frame, bytes_of(setting_of(vault)));
    };
    // The personal key stood in for one that was locked.
    auto key = open_with_key_of(VaultId::personal());
    if (!key)
        key = open_with_key_of(vault);
    if (!key)
        return fail(
            key.error().prefixed(fmt::format("Failed to decrypt audit MAC key for vault '{}': ", vault.text())));
    if (key->size() != KEY_SIZE)
        return fail(ErrorCode::Unreadable,
            fmt::format("Invalid decrypted audit MAC key length {} for vault '{}'", key->size(), vault.text()));
    return key;
}

} // namespace vembra::storage
