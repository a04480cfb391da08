#include "daemon/care/compliance_status.h"

#include "daemon/capture/tracker.h"
#include "daemon/care/compliance.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/device_name.h"
#include "storage/documents/embeddings.h"
#include "storage/sync/sync_state.h"
#include "storage/vaults/vault_profiles.h"

namespace vembra::daemon {

records::RecordTable const& ComplianceStatusSnapshot::record()
{
    using S = ComplianceStatusSnapshot;
    static records::RecordTable const table("ComplianceStatusSnapshot", "",
        {
            records::field(&S::vault_profile, "vault_profile"),
            records::field(&S::device_id, "device_id"),
            records::field(&S::device_name, "device_name"),
            records::field(&S::current_hlc, "current_hlc"),
            records::field(&S::workstation_locked, "workstation_locked"),
            records::field(&S::dek_in_memory, "dek_in_memory"),
            records::field(&S::phi_redacted_count, "phi_redacted_count"),
            records::field(&S::ehr_blocked_count, "ehr_blocked_count"),
            records::field(&S::oplog_pending_count, "oplog_pending_count"),
            records::field(&S::tombstone_count, "tombstone_count"),
            records::field(&S::audit_verification, "audit_verification"),
            records::field(&S::recent_audit_entries, "recent_audit_entries"),
            records::field(&S::int8_embeddings_count, "int8_embeddings_count"),
            records::field(&S::embedding_storage_bytes, "embedding_storage_bytes"),
            records::field(&S::f32_equivalent_bytes, "f32_equivalent_bytes"),
            records::field(&S::space_savings_percent, "space_savings_percent"),
            records::field(&S::embedding_model_name, "embedding_model_name"),
            records::field(&S::embedding_model_ready, "embedding_model_ready"),
            records::field(&S::last_embed_latency_us, "last_embed_latency_us"),
        });
    return table;
}

Result<ComplianceStatusSnapshot> ComplianceStatusSnapshot::build_for_active_vault(DaemonRuntimeState& daemon)
{
    return build_for_vault(daemon, daemon.active_vault_id());
}

static float savings_percent(storage::EmbeddingStorageStats const& embeddings)
{
    if (!embeddings.f32_equivalent_bytes)
        return 75; // what a vector of ordinary length saves
    double const whole = double(embeddings.f32_equivalent_bytes);
    return float(std::max(whole - double(embeddings.bytes), 0.0) / whole * 100);
}

Result<ComplianceStatusSnapshot> ComplianceStatusSnapshot::build_for_vault(
    DaemonRuntimeState& daemon, VaultId const& vault)
{
    constexpr size_t RECENT_ENTRIES = 12;
    storage::Storage& storage = daemon.storage();
    daemon.activity().flush();

    ComplianceStatusSnapshot status;
    status.vault_profile = TRY(storage::get_vault_profile(storage, vault));
    status.vault_profile.retention_days = TRY(compliance::chosen_retention_days(storage, status.vault_profile));
    auto const pending = TRY(
        storage.read(vault, [&](storage::Connection& db) { return storage::sync::pending_sync_counts(db, vault); }));
    status.oplog_pending_count = pending.operations;
    status.tombstone_count = pending.tombstones;
    status.audit_verification = TRY(compliance::verify_vault_audit_chain(storage, vault));
    if (storage.cipher(vault)) // what was done with a locked vault is told when it is open
        status.recent_audit_entries = TRY(storage.read(
            vault, [&](storage::Connection& db) { return storage::list_audit_log(db, vault, RECENT_ENTRIES); }));
    auto const embeddings =
        TRY(storage.read(vault, [&](storage::Connection& db) { return storage::embedding_stats(db, vault); }));
    status.int8_embeddings_count = embeddings.count;
    status.embedding_storage_bytes = embeddings.bytes;
    status.f32_equivalent_bytes = embeddings.f32_equivalent_bytes;
    status.space_savings_percent = savings_percent(embeddings);

    status.current_hlc = daemon.hlc().latest();
    status.device_id = daemon.hlc().device_id();
    status.device_name = platform::device_name();
    ActiveVault const active = daemon.active_vault();
    status.workstation_locked = active.locked();
    status.dek_in_memory = active.key->holds_key();
    PrivacyCounts const privacy = daemon.privacy_gate().counts();
    status.phi_redacted_count = privacy.phi_redacted;
    status.ehr_blocked_count = privacy.ehr_blocked;
    status.embedding_model_name = daemon.embedder().model_name();
    status.embedding_model_ready = daemon.embedder().is_loaded();
    status.last_embed_latency_us = uint64_t(daemon.embedder().last_latency_us());
    return status;
}

Result<storage::AuditChainVerification> compliance::verify_vault_audit_chain(
    storage::Storage& storage, VaultId const& vault)
{
    SecretBytes const key = TRY(storage.audit_key(vault));
    return storage::verify_audit_chain(
        key, TRY(storage.read(vault, [&](storage::Connection& db) { return storage::read_audit_chain(db, vault); })));
}

} // namespace vembra::daemon
