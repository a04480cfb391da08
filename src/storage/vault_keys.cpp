#include "storage/vault_keys.h"

#include "base/time.h"
#include "platform/secret_protector.h"

#include <fmt/format.h>

namespace vembra::storage {

static constexpr size_t KEY_SIZE = 32;

VaultKeys::VaultKeys(std::shared_ptr<Database> system, std::shared_ptr<platform::SecretProtector> protector)
    : m_system(std::move(system))
    , m_protector(std::move(protector))
{
}

Result<SecretBytes> VaultKeys::of(VaultId const& vault)
{
    if (std::optional<SecretBytes> key = held(vault))
        return std::move(*key);
    std::string const stored = TRY(m_system->reader()->one<std::string>(
        "SELECT dek_wrapped_hex FROM vault_profiles WHERE vault_id = ?1", vault.text()));
    if (stored == "PASSPHRASE_LOCKED")
        return fail(ErrorCode::Locked,
            fmt::format("Vault '{}' is locked with a passphrase (PASSPHRASE_LOCKED); unlock required.", vault.text()));
    if (stored == "ENTERPRISE_LEASE_BOUND")
        return fail(ErrorCode::Locked,
            fmt::format(
                "Vault '{}' DEK is locked (ENTERPRISE_LEASE_BOUND); active lease unlock required.", vault.text()));
    std::optional<Bytes> const sealed = hex_decode(stored);
    if (!sealed)
        return fail(ErrorCode::Unreadable, "Failed to decode dek_wrapped_hex");
    auto key = m_protector->unprotect(*sealed);
    if (!key)
        return fail(key.error().prefixed(
            fmt::format("Hardware keychain unprotect failed for vault '{}' (plaintext raw DEK fallback disabled): ",
                vault.text())));
    if (key->size() != KEY_SIZE)
        return fail(ErrorCode::Unreadable,
            fmt::format(
                "Invalid unwrapped DEK length {} for vault '{}' (expected 32 bytes)", key->size(), vault.text()));
    remember(vault, key->copy());
    return key;
}

Result<SecretBytes> VaultKeys::of_or_new(VaultId const& vault)
{
    auto key = of(vault);
    if (key || key.error().code != ErrorCode::NoRow)
        return key;
    // Another program may be making the same vault: the first row stays, and both read it back.
    Bytes const sealed = TRY(m_protector->protect(SecretBytes::random(KEY_SIZE).view()));
    TRY(m_system->writer()->run(R"(INSERT INTO vault_profiles
            (vault_id, display_name, vault_kind, dek_wrapped_hex, created_at_ms, updated_at_ms)
        VALUES (?1, ?2, 'organization', ?3, ?4, ?4) ON CONFLICT(vault_id) DO NOTHING)",
        vault.text(), vault.body(), hex_encode(sealed), now_ms()));
    return of(vault);
}

Result<SecretBytes> VaultKeys::for_columns(VaultId const& vault)
{
    auto key = of(vault);
    if (!key && key.error().code == ErrorCode::NoRow && !vault.is_isolated())
        return of(VaultId::personal());
    return key;
}

void VaultKeys::remember(VaultId const& vault, SecretBytes key)
{
    std::scoped_lock const lock(m_mutex);
    m_keys.insert_or_assign(vault, std::move(key));
}

std::optional<SecretBytes> VaultKeys::held(VaultId const& vault) const
{
    std::scoped_lock const lock(m_mutex);
    auto const found = m_keys.find(vault);
    return found == m_keys.end() ? std::nullopt : std::optional(found->second.copy());
}

void VaultKeys::forget(VaultId const& vault)
{
    std::scoped_lock const lock(m_mutex);
    m_keys.erase(vault);
}

void VaultKeys::forget_all()
{
    std::scoped_lock const lock(m_mutex);
    m_keys.clear();
}

} // namespace vembra::storage
