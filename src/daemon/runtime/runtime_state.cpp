#include "daemon/runtime/runtime_state.h"

#include "base/log.h"
#include "base/pause.h"
#include "daemon/capture/tracker.h"
#include "daemon/care/compliance.h"
#include "daemon/care/organisation.h"
#include "daemon/care/sync_rounds.h"
#include "daemon/meetings/meetings.h"
#include "enterprise/device/device.h"
#include "ingestor/passage_vectors.h"
#include "platform/core_dumps.h"
#include "storage/databases/care.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/vault_profiles.h"

#include <chrono>

namespace vembra::daemon {

static constexpr std::string_view TARGET = "daemon_state";

Result<std::shared_ptr<DaemonRuntimeState>> DaemonRuntimeState::open(
    storage::StorageOptions options, Clock& clock, net::Outside outside, enterprise::DeviceSurroundings device)
{
    platform::keep_memory_out_of_core_dumps();
    options.clock = &clock;
    if (!outside.client)
        outside.client = net::make_http_client();
    auto const leases = std::make_shared<enterprise::KeyLeases>(device.tpm);
    if (device.asks_before_opening)
        leases->gate().close();
    options.leases = leases;
    auto storage = TRY(storage::Storage::open(std::move(options)));
    return std::shared_ptr<DaemonRuntimeState>(
        new DaemonRuntimeState(std::move(storage), clock, std::move(outside), leases, std::move(device)));
}

// A start has better things to do, and many a server of an assistant ends soon.
static void keep_databases_whole(storage::Storage& storage, std::stop_token const& stop)
{
    constexpr std::chrono::minutes FIRST(2);
    constexpr std::chrono::minutes BETWEEN(15);
    for (auto time = FIRST; pause(stop, time); time = BETWEEN)
        storage::look_after_databases(storage, stop);
}

// Whoever signed in for an organisation works in its vault, once that is here.
static VaultId first_vault(storage::Storage& storage)
{
    auto const account = auth::manager::load_active_auth_account(storage);
    if (!account)
        log::warn(TARGET, "Failed to read active auth account: {}", account.error().message);
    VaultId const vault(account && *account ? (*account)->vault_id : "");
    return vault.is_organisation() && storage::get_vault_profile(storage, vault) ? vault : VaultId::personal();
}

DaemonRuntimeState::DaemonRuntimeState(std::shared_ptr<storage::Storage> storage, Clock& clock, net::Outside outside,
    std::shared_ptr<enterprise::KeyLeases> leases, enterprise::DeviceSurroundings device)
    : m_storage(std::move(storage))
    , m_clock(clock)
    , m_started_at_ms(clock.now_ms())
    , m_started_at_ns(clock.monotonic_ns())
    , m_storage_health(*m_storage, clock)
    , m_accounts(*m_storage, clock, outside)
    , m_device(std::make_unique<enterprise::Device>(*m_storage, std::move(leases), outside.client, std::move(device)))
    , m_active_vault(load_vault(*m_storage, first_vault(*m_storage)))
    , m_embedder(std::make_shared<vector::LocalEmbeddingEngine>(
          vector::EmbeddingOptions::from_environment(), outside.client, outside.endpoints, clock))
    , m_reranker(vector::EmbeddingOptions::from_environment().models_folder, clock)
    , m_ingestor(m_storage, m_storage->hlc().device_id(), m_embedder)
    , m_privacy_gate(*m_storage, clock)
    , m_capture_mode(*m_storage)
    , m_llm(m_storage, outside.client, outside.endpoints)
    , m_connectors(m_storage, m_ingestor, m_embedder, outside)
    , m_activity(std::make_unique<ActivityTracker>(*this))
    , m_meetings(std::make_unique<MeetingRuntimeState>(*this))
    , m_sync_rounds(std::make_unique<SyncRounds>(*this, std::move(outside)))
    , m_organisation_rounds(std::make_unique<OrganisationRounds>(*this, *m_device))
{
    if (m_active_vault.locked())
        log::info(TARGET, "Active vault '{}' is passphrase locked; starting in locked state without throwaway key",
            m_active_vault.id.text());
    else if (m_active_vault.missing_key)
        log::warn(TARGET, "The key of the active vault '{}' can't be read: {}", m_active_vault.id.text(),
            m_active_vault.missing_key->message);
    m_resolver_caches.filter = [this](std::filesystem::path const& file, std::string const& changes) {
        return m_work_actions.without_hidden_lines(file, changes);
    };
    m_ingestor.on_stored([this](std::string const& artifact_id) { m_overviews.post_ingest(artifact_id); });
    m_embedder->downloads().on_installed([this] { embed_missing_documents(); });
    m_embedding.start([this](std::stop_token stop) { // looking for them takes long, and somebody may have a question
        if (pause(stop, std::chrono::seconds(1)))
            embed_while_there_is_more(stop);
    });
    m_retention.start([this](std::stop_token stop) {
        compliance::enforce_all_retention(*m_storage, stop);
        keep_databases_whole(*m_storage, stop);
    });
}

DaemonRuntimeState::~DaemonRuntimeState()
{
    m_end.request_stop();
    m_embedder->downloads().stop(); // the arrival of a model would start new work
}

void DaemonRuntimeState::end()
{
    m_end.request_stop();
    m_llm.stop();
    m_sync_rounds->engine().cancel();
}

uint64_t DaemonRuntimeState::uptime_seconds() const
{
    return uint64_t(m_clock.monotonic_ns() - m_started_at_ns) / 1'000'000'000;
}

void DaemonRuntimeState::embed_missing_documents()
{
    m_has_more_to_embed = true;
    m_embedding.start([this](std::stop_token const& stop) { embed_while_there_is_more(stop); });
}

void DaemonRuntimeState::embed_while_there_is_more(std::stop_token const& stop)
{
    while (!stop.stop_requested() && m_has_more_to_embed.exchange(false))
        ingestor::embed_missing_documents(*m_storage, *m_embedder, stop);
}

ActiveVault DaemonRuntimeState::active_vault() const
{
    std::lock_guard const lock(m_vault_mutex);
    return m_active_vault;
}

Result<ActiveVault> DaemonRuntimeState::open_vault()
{
    ActiveVault known = active_vault();
    if (known.missing_key)
        return replace_vault(known);
    auto const key = known.key->get_dek();
    if (!key && active_vault().key != known.key) // somebody has just read it anew
        return open_vault();
    if (!key) // while the workstation is locked
        return fail(ErrorCode::Locked, "Vault is locked");
    // Another program may have erased the vault with its key. Whoever reads it learns of that.
    auto const is_same =
        m_storage->read(known.id, [&](storage::Connection&, storage::ColumnCipher const& cipher) -> Result<bool> {
            return cipher.key() == *key;
        });
    bool const is_replaced = is_same ? !*is_same : is_same.error().code == ErrorCode::Locked;
    return is_replaced ? replace_vault(known) : known;
}

ActiveVault DaemonRuntimeState::switch_vault(VaultId const& vault)
{
    ActiveVault loaded = load_vault(*m_storage, vault);
    std::lock_guard const lock(m_vault_mutex);
    std::erase_if(m_left_keys, [](auto const& key) { return key.expired(); });
    m_left_keys.push_back(m_active_vault.key);
    m_active_vault = loaded;
    return loaded;
}

void DaemonRuntimeState::lock_left_vaults()
{
    std::lock_guard const lock(m_vault_mutex);
    for (auto const& key : m_left_keys) {
        if (auto const held = key.lock())
            held->lock();
    }
    m_left_keys.clear();
}

Result<ActiveVault> DaemonRuntimeState::replace_vault(ActiveVault const& known)
{
    uint64_t const times_forgotten = m_storage->keys().times_forgotten();
    ActiveVault loaded = load_vault(*m_storage, known.id);
    bool is_first = false; // otherwise all go on with what the first has loaded
    {
        std::unique_lock lock(m_vault_mutex);
        if (m_storage->keys().times_forgotten() != times_forgotten) { // whoever forgot them didn't see this one
            lock.unlock();
            return replace_vault(known);
        }
        is_first = m_active_vault.key == known.key;
        if (is_first)
            m_active_vault = loaded;
        else
            loaded = m_active_vault;
    }
    known.key->lock();
    if (loaded.missing_key)
        return fail(std::move(*loaded.missing_key));
    if (known.missing_key && is_first) { // what needs the key has waited for it
        m_storage->do_upkeep();
        embed_missing_documents();
        m_overviews.resume();
    }
    return loaded;
}

} // namespace vembra::daemon
