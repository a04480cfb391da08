#pragma once

#include "enterprise/leaving/remote_shred.h"
#include "records/vault_id.h"
#include "storage/program/enterprise_access.h"

namespace vembra::storage {
class Connection;
}

namespace vembra::enterprise {

// One order to erase, on its way through this device.
class Shredding {
public:
    Shredding(ShredContext const&, protocol::RemoteShredCommand const&); // both outlive it

    // Whether it is for this device, and none that is past. Changes nothing; the rest may follow only on its success.
    Result<void> check();
    std::optional<protocol::ShredReceipt> const& earlier_receipt() const { return m_earlier_receipt; } // it is done
    bool has_begun() const { return m_known.has_value(); } // and what had to be saved first is saved

    Result<void> refuse_under_hold() const;
    // The organisation's vaults are closed and kept as they are, until all of them are saved.
    Result<void> quiesce();
    // Erases. Each step may be the last one before the power goes: the order stays pending until nothing is left to do.
    Result<protocol::ShredReceipt> run();

private:
    Result<void> check_signature() const;
    Result<void> check_target(storage::Connection& system) const;
    Result<void> check_user(storage::Connection& system) const;
    Result<void> close_organisation(storage::Connection& system) const;
    Result<void> check_repetition(storage::Connection& system);
    Result<void> find_vaults(storage::Connection& system);
    Result<void> erase_keys_of_spaces();
    Result<void> begin(storage::Connection& system);
    Result<void> finish(storage::Connection& system, protocol::ShredReceipt const&);
    protocol::ShredReceipt signed_receipt() const;

    ShredContext const& m_context;
    storage::Storage& m_storage;
    protocol::RemoteShredCommand const& m_command;
    std::string const m_tenant;
    VaultId const m_organisation;
    std::vector<VaultId> m_vaults; // that are to be erased
    std::optional<storage::RemoteShred> m_known;
    std::optional<protocol::ShredReceipt> m_earlier_receipt;
};

} // namespace vembra::enterprise
