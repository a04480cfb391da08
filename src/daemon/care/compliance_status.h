#pragma once

#include "records/vault_profile.h"
#include "storage/program/audit_log.h"

namespace vembra::daemon {

class DaemonRuntimeState;

// How well a vault is protected, and whether that can be proved.
struct ComplianceStatusSnapshot {
    records::VaultProfile vault_profile;
    std::string device_id;
    std::optional<std::string> device_name;
    std::string current_hlc;
    bool workstation_locked = false;
    bool dek_in_memory = false;
    uint64_t phi_redacted_count = 0;
    uint64_t ehr_blocked_count = 0;
    uint64_t oplog_pending_count = 0;
    uint64_t tombstone_count = 0;
    storage::AuditChainVerification audit_verification;
    std::vector<storage::AuditEntry> recent_audit_entries; // newest first
    uint64_t int8_embeddings_count = 0;
    uint64_t embedding_storage_bytes = 0;
    uint64_t f32_equivalent_bytes = 0;
    float space_savings_percent = 0;
    std::string embedding_model_name;
    bool embedding_model_ready = false;
    uint64_t last_embed_latency_us = 0;

    static records::RecordTable const& record();

    static Result<ComplianceStatusSnapshot> build_for_active_vault(DaemonRuntimeState&);
    static Result<ComplianceStatusSnapshot> build_for_vault(DaemonRuntimeState&, VaultId const&);
};

namespace compliance {

Result<storage::AuditChainVerification> verify_vault_audit_chain(storage::Storage&, VaultId const&);

} // namespace compliance

} // namespace vembra::daemon
