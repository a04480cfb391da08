#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/vault_id.h"
#include "records/vault_profile.h"
#include "storage/databases/database.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace vembra::storage {

class OrganisationLeases;

// The one place that answers "the key of this vault". A vault keeps the key that it was made with until
// crypto_shred() destroys that: one of its own, which lies sealed in its profile, or one that its organisation lends
// for a while and that is never stored. A key that can't be had is the error Locked or Unreadable and never a reason to
// make another. It reads the system database, so no connection may be held while it is asked.
class VaultKeys {
public:
    VaultKeys(std::shared_ptr<Database> system, std::shared_ptr<platform::SecretProtector>,
        std::shared_ptr<OrganisationLeases> = {});

    Result<SecretBytes> of(VaultId const&); // the error NoRow when the vault has no profile
    Result<SecretBytes> of_or_new(VaultId const&); // makes and stores the key of a new isolated vault
    Result<SecretBytes> for_columns(VaultId const&); // older identifiers share the key of "personal"
    Result<bool> has_own_key(VaultId const&); // not one that its organisation lends
    std::vector<SecretBytes> shared_with_members(VaultId const&); // of a team space, the one that seals first

    // What the profile of a new vault holds as its key. `key` is for a vault that others have as well.
    Result<std::string> stored_form_for_new(VaultId const&, std::optional<SecretBytes> key = {});

    // From then on the key lies on disk only in a form that the passphrase opens, or the next one that it is put under.
    // It stays in memory until it is forgotten.
    Result<records::KeyWrappingResult> put_under_passphrase(VaultId const&, std::string_view passphrase);
    Result<void> open_with_passphrase(VaultId const&, std::string_view passphrase);
    Result<bool> needs_passphrase(VaultId const&);

    // With the vault's profile, for one that is erased for good; in a write to the system database.
    static Result<void> erase_stored(Connection& system, VaultId const&);

    // What an unlock has brought stays in memory only, until it is forgotten.
    void remember(VaultId const&, SecretBytes key);
    // The same for a key that another program gives. What a wrong one seals could never be read again. `asked_at` is
    // what times_forgotten() gave before it was asked for. ErrorCode::Busy when keys were forgotten while it was on its
    // way.
    Result<void> remember_if_right(VaultId const&, SecretBytes key, uint64_t asked_at);
    uint64_t times_forgotten() const { return m_times_forgotten; }
    std::optional<SecretBytes> held(VaultId const&) const;
    void forget(VaultId const&);
    void forget_shared(); // of "personal" and the older vaults in its database
    bool forget_all(); // whether there were any

private:
    Result<SecretBytes> unseal(VaultId const&, std::string_view stored);
    std::optional<SecretBytes> lent(VaultId const&) const;

    std::shared_ptr<Database> m_system;
    std::shared_ptr<platform::SecretProtector> m_protector;
    std::shared_ptr<OrganisationLeases> m_leases;
    mutable std::mutex m_mutex;
    std::unordered_map<VaultId, SecretBytes> m_keys;
    std::atomic<uint64_t> m_times_forgotten = 0; // what was read before such a time isn't remembered after it
};

} // namespace vembra::storage
