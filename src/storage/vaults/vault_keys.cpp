#include "storage/vaults/vault_keys.h"

#include "base/text.h"
#include "base/time.h"
#include "platform/secret_protector.h"
#include "rules/passphrase.h"
#include "storage/databases/record_rows.h"
#include "storage/program/settings.h"
#include "storage/vaults/organisation_leases.h"
#include "storage/vaults/wrapped_key.h"

#include <fmt/format.h>

namespace vembra::storage {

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
    uint64_t const times_forgotten = m_times_forgotten;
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
    std::scoped_lock const lock(m_mutex);
    if (m_times_forgotten == times_forgotten)
        m_keys.insert_or_assign(vault, key.copy());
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
    if (key->size() != VAULT_KEY_SIZE)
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
        key = SecretBytes::random(VAULT_KEY_SIZE);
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

std::vector<SecretBytes> VaultKeys::shared_with_members(VaultId const& vault)
{
    return m_leases && vault.is_space() ? m_leases->shared_space_keys(text::trim(vault.body()))
                                        : std::vector<SecretBytes>();
}

// The check of a key that lies under a passphrase.
static std::string check_setting(VaultId const& vault)
{
    return "vault_key_check:" + vault.text();
}

static Result<void> refuse_wrong_key(Connection& system, VaultId const& vault, SecretBytes const& key)
{
    auto const check = TRY(get_setting(system, check_setting(vault)));
    if (check && *check != check_of_key(key))
        return fail(ErrorCode::Locked, fmt::format("This is no longer the key of vault '{}'", vault.text()));
    return {};
}

static constexpr char STORE_WRAPPED_KEY[] = R"(INSERT INTO wrapped_vault_keys (vault_id, algorithm, salt_hex, nonce_hex,
        ciphertext_hex, memory_cost_kib, iterations, parallelism, created_at_ms)
    VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9)
    ON CONFLICT(vault_id) DO UPDATE SET
        algorithm = excluded.algorithm,
        salt_hex = excluded.salt_hex,
        nonce_hex = excluded.nonce_hex,
        ciphertext_hex = excluded.ciphertext_hex,
        memory_cost_kib = excluded.memory_cost_kib,
        iterations = excluded.iterations,
        parallelism = excluded.parallelism,
        created_at_ms = excluded.created_at_ms)";

Result<records::KeyWrappingResult> VaultKeys::put_under_passphrase(VaultId const& vault, std::string_view passphrase)
{
    std::string const stored = TRY(stored_form(*m_system, vault));
    if (stored == LEASE_BOUND)
        return fail(ErrorCode::Invalid,
            fmt::format("The key of vault '{}' belongs to its organisation and is never stored", vault.text()));
    // What another program has stored counts more than what this one remembers.
    auto key = stored == PASSPHRASE_LOCKED ? of(vault) : unseal(vault, stored);
    if (!key)
        return fail(std::move(key).error().prefixed("Failed to retrieve vault DEK: "));
    TRY(rules::check_passphrase(passphrase));

    records::KeyWrappingResult wrapped = TRY(wrap_key(vault, *key, passphrase));
    Database::Locked const system = m_system->writer();
    Transaction transaction = TRY(system->transaction());
    if (stored == PASSPHRASE_LOCKED) // another program may have replaced it since it was remembered
        TRY(refuse_wrong_key(*system, vault, *key));
    TRY(set_setting(*system, check_setting(vault), check_of_key(*key)));
    int64_t const now = now_ms();
    auto const kept =
        system->run(STORE_WRAPPED_KEY, vault.text(), wrapped.algorithm, wrapped.salt_hex, wrapped.nonce_hex,
            wrapped.ciphertext_hex, wrapped.memory_cost_kib, wrapped.iterations, wrapped.parallelism, now);
    if (!kept)
        return fail(kept.error().prefixed("Failed to store wrapped vault key: "));
    auto const cleared = system->run("UPDATE vault_profiles SET dek_wrapped_hex = ?2, updated_at_ms = ?3 "
                                     "WHERE vault_id = ?1 AND dek_wrapped_hex = ?4",
        vault.text(), PASSPHRASE_LOCKED, now, stored);
    if (!cleared || *cleared == 0)
        return fail((cleared ? Error(ErrorCode::Busy, "another program has changed it") : cleared.error())
                        .prefixed("Failed to clear unwrapped vault DEK from vault_profiles: "));
    TRY(transaction.commit());
    remember(vault, std::move(*key));
    TRY(system->sync());
    return wrapped;
}

Result<void> VaultKeys::open_with_passphrase(VaultId const& vault, std::string_view passphrase)
{
    auto const wrapped =
        load_first<records::KeyWrappingResult>(*m_system->reader(), nullptr, "WHERE vault_id = ?1", vault.text());
    if (!wrapped)
        return fail(wrapped.error().prefixed("Failed to query wrapped vault key: "));
    if (!*wrapped)
        return fail(ErrorCode::Invalid, fmt::format("Vault '{}' is not passphrase-protected", vault.text()));
    SecretBytes key = TRY(unwrap_key(vault, **wrapped, passphrase));
    if (auto const known = of(vault); known && *known != key)
        return fail(ErrorCode::Unreadable, "Decrypted DEK mismatch: corrupted key data");
    remember(vault, std::move(key));
    return {};
}

Result<bool> VaultKeys::needs_passphrase(VaultId const& vault)
{
    return TRY(stored_form(*m_system, vault)) == PASSPHRASE_LOCKED;
}

Result<void> VaultKeys::erase_stored(Connection& system, VaultId const& vault)
{
    TRY(system.run("DELETE FROM wrapped_vault_keys WHERE vault_id = ?1", vault.text()));
    TRY(system.run("DELETE FROM daemon_kv_settings WHERE setting_key = ?1", check_setting(vault)));
    TRY(system.run("DELETE FROM vault_profiles WHERE vault_id = ?1 AND vault_id <> 'personal'", vault.text()));
    return {};
}

void VaultKeys::remember(VaultId const& vault, SecretBytes key)
{
    std::scoped_lock const lock(m_mutex);
    m_keys.insert_or_assign(vault, std::move(key));
}

Result<void> VaultKeys::remember_if_right(VaultId const& vault, SecretBytes key, uint64_t asked_at)
{
    TRY(refuse_wrong_key(*m_system->reader(), vault, key));
    std::scoped_lock const lock(m_mutex);
    if (m_times_forgotten != asked_at)
        return fail(ErrorCode::Busy, "Keys were called back while this one was on its way");
    m_keys.insert_or_assign(vault, std::move(key));
    return {};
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
    ++m_times_forgotten;
}

void VaultKeys::forget_shared()
{
    std::scoped_lock const lock(m_mutex);
    std::erase_if(m_keys, [](auto const& one) { return !one.first.is_isolated(); });
    ++m_times_forgotten;
}

bool VaultKeys::forget_all()
{
    std::scoped_lock const lock(m_mutex);
    bool const had_any = !m_keys.empty();
    m_keys.clear();
    ++m_times_forgotten;
    return had_any;
}

} // namespace vembra::storage
