#include "daemon/runtime_state.h"

#include "base/log.h"
#include "ingestor/passage_vectors.h"
#include "storage/program/device_id.h"
#include "storage/program/sync_state.h"

namespace vembra::daemon {

static constexpr std::string_view TARGET = "daemon_state";

// Without its stored name the installation works under another one until it ends.
static std::string device_id(storage::Storage& storage)
{
    auto stored = storage::get_or_create_device_id(storage);
    if (stored)
        return std::move(*stored);
    log::warn(TARGET, "The device's identifier can't be read or stored: {}", stored.error().message);
    return protocol::generate_device_id();
}

// The clock starts above everything that is stored, or a new write would count as older than what it changes.
static std::string greatest_stamp(storage::Storage& storage)
{
    std::string greatest;
    auto const vaults = storage.list_vault_ids();
    if (!vaults) {
        log::warn(TARGET, "The clock starts without the stored stamps: {}", vaults.error().message);
        return greatest;
    }
    for (VaultId const& vault : *vaults) {
        auto stamp = storage.read(vault, storage::sync::max_local_hlc);
        if (stamp && *stamp)
            greatest = std::max(greatest, **stamp);
        else if (!stamp)
            log::warn(
                TARGET, "The clock starts without the stamps of vault '{}': {}", vault.text(), stamp.error().message);
    }
    return greatest;
}

Result<std::shared_ptr<DaemonRuntimeState>> DaemonRuntimeState::open(storage::StorageOptions options, Clock& clock)
{
    std::shared_ptr<storage::Storage> storage = TRY(storage::Storage::open(std::move(options)));
    std::string const device = device_id(*storage);
    return std::shared_ptr<DaemonRuntimeState>(new DaemonRuntimeState(std::move(storage), device, clock));
}

DaemonRuntimeState::DaemonRuntimeState(
    std::shared_ptr<storage::Storage> storage, std::string const& device_id, Clock& clock)
    : m_storage(std::move(storage))
    , m_clock(clock)
    , m_hlc(device_id, greatest_stamp(*m_storage), clock)
    , m_storage_health(*m_storage, clock)
    , m_active_vault(load_vault(m_storage, VaultId::personal()))
    , m_embedder(std::make_shared<vector::LocalEmbeddingEngine>(
          vector::EmbeddingOptions::from_environment(), net::make_http_client(), net::Endpoints(), clock))
    , m_ingestor(m_storage, device_id, m_embedder)
{
    if (m_active_vault.locked())
        log::info(TARGET, "Active vault '{}' is passphrase locked; starting in locked state without throwaway key",
            m_active_vault.id.text());
    else if (m_active_vault.missing_key)
        log::warn(TARGET, "The key of the active vault '{}' can't be read: {}", m_active_vault.id.text(),
            m_active_vault.missing_key->message);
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

ActiveVault DaemonRuntimeState::active_vault() const
{
    std::lock_guard const lock(m_vault_mutex);
    return m_active_vault;
}

Result<ActiveVault> DaemonRuntimeState::open_vault()
{
    ActiveVault const known = active_vault();
    if (!known.missing_key) {
        if (!known.key->holds_key()) // while the workstation is locked
            return fail(ErrorCode::Locked, "Vault is locked");
        return known;
    }
    ActiveVault loaded = load_vault(m_storage, known.id);
    {
        std::lock_guard const lock(m_vault_mutex);
        if (m_active_vault.key == known.key) // nobody has switched or unlocked it meanwhile
            m_active_vault = loaded;
    }
    if (loaded.missing_key)
        return fail(std::move(*loaded.missing_key));
    return loaded;
}

} // namespace vembra::daemon
