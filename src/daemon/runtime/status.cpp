#include "daemon/runtime/status.h"

#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"
#include "storage/databases/mending.h"
#include "storage/databases/vault_files.h"
#include "storage/program/privacy_rules.h"

#include <filesystem>

namespace vembra::daemon {

using records::field;
using records::RecordTable;

RecordTable const& DaemonStatus::record()
{
    using S = DaemonStatus;
    static RecordTable const table("DaemonStatus", "",
        {
            field(&S::running, "running"),
            field(&S::tracking_paused, "tracking_paused"),
            field(&S::storage_degraded, "storage_degraded"),
            field(&S::started_at_ms, "started_at_ms"),
            field(&S::uptime_seconds, "uptime_seconds"),
            field(&S::tick_interval_ms, "tick_interval_ms"),
            field(&S::total_ticks, "total_ticks"),
            field(&S::idle_seconds, "idle_seconds"),
            field(&S::is_idle, "is_idle"),
            field(&S::blocked_events_count, "blocked_events_count"),
            field(&S::redacted_tokens_count, "redacted_tokens_count"),
            field(&S::phi_redacted_count, "phi_redacted_count"),
            field(&S::compliance_mode, "compliance_mode"),
            field(&S::device_id, "device_id"),
            field(&S::storage_journal_mode, "storage_journal_mode"),
            field(&S::db_path, "db_path"),
            field(&S::platform, "platform"),
            field(&S::collector_name, "collector_name"),
            field(&S::active_session, "active_session"),
        });
    return table;
}

DaemonStatus status(DaemonRuntimeState& daemon)
{
    ActivityTracker& activity = daemon.activity();
    TickOutcome const now = activity.outcome();
    return {
        .running = !daemon.is_ending(),
        .tracking_paused = now.is_paused,
        .storage_degraded = now.is_storage_degraded,
        .started_at_ms = daemon.started_at_ms(),
        .uptime_seconds = daemon.uptime_seconds(),
        .total_ticks = activity.total_ticks(),
        .idle_seconds = now.idle_seconds,
        .is_idle = now.is_idle,
        .blocked_events_count = now.privacy.blocked_events,
        .redacted_tokens_count = now.privacy.redacted_tokens,
        .phi_redacted_count = now.privacy.phi_redacted,
        .compliance_mode = daemon.privacy_gate().mode(),
        .device_id = daemon.hlc().device_id(),
        .storage_journal_mode = "wal",
        .db_path = daemon.storage().database_path().string(),
        .collector_name = "vembra-collector",
        .active_session = daemon.active_vault().key->holds_key() ? now.current_session : std::nullopt,
    };
}

RecordTable const& StorageDiagnostics::record()
{
    using D = StorageDiagnostics;
    static RecordTable const table("StorageDiagnostics", "",
        {
            field(&D::db_path, "db_path"),
            field(&D::journal_mode, "journal_mode"),
            field(&D::schema_version, "schema_version"),
            field(&D::fts5_enabled, "fts5_enabled"),
            field(&D::total_sessions_stored, "total_sessions_stored"),
            field(&D::fts_indexed_rows, "fts_indexed_rows"),
            field(&D::focus_blocks_stored, "focus_blocks_stored"),
            field(&D::int8_embeddings_stored, "int8_embeddings_stored"),
            field(&D::audit_log_entries, "audit_log_entries"),
            field(&D::db_size_bytes, "db_size_bytes"),
            field(&D::wal_size_bytes, "wal_size_bytes"),
            field(&D::mended_at_ms, "mended_at_ms"),
        });
    return table;
}

RecordTable const& PrivacyGateSnapshot::record()
{
    using S = PrivacyGateSnapshot;
    static RecordTable const table("PrivacyGateSnapshot", "",
        {
            field(&S::blocked_events_count, "blocked_events_count"),
            field(&S::redacted_tokens_count, "redacted_tokens_count"),
            field(&S::phi_redacted_count, "phi_redacted_count"),
            field(&S::ehr_blocked_count, "ehr_blocked_count"),
            field(&S::builtin_executable_count, "builtin_executable_count"),
            field(&S::builtin_title_keyword_count, "builtin_title_keyword_count"),
            field(&S::builtin_url_pattern_count, "builtin_url_pattern_count"),
            field(&S::builtin_ehr_portal_count, "builtin_ehr_portal_count"),
            field(&S::custom_rules, "custom_rules"),
            field(&S::times_left_out, "times_left_out"),
            field(&S::storage, "storage"),
        });
    return table;
}

static uint64_t size_of(std::filesystem::path const& file)
{
    std::error_code error;
    auto const size = std::filesystem::file_size(file, error);
    return error ? 0 : size;
}

static Result<StorageDiagnostics> diagnostics(storage::Storage& storage)
{
    StorageDiagnostics found {.db_path = storage.database_path().string()};
    found.schema_version = storage.schema_version().value_or(1);
    TRY(storage.read(VaultId::personal(), [&](storage::Connection& db) -> Result<void> {
        found.journal_mode = TRY(db.one<std::string>("PRAGMA journal_mode"));
        found.fts5_enabled = TRY(
            db.one<bool>("SELECT EXISTS(SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'session_fts')"));
        found.total_sessions_stored = TRY(db.one<uint64_t>("SELECT COUNT(*) FROM activity_sessions"));
        found.fts_indexed_rows = TRY(db.one<uint64_t>("SELECT COUNT(*) FROM session_fts"));
        found.focus_blocks_stored = TRY(db.one<uint64_t>("SELECT COUNT(*) FROM focus_blocks"));
        found.int8_embeddings_stored = TRY(db.one<uint64_t>("SELECT COUNT(*) FROM session_embeddings_int8"));
        found.audit_log_entries = TRY(db.one<uint64_t>("SELECT COUNT(*) FROM compliance_audit_log"));
        found.mended_at_ms = TRY(storage::last_mending(db));
        return {};
    }));
    std::filesystem::path const file = storage::vaults_folder(storage.database_path()) / "personal.db";
    found.db_size_bytes = size_of(file);
    found.wal_size_bytes = size_of(file.native() + "-wal");
    return found;
}

Result<PrivacyGateSnapshot> privacy_snapshot(DaemonRuntimeState& daemon)
{
    daemon.activity().flush();
    PrivacyCounts const counts = daemon.privacy_gate().counts();
    std::vector<rules::PrivacyRule> rules = TRY(storage::list_privacy_rules(daemon.storage()));
    std::vector<uint64_t> times_left_out = TRY(daemon.privacy_gate().times_left_out(rules));
    return PrivacyGateSnapshot {
        .blocked_events_count = counts.blocked_events,
        .redacted_tokens_count = counts.redacted_tokens,
        .phi_redacted_count = counts.phi_redacted,
        .ehr_blocked_count = counts.ehr_blocked,
        .custom_rules = std::move(rules),
        .times_left_out = std::move(times_left_out),
        .storage = TRY(diagnostics(daemon.storage())),
    };
}

} // namespace vembra::daemon
