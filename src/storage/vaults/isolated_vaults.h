#pragma once

#include "records/vault_id.h"
#include "storage/databases/database.h"

#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vembra::vector {
class HnswIndexCache;
}

namespace vembra::storage {

class OrganisationLeases;
class Storage;
class VaultKeys;

enum class Missing { LeaveMissing, Create };
enum class Gates { Apply, Bypass };

// The databases of organisations and team spaces. Each is opened when it is needed, and each use of it first asks
// whether the organisation still allows it. Only those used last stay open, because they cost files and memory. No
// database may be held by a caller: keys are read from the system database.
class IsolatedVaults {
public:
    struct Surroundings {
        Storage& storage;
        std::shared_ptr<Database> system;
        VaultKeys& keys;
        std::shared_ptr<OrganisationLeases> leases;
        vector::HnswIndexCache& vector_indexes; // holds what a closed vault must not leave in memory
        std::shared_ptr<platform::SecretProtector> protector;
        std::filesystem::path vaults_folder;
        std::filesystem::path opening_lock;
    };
    explicit IsolatedVaults(Surroundings);

    // Nothing when the vault has no database and none is to be made.
    Result<std::shared_ptr<Database>> open(VaultId const&, Missing, Gates = Gates::Apply);

    Result<SecretBytes> key_of(VaultId const&); // of the database that a vault has, as open() uses it
    // What the vault's texts are sealed with, also while it is closed: for whoever opened it beside the gates.
    Result<SecretBytes> column_key_beside_gates(VaultId const&);
    OrganisationLeases* leases() const { return m_around.leases.get(); } // none in a program that can't use them

    // Closes the database once nobody uses it, and wipes its key.
    void forget_vault(VaultId const&);
    void forget_tenant_vaults(std::string_view tenant);
    std::vector<VaultId> opened();

private:
    struct Slot {
        std::mutex opening;
        std::shared_ptr<Database> database;
        bool can_close = true; // a database in memory would be lost
        uint64_t last_use = 0; // greater is later; under the lock of all slots
    };
    struct Passage {
        bool zero_disk = false; // the organisation wants nothing of it on this disk
        std::optional<SecretBytes> lease_key;
    };

    Result<Passage> pass_gates(VaultId const&);
    Result<Passage> pass_beside_gates(VaultId const&);
    Result<std::optional<SecretBytes>> lent_key_beside_gates(VaultId const&);
    Result<void> resolve_lease(std::string_view tenant);
    Result<std::optional<SecretBytes>> current_lease_key(VaultId const&);
    Result<SecretBytes> database_key(VaultId const&, bool exists, Passage const&);

    Result<void> prepare_place(VaultId const&, std::filesystem::path const&);
    Result<std::shared_ptr<Database>> open_file(
        VaultId const&, std::filesystem::path const&, SecretBytes const& key) const;
    Result<std::shared_ptr<Database>> open_in_memory(std::string_view file_name);

    std::shared_ptr<Slot> slot(VaultId const&);
    std::shared_ptr<Database> held_by_this_thread(VaultId const&);
    void close_least_used();

    Surroundings m_around;
    std::string m_instance; // names the databases in memory of this process
    std::mutex m_mutex;
    std::unordered_map<VaultId, std::shared_ptr<Slot>> m_slots;
    uint64_t m_uses = 0;
};

} // namespace vembra::storage
