#pragma once

#include "daemon/capture/privacy_gate.h"
#include "records/activity.h"
#include "rules/privacy_rule.h"

#include <string>
#include <vector>

// How the program is doing, as people are told.
namespace vembra::daemon {

class DaemonRuntimeState;

struct DaemonStatus {
    bool running = true;
    bool tracking_paused = false;
    bool storage_degraded = false;
    int64_t started_at_ms = 0;
    uint64_t uptime_seconds = 0;
    uint64_t tick_interval_ms = 1000;
    uint64_t total_ticks = 0;
    uint32_t idle_seconds = 0;
    bool is_idle = false;
    uint64_t blocked_events_count = 0;
    uint64_t redacted_tokens_count = 0;
    uint64_t phi_redacted_count = 0;
    ComplianceMode compliance_mode = ComplianceMode::Standard;
    std::string device_id;
    std::string storage_journal_mode;
    std::string db_path;
    std::string platform = "linux";
    std::string collector_name;
    std::optional<records::ActivitySession> active_session;

    static records::RecordTable const& record();
};
DaemonStatus status(DaemonRuntimeState&); // takes no database

struct StorageDiagnostics {
    std::string db_path;
    std::string journal_mode;
    int64_t schema_version = 0;
    bool fts5_enabled = false;
    uint64_t total_sessions_stored = 0;
    uint64_t fts_indexed_rows = 0;
    uint64_t focus_blocks_stored = 0;
    uint64_t int8_embeddings_stored = 0;
    uint64_t audit_log_entries = 0;
    uint64_t db_size_bytes = 0;
    uint64_t wal_size_bytes = 0;
    std::optional<int64_t> mended_at_ms; // when a part of the memory was damaged last

    static records::RecordTable const& record();
};

// What is kept out, and what is kept.
struct PrivacyGateSnapshot {
    uint64_t blocked_events_count = 0;
    uint64_t redacted_tokens_count = 0;
    uint64_t phi_redacted_count = 0;
    uint64_t ehr_blocked_count = 0;
    uint64_t builtin_executable_count = 24;
    uint64_t builtin_title_keyword_count = 13;
    uint64_t builtin_url_pattern_count = 20;
    uint64_t builtin_ehr_portal_count = 18;
    std::vector<rules::PrivacyRule> custom_rules;
    std::vector<uint64_t> times_left_out; // by each of these, and by the lists that always hold
    StorageDiagnostics storage;

    static records::RecordTable const& record();
};
Result<PrivacyGateSnapshot> privacy_snapshot(DaemonRuntimeState&);

} // namespace vembra::daemon
