#include "storage/vaults/vault_keys.h"

#include "base/text.h"
#include "base/time.h"
#include "platform/secret_protector.h"
#include "storage/vaults/organisation_leases.h"

#include <fmt/format.h>

namespace vembra::storage {

static constexpr size_t KEY_SIZE = 32;
static constexpr std::string_view PASSPHRASE_LOCKED = "PASSPHRASE_LOCKED";
static constexpr std::string_view LEASE_BOUND = "ENTERPRISE_LEASE_BOUND";

VaultKeys::VaultKeys(std::shared_ptr<Database> system, std::shared_ptr<platform::SecretProtector> protector,
    std::shared_ptr<OrganisationLeases> leases)
    : m_system(std::move(system))
    , m_protector(std::move(protector))
    , m_leases(std::move(leases))
{
}

static Result<std::string> stored_form(Database& system, VaultId const& vault)
{
    return system.reader()->one<std::string>(
        "SELECT dek_wrapped_hex FROM vault_profiles WHERE vault_id = ?1", vault.text());
}

Result<SecretBytes> VaultKeys::of(VaultId const& vault)
{
    if (std::optional<SecretBytes> key = held(vault))
        return std::move(*key);
    std::string const stored = TRY(stored_form(*m_system, vault));
    if (stored == PASSPHRASE_LOCKED)
        return fail(ErrorCode::Locked,
            fmt::format("Vault '{}' is locked with a passphrase (PASSPHRASE_LOCKED); unlock required.", vault.text()));
    if (stored == LEASE_BOUND) {
        if (std::optional<SecretBytes> key = lent(vault))
            return std::move(*key);
        return fail(ErrorCode::Locked,
            fmt::format(
                "Vault '{}' DEK is locked (ENTERPRISE_LEASE_BOUND); active lease unlock required.", vault.text()));
    }
    SecretBytes key = TRY(unseal(vault, stored));
    remember(vault, key.copy());
    return key;
}

Result<SecretBytes> VaultKeys::unseal(VaultId const& vault, std::string_view stored)
{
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
    return key;
}

std::optional<SecretBytes> VaultKeys::lent(VaultId const& vault) const
{
    if (!m_leases || !vault.is_isolated())
        return std::nullopt;
    std::string_view const id = text::trim(vault.body());
    if (vault.is_organisation())
        return m_leases->held_organisation_key(id);
    std::optional<OrganisationLeases::SpaceKey> space = m_leases->held_space_key(id);
    return space ? std::optional(std::move(space->key)) : std::nullopt;
}

Result<SecretBytes> VaultKeys::of_or_new(VaultId const& vault)
{
    auto key = of(vault);
    if (key || key.error().code != ErrorCode::NoRow)
        return key;
    // Another program may be making the same vault: the first row stays, and both read it back.
    std::string const stored = TRY(stored_form_for_new(vault));
    {
        Database::Locked const system = m_system->writer();
        TRY(system->run(R"(INSERT INTO vault_profiles
            (vault_id, display_name, vault_kind, dek_wrapped_hex, created_at_ms, updated_at_ms)
        VALUES (?1, ?2, 'organization', ?3, ?4, ?4) ON CONFLICT(vault_id) DO NOTHING)",
            vault.text(), vault.body(), stored, now_ms()));
        TRY(system->sync());
    }
    return of(vault);
}

Result<std::string> VaultKeys::stored_form_for_new(VaultId const& vault, std::optional<SecretBytes> key)
{
    if (lent(vault))
        return std::string(LEASE_BOUND);
    // Rows of an older identifier may lie in the personal database already, sealed with the key of that.
    if (!vault.is_isolated() && !vault.is_personal())
        key = TRY(of(VaultId::personal()));
    if (!key)
        key = SecretBytes::random(KEY_SIZE);
    auto const sealed = m_protector->protect(key->view());
    if (!sealed)
        return fail(sealed.error().prefixed(
            fmt::format("Hardware keychain DPAPI protection failed for vault '{}' DEK: ", vault.text())));
    return hex_encode(*sealed);
}

Result<SecretBytes> VaultKeys::for_columns(VaultId const& vault)
{
    auto key = of(vault);
    if (!key && key.error().code == ErrorCode::NoRow && !vault.is_isolated())
        return of(VaultId::personal());
    return key;
}

Result<bool> VaultKeys::has_own_key(VaultId const& vault)
{
    auto const stored = stored_form(*m_system, vault);
    if (!stored && stored.error().code == ErrorCode::NoRow)
        return false;
    return TRY(stored) != LEASE_BOUND;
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
