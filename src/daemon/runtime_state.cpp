#include "daemon/runtime_state.h"

#include "ingestor/passage_vectors.h"
#include "storage/device_id.h"

namespace vembra::daemon {

Result<std::shared_ptr<DaemonRuntimeState>> DaemonRuntimeState::open(storage::StorageOptions options, Clock& clock)
{
    std::shared_ptr<storage::Storage> storage = TRY(storage::Storage::open(std::move(options)));
    std::string const device_id = TRY(storage::get_or_create_device_id(*storage));
    return std::shared_ptr<DaemonRuntimeState>(new DaemonRuntimeState(std::move(storage), device_id, clock));
}

DaemonRuntimeState::DaemonRuntimeState(
    std::shared_ptr<storage::Storage> storage, std::string const& device_id, Clock& clock)
    : m_storage(std::move(storage))
    , m_clock(clock)
    , m_hlc(device_id, {}, clock)
    , m_embedder(std::make_shared<vector::LocalEmbeddingEngine>(
          vector::EmbeddingOptions::from_environment(), net::make_http_client(), net::Endpoints(), clock))
    , m_ingestor(m_storage, device_id, m_embedder)
{
    m_embedder->downloads().on_installed([this] { embed_missing_documents(); });
    embed_missing_documents();
}

DaemonRuntimeState::~DaemonRuntimeState()
{
    m_embedder->downloads().stop(); // the arrival of a model would start new work
}

void DaemonRuntimeState::embed_missing_documents()
{
    m_embedding.start(
        [this](std::stop_token stop) { ingestor::embed_missing_documents(*m_storage, *m_embedder, stop); });
}

bool DaemonRuntimeState::is_locked() const
{
    auto const key = m_storage->cipher(active_vault_id());
    return !key && key.error().code == ErrorCode::Locked;
}

} // namespace vembra::daemon
