#pragma once

#include "base/background_job.h"
#include "base/time.h"
#include "ingestor/ingestor.h"
#include "protocol/hlc.h"
#include "rag/engine.h"
#include "storage/storage.h"
#include "vector/local_embedding_engine.h"

#include <memory>

namespace vembra::daemon {

// What all work of a program shares. Each program builds it once.
class DaemonRuntimeState {
public:
    static Result<std::shared_ptr<DaemonRuntimeState>> open(storage::StorageOptions, Clock& = system_clock());
    ~DaemonRuntimeState();

    storage::Storage& storage() { return *m_storage; }
    ingestor::Ingestor& ingestor() { return m_ingestor; }
    vector::LocalEmbeddingEngine& embedder() { return *m_embedder; }
    protocol::HlcClock& hlc() { return m_hlc; }
    Clock& clock() { return m_clock; }
    rag::RagEngineContext rag_engine() { return {.storage = *m_storage, .clock = m_clock}; }

    VaultId active_vault_id() const { return VaultId::personal(); }
    bool is_locked() const; // the key of the active vault is missing for now

private:
    DaemonRuntimeState(std::shared_ptr<storage::Storage>, std::string const& device_id, Clock&);
    // Documents that were stored while no model was there get their vectors, behind everybody's back.
    void embed_missing_documents();

    std::shared_ptr<storage::Storage> m_storage;
    Clock& m_clock;
    protocol::HlcClock m_hlc;
    std::shared_ptr<vector::LocalEmbeddingEngine> m_embedder;
    ingestor::Ingestor m_ingestor;
    BackgroundJob m_embedding;
};

} // namespace vembra::daemon
