#include "storage/vaults/audit_keys.h"

#include "base/time.h"
#include "crypto/aead.h"
#include "platform/secret_protector.h"
#include "storage/vaults/vault_keys.h"

#include <fmt/format.h>

namespace vembra::storage {

static constexpr size_t KEY_SIZE = 32;
static constexpr std::string_view SETTING = "audit_mac_key:"; // and the vault
static constexpr std::string_view PROTECTED = "dpapi:v1:";
static constexpr std::string_view UNDER_VAULT_KEY = "vault_dek:v1:"; // of earlier versions

AuditKeys::AuditKeys(
    std::shared_ptr<Database> system, std::shared_ptr<platform::SecretProtector> protector, VaultKeys& vault_keys)
    : m_system(std::move(system))
    , m_protector(std::move(protector))
    , m_vault_keys(vault_keys)
{
}

static std::string setting_of(VaultId const& vault)
{
    return std::string(SETTING) + vault.text();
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

Result<std::optional<std::string>> AuditKeys::stored(VaultId const& vault) const
{
    return m_system->reader()->first<std::string>(
        "SELECT setting_value FROM daemon_kv_settings WHERE setting_key = ?1", setting_of(vault));
}

Result<std::string> AuditKeys::stored_form(VaultId const& vault, SecretBytes const& key) const
{
    auto const blob = m_protector->protect(key.view());
    if (!blob)
        return fail(blob.error().prefixed(
            fmt::format("Hardware keychain DPAPI protection failed for audit MAC key of vault '{}': ", vault.text())));
    return std::string(PROTECTED) + hex_encode(*blob);
}

// Another program may be making the same key: the one stored first counts, and both read it back.
Result<std::string> AuditKeys::make(VaultId const& vault)
{
    std::string const made = TRY(stored_form(vault, SecretBytes::random(KEY_SIZE)));
    Database::Locked const system = m_system->writer();
    TRY(system->run("INSERT INTO daemon_kv_settings (setting_key, setting_value, updated_at_ms) VALUES (?1, ?2, ?3) "
                    "ON CONFLICT(setting_key) DO NOTHING",
        setting_of(vault), made, now_ms()));
    TRY(system->sync());
    return system->one<std::string>(
        "SELECT setting_value FROM daemon_kv_settings WHERE setting_key = ?1", setting_of(vault));
}

Result<void> AuditKeys::free_from_vault_keys()
{
    Database::Locked const system = m_system->writer();
    Transaction transaction = TRY(system->transaction());
    std::vector<std::pair<VaultId, std::string>> sealed;
    TRY(system->each(
        "SELECT substr(setting_key, ?1), setting_value FROM daemon_kv_settings WHERE setting_value GLOB ?2",
        [&](Row const& row) { sealed.emplace_back(row.text(0), row.text(1)); }, SETTING.size() + 1,
        std::string(UNDER_VAULT_KEY) + "*"));
    for (auto const& [vault, form] : sealed) {
        SecretBytes const key = TRY(open(vault, form));
        TRY(system->run("UPDATE daemon_kv_settings SET setting_value = ?2, updated_at_ms = ?3 WHERE setting_key = ?1",
            setting_of(vault), TRY(stored_form(vault, key)), now_ms()));
    }
    TRY(transaction.commit());
    return system->sync();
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
