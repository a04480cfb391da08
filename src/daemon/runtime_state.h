#pragma once

#include "base/time.h"
#include "ingestor/ingestor.h"
#include "protocol/hlc.h"
#include "storage/storage.h"

#include <memory>

namespace vembra::daemon {

// What all work of a program shares. Each program builds it once.
class DaemonRuntimeState {
public:
    static Result<std::shared_ptr<DaemonRuntimeState>> open(storage::StorageOptions, Clock& = system_clock());

    storage::Storage& storage() { return *m_storage; }
    ingestor::Ingestor& ingestor() { return m_ingestor; }
    protocol::HlcClock& hlc() { return m_hlc; }
    Clock& clock() { return m_clock; }

    VaultId active_vault_id() const { return VaultId::personal(); }
    bool is_locked() const; // the key of the active vault is missing for now

private:
    DaemonRuntimeState(std::shared_ptr<storage::Storage>, std::string const& device_id, Clock&);

    std::shared_ptr<storage::Storage> m_storage;
    Clock& m_clock;
    protocol::HlcClock m_hlc;
    ingestor::Ingestor m_ingestor;
};

} // namespace vembra::daemon
