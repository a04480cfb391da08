#pragma once

#include "enterprise/device/sealing.h"
#include "enterprise/leaving/mount_gate.h"
#include "storage/vaults/organisation_leases.h"

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace vembra::storage {
struct LeaseState;
}

namespace vembra::enterprise {

// The key of an organisation's common vault, and how long it may be used.
struct OrgDbKeyLease {
    std::string tenant_id;
    std::string device_id;
    SecretBytes key;
    int64_t issued_at_unix = 0;
    uint64_t max_offline_seconds = 0; // without a word from the organisation
    int64_t expires_at_unix = 0;
};

// A space gets a new key when somebody leaves it. What was sealed with an earlier one still needs that.
struct EpochKey {
    uint32_t epoch = 0;
    SecretBytes key;
};
struct SpaceDekLease {
    std::string space_id;
    EpochKey key;
    int64_t expires_at_unix = 0;
};

// The keys that organisations lend this device. They lie sealed in the system database, so that vaults open while
// nobody can be asked, within each lease's limits: an end, and a time without contact that neither a clock that was set
// back nor a restart makes longer. Whatever breaks them closes the organisation's vaults until there is a new lease.
//
// A vault keeps the key that it was made with, whatever key a later lease brings: nothing else opens what is there.
class KeyLeases final : public storage::OrganisationLeases {
public:
    explicit KeyLeases(std::shared_ptr<platform::Tpm> tpm)
        : m_tpm(std::move(tpm))
    {
    }

    // Opens what was closed. A lease no newer than the one that is here changes nothing, and one that is from the
    // future by this device's clock is an error.
    Result<void> store(storage::Storage&, OrgDbKeyLease);
    // In memory only, where the organisation wants nothing on the disk.
    Result<void> store(storage::Storage&, std::string_view tenant, std::vector<SpaceDekLease>);

    Sealing sealing(storage::Storage&) const;
    MountGate& gate() { return m_gate; }

    // How long all vaults in use stay open when nobody is asked from now on; nothing when no lease is in use.
    std::optional<std::chrono::seconds> shortest_grace();

    Result<void> resolve_org_db_key(
        storage::Storage&, std::string_view tenant, int64_t now_unix, uint64_t monotonic_ns) override;
    std::optional<SecretBytes> held_organisation_key(std::string_view tenant) override;
    std::optional<SecretBytes> stored_organisation_key(storage::Storage&, std::string_view tenant) override;

    // Of the space's vault, which is the first of its keys.
    std::optional<SpaceKey> held_space_key(std::string_view space) override;
    std::optional<SecretBytes> stored_space_key(
        storage::Storage&, std::string_view tenant, std::string_view space) override;
    void forget_space_key(std::string_view space) override;
    void forget_tenant(std::string_view) override;
    Result<void> erase_space_keys(
        storage::Storage&, std::string_view tenant, std::vector<std::string> const& spaces) override;
    std::vector<SecretBytes> shared_space_keys(std::string_view space) override;

private:
    struct Space {
        std::vector<EpochKey> keys; // as they came
        int64_t expires_at_unix = 0;
    };
    using Spaces = std::map<std::string, Space, std::less<>>;

    // Time without contact, which a restart of the machine doesn't shorten.
    struct BootCounter {
        uint64_t boot_epoch = 1; // how often the monotonic clock began, the first time included
        uint64_t accumulated_offline_s = 0; // since the lease was stored
        uint64_t last_monotonic_ns = 0;
        int64_t last_utc_unix = 0;
        static records::RecordTable const& record();
    };

    // The texts are what the rest was read from: another program may have stored others since.
    struct Held {
        std::optional<std::string> sealed_lease;
        std::optional<OrgDbKeyLease> lease;
        std::optional<std::string> sealed_counter;
        BootCounter counter;
        uint64_t noted_monotonic_ns = 0; // when the counter was last stored
        std::optional<std::string> sealed_spaces;
        Spaces spaces;
    };

    static void add(Spaces&, SpaceDekLease);
    Result<void> store(storage::Storage&, std::string_view tenant, Spaces const&);
    Result<OrgDbKeyLease> unseal_lease(storage::Storage&, std::string_view sealed) const;
    Result<BootCounter> unseal_counter(storage::Storage&, std::string_view sealed) const;
    Result<Spaces> unseal_spaces(storage::Storage&, std::string_view sealed) const;

    Result<void> bring_up_to_date(storage::Storage&, std::string const& tenant, storage::LeaseState const&);
    Result<void> check(Held&, int64_t now_unix, uint64_t monotonic_ns) const;
    Result<void> note(storage::Storage&, std::string const& tenant, storage::LeaseState const&,
        std::optional<std::string> counter, int64_t now_unix, uint64_t monotonic_ns);
    Result<void> close(storage::Storage&, std::string const& tenant, storage::LeaseState const&, Error);

    std::shared_ptr<platform::Tpm> m_tpm;
    MountGate m_gate;
    std::mutex m_mutex; // never held while the store is asked
    std::map<std::string, Held, std::less<>> m_tenants;
};

} // namespace vembra::enterprise
