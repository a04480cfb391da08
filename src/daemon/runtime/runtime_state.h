#pragma once

#include "auth/manager.h"
#include "base/background_job.h"
#include "base/events.h"
#include "base/lru_cache.h"
#include "base/time.h"
#include "connectors/connectors.h"
#include "connectors/sign_in.h"
#include "daemon/capture/capture_mode.h"
#include "daemon/capture/privacy_gate.h"
#include "daemon/capture/work_actions.h"
#include "daemon/knowledge/document_overviews.h"
#include "daemon/knowledge/project_intelligence.h"
#include "daemon/runtime/active_vault.h"
#include "daemon/runtime/storage_health.h"
#include "daemon/runtime/worker.h"
#include "daemon/writebacks/writeback.h"
#include "enterprise/device/surroundings.h"
#include "ingestor/ingestor.h"
#include "llm/bridge.h"
#include "rag/find_passages.h"
#include "resolver/git.h"
#include "storage/storage.h"
#include "vector/cross_encoder.h"
#include "vector/local_embedding_engine.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <stop_token>

namespace vembra::enterprise {
class Device;
class KeyLeases;
} // namespace vembra::enterprise

namespace vembra::daemon {

class ActivityTracker;
class MeetingRuntimeState;
class OrganisationRounds;
class SyncRounds;

// What all work of a program shares. Each program builds it once.
class DaemonRuntimeState {
public:
    // Fails only when the databases can't be opened.
    static Result<std::shared_ptr<DaemonRuntimeState>> open(
        storage::StorageOptions, Clock& = system_clock(), net::Outside = {}, enterprise::DeviceSurroundings = {});
    ~DaemonRuntimeState();

    storage::Storage& storage() { return *m_storage; }
    StorageHealth& storage_health() { return m_storage_health; }
    ingestor::Ingestor& ingestor() { return m_ingestor; }
    vector::LocalEmbeddingEngine& embedder() { return *m_embedder; }
    vector::CrossEncoder& reranker() { return m_reranker; }
    protocol::HlcClock& hlc() { return m_storage->hlc(); }
    llm::LlmBridge& llm() { return m_llm; }
    connectors::Connectors& connectors() { return m_connectors; }
    connectors::SignIns& sign_ins() { return m_sign_ins; }
    WriteBacks& write_backs() { return m_write_backs; }
    auth::manager::AuthManager& accounts() { return m_accounts; }
    Clock& clock() { return m_clock; }
    EventHub& events() { return m_events; } // for what nobody called for; commands tell their caller's sink
    resolver::git::ResolverCaches& resolver_caches() { return m_resolver_caches; }
    PrivacyGate& privacy_gate() { return m_privacy_gate; }
    bool may_keep(WayIn way) { return m_capture_mode.allows(way); }
    ProjectIntelligence& projects() { return m_projects; }
    DocumentOverviews& overviews() { return m_overviews; }
    ActivityTracker& activity() { return *m_activity; }
    WorkActionRecorder& work_actions() { return m_work_actions; }
    MeetingRuntimeState& meetings() { return *m_meetings; }
    SyncRounds& sync_rounds() { return *m_sync_rounds; }
    enterprise::Device& device() { return *m_device; } // as an organisation knows it
    OrganisationRounds& organisation_rounds() { return *m_organisation_rounds; }
    DaemonWorker& worker() { return m_worker; } // for what takes longer than a tick
    rag::RagEngineContext rag_engine()
    {
        return {.storage = *m_storage,
            .clock = m_clock,
            .embedder = m_embedder.get(),
            .reranker = &m_reranker,
            .filter = m_resolver_caches.filter};
    }

    int64_t started_at_ms() const { return m_started_at_ms; }
    uint64_t uptime_seconds() const;
    // Tells everybody that the program is about to end, so that nothing new begins.
    void end();
    bool is_ending() const { return m_end.stop_requested(); }
    std::stop_token ending() const { return m_end.get_token(); }

    ActiveVault active_vault() const;
    VaultId active_vault_id() const { return active_vault().id; }
    // The active vault with the key that it has now, or why there is none. A missing key is looked for again, because
    // the user may have unlocked the vault since.
    Result<ActiveVault> open_vault();
    // Reads its key anew. Whoever still works with the one from before no longer holds it.
    Result<ActiveVault> load_vault_again() { return replace_vault(active_vault()); }
    // Makes another vault the active one, whether its key can be had or not. What began before keeps to its own.
    ActiveVault switch_vault(VaultId const&);
    // Takes the key also from what still works on vaults that the user has left.
    void lock_left_vaults();
    // Documents that were stored without a model, or came from elsewhere, get their vectors, behind everybody's back.
    void embed_missing_documents();

    // Notes a project with its folder and what the repository there tells. Failures are logged: they must not keep
    // anybody from the work that the project was met in.
    void upsert_project_git_metadata(std::string const& project_name, std::filesystem::path const& workspace_path,
        VaultId const& = VaultId::personal());

private:
    DaemonRuntimeState(std::shared_ptr<storage::Storage>, Clock&, net::Outside, std::shared_ptr<enterprise::KeyLeases>,
        enterprise::DeviceSurroundings);
    Result<ActiveVault> replace_vault(ActiveVault const& known);
    void embed_while_there_is_more(std::stop_token const&);

    std::shared_ptr<storage::Storage> m_storage;
    Clock& m_clock;
    int64_t const m_started_at_ms;
    int64_t const m_started_at_ns; // of the clock that never goes back
    std::stop_source m_end;
    EventHub m_events;
    StorageHealth m_storage_health;
    auth::manager::AuthManager m_accounts;
    std::unique_ptr<enterprise::Device> m_device;
    mutable std::mutex m_vault_mutex;
    ActiveVault m_active_vault;
    std::vector<std::weak_ptr<storage::VaultKeyRing>> m_left_keys; // of vaults that were active before
    std::shared_ptr<vector::LocalEmbeddingEngine> m_embedder;
    vector::CrossEncoder m_reranker;
    ingestor::Ingestor m_ingestor;
    resolver::git::ResolverCaches m_resolver_caches;
    std::mutex m_noted_projects_mutex;
    LruCache<std::string, int64_t> m_noted_projects {256}; // what was noted, and when
    PrivacyGate m_privacy_gate;
    CaptureModeInForce m_capture_mode;
    WorkActionRecorder m_work_actions {*this};
    llm::LlmBridge m_llm;
    connectors::Connectors m_connectors;
    connectors::SignIns m_sign_ins {m_clock};
    WriteBacks m_write_backs;
    std::atomic<bool> m_has_more_to_embed = true; // than the running job may have seen
    BackgroundJob m_embedding;
    BackgroundJob m_retention; // takes out what the vaults no longer keep
    ProjectIntelligence m_projects {*this};
    DocumentOverviews m_overviews {*this};
    std::unique_ptr<ActivityTracker> m_activity;
    std::unique_ptr<MeetingRuntimeState> m_meetings;
    DaemonWorker m_worker;
    std::unique_ptr<SyncRounds> m_sync_rounds;
    std::unique_ptr<OrganisationRounds> m_organisation_rounds;
};

} // namespace vembra::daemon
