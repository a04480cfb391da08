#include "daemon/care/compliance.h"

#include "base/log.h"
#include "base/text.h"
#include "storage/databases/care.h"
#include "storage/documents/put_aside.h"
#include "storage/erasure/forgetting.h"
#include "storage/erasure/purge.h"
#include "storage/program/audit_log.h"
#include "storage/program/legal_holds.h"
#include "storage/program/metrics.h"
#include "storage/storage.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace vembra::daemon::compliance {

using records::VaultProfile;
using storage::Connection;
using storage::Erasure;
using storage::RecordKind;
using storage::Storage;

constexpr uint32_t MOST_RETENTION_DAYS = 3650;
constexpr std::string_view POLICY_UPDATED = "COMPLIANCE_POLICY_UPDATED";

Result<VaultProfile> update_compliance_policy(
    Storage& storage, VaultId const& vault, ComplianceMode mode, uint32_t retention_days, bool allow_cloud_llm)
{
    if (retention_days > MOST_RETENTION_DAYS)
        return fail(ErrorCode::Invalid, "Retention period cannot exceed 3650 days (10 years).");
    int64_t const changed = TRY(storage.write_system([&](Connection& system) {
        return system.run("UPDATE vault_profiles SET compliance_mode = ?2, retention_days = ?3, allow_cloud_llm = ?4, "
                          "updated_at_ms = ?5 WHERE vault_id = ?1",
            vault.text(), name_of(mode), retention_days, allow_cloud_llm, now_ms());
    }));
    if (!changed)
        return fail(ErrorCode::NoRow, "SQLite error: Query returned no rows");
    TRY(storage::append_audit_event(storage, vault, POLICY_UPDATED,
        fmt::format("Updated vault '{}' policy: mode={}, retention_days={}, allow_cloud_llm={}", vault.text(),
            name_of(mode), retention_days, allow_cloud_llm)));
    return storage::get_vault_profile(storage, vault);
}

// A clock may be years ahead until somebody sets it, and what it lets expire is gone for good. So a time that is far
// from the last one holds once a day has been seen to pass since it was first met. Until then nothing more expires.
static Result<int64_t> time_seen_to_pass(Storage& storage)
{
    constexpr std::string_view SEEN = "retention_seen_ms";
    constexpr std::string_view DOUBTFUL = "retention_doubtful_ms";
    constexpr int64_t NEAR = 3 * DAY_MS;
    constexpr int64_t A_DAY_LATER = 20 * HOUR_MS;
    int64_t const now = storage.clock().now_ms();
    int64_t const seen = TRY(storage::get_daemon_metric(storage, SEEN)).value_or(now);
    int64_t const doubtful = TRY(storage::get_daemon_metric(storage, DOUBTFUL)).value_or(0);
    bool const is_near = now >= seen - NEAR && now <= seen + NEAR;
    if (is_near || (doubtful && now >= doubtful + A_DAY_LATER)) {
        TRY(storage::set_daemon_metric(storage, SEEN, now, now));
        if (doubtful)
            TRY(storage::set_daemon_metric(storage, DOUBTFUL, 0, now));
        return now;
    }
    if (!doubtful || now < doubtful)
        TRY(storage::set_daemon_metric(storage, DOUBTFUL, now, now));
    return std::min(seen, now);
}

Result<uint64_t> enforce_retention_ttl(Storage& storage, VaultId const& vault)
{
    if (TRY(storage.read_system([&](Connection& system) { return storage::is_legal_hold_active(system, vault); })))
        return fail(ErrorCode::Invalid,
            fmt::format("LEGAL_HOLD_ACTIVE: Cannot enforce retention TTL on vault '{}' while an active legal hold is "
                        "enforced.",
                vault.text()));
    uint32_t const days = TRY(chosen_retention_days(storage, TRY(storage::get_vault_profile(storage, vault))));
    if (!days || !TRY(storage.has_database(vault)))
        return uint64_t(0);
    int64_t const now = TRY(time_seen_to_pass(storage));
    auto const purge = [&](VaultId const& its) -> Result<uint64_t> {
        SecretBytes const audit_key = TRY(storage.audit_key(its));
        auto const cipher = storage.cipher(its);
        return storage.write(its, [&](Connection& db) -> Result<uint64_t> {
            return purge_expired_rows(db,
                {its, now - days * DAY_MS, days, TRY(storage::deletion_now(storage, db, "Retention TTL Expired")),
                    audit_key, cipher ? &*cipher : nullptr});
        });
    };
    uint64_t purged = TRY(purge(vault));
    if (vault.is_personal())
        purged += TRY(purge(storage::put_aside()));
    if (purged)
        storage::wipe_traces(storage, vault);
    return purged;
}

Result<uint32_t> chosen_retention_days(Storage& storage, VaultProfile const& profile)
{
    VaultId const vault(profile.vault_id);
    if (!vault.is_isolated())
        return profile.retention_days;
    if (!TRY(storage.has_database(vault)))
        return 0U;
    // The profile gets another number each time that the vault's organisation tells of it.
    std::string const chosen = TRY(storage.read(vault, [&](Connection& db) {
        return db.first<std::string>("SELECT summary FROM compliance_audit_log WHERE vault_id = ?1 "
                                     "AND event_type = ?2 ORDER BY seq DESC LIMIT 1",
            vault.text(), POLICY_UPDATED);
    })).value_or("");
    constexpr std::string_view DAYS = "retention_days=";
    size_t const at = chosen.find(DAYS);
    if (at == chosen.npos)
        return 0U;
    std::string_view const days = std::string_view(chosen).substr(at + DAYS.size());
    return text::number<uint32_t>(days.substr(0, days.find(','))).value_or(0);
}

static Result<uint64_t> enforce_chosen_retention(Storage& storage, VaultProfile const& profile)
{
    if (!TRY(chosen_retention_days(storage, profile)))
        return uint64_t(0);
    return enforce_retention_ttl(storage, VaultId(profile.vault_id));
}

void enforce_all_retention(Storage& storage, std::stop_token stop)
{
    (void)time_seen_to_pass(storage); // also while everything is kept: a user may choose a time one day
    auto const profiles = storage::list_vault_profiles(storage);
    if (!profiles)
        return log::warn("daemon_state", "Startup retention TTL enforcement failed: {}", profiles.error().message);
    for (VaultProfile const& profile : *profiles) {
        if (stop.stop_requested())
            return;
        if (auto const purged = enforce_chosen_retention(storage, profile); !purged)
            log::warn("daemon_state", "Startup retention TTL enforcement failed for vault '{}': {}", profile.vault_id,
                purged.error().message);
    }
}

// What was found out about them connects people and things in the graph, and has no time of its own.
static Result<void> erase_expired_projects(Connection& db, ExpiryContext const& context)
{
    std::string const& vault = context.vault.text();
    std::set<std::string> expired;
    auto const each_project = [&](auto const& look) {
        return db.each(
            "SELECT name FROM projects WHERE vault_id = ?1",
            [&](storage::Row const& row) { look(row.get<std::string>(0)); }, vault);
    };
    TRY(each_project([&](std::string name) { expired.insert(std::move(name)); }));
    TRY(storage::erase_projects_without_work(db, vault, std::nullopt, context.cutoff_ms));
    TRY(each_project([&](std::string const& name) { expired.erase(name); }));
    if (expired.empty())
        return {};
    storage::Forgetting forgetting(db, context.cipher, context.deletion);
    for (std::string const& name : expired)
        forgetting.forget_project(context.vault, name);
    return forgetting.erase_what_tells_of_it();
}

Result<uint64_t> purge_expired_rows(Connection& db, ExpiryContext const& context)
{
    std::string const& vault = context.vault.text();
    Erasure erasure(db, context.deletion);
    int64_t all = 0; // with what isn't told of
    auto const erase_chosen = [&](RecordKind kind) -> Result<int64_t> {
        int64_t const erased = TRY(erasure.erase(kind)).records;
        all += erased;
        return erased;
    };
    auto const erase = [&](RecordKind kind, std::string_view selection) -> Result<int64_t> {
        TRY(erasure.choose(selection, vault, context.cutoff_ms));
        return erase_chosen(kind);
    };

    // What the user did outlives its session, but not what was only captured there.
    TRY(erasure.choose(
        "SELECT id FROM activity_sessions WHERE vault_id = ?1 AND end_time < ?2", vault, context.cutoff_ms));
    TRY(db.run("UPDATE work_actions SET session_id = NULL WHERE session_id IN doomed "
               "AND action_kind <> 'viewport_capture'"));
    int64_t const sessions = TRY(erase_chosen(RecordKind::Session));
    int64_t const focus_blocks =
        TRY(erase(RecordKind::FocusBlock, "SELECT id FROM focus_blocks WHERE vault_id = ?1 AND end_time < ?2"));
    TRY(erase(RecordKind::WorkAction,
        "SELECT action_id FROM work_actions WHERE artifact_id IN "
        "(SELECT artifact_id FROM document_artifacts WHERE vault_id = ?1 AND last_accessed_ms < ?2)"));
    int64_t const documents = TRY(erase(RecordKind::Document,
        "SELECT artifact_id FROM document_artifacts WHERE vault_id = ?1 AND last_accessed_ms < ?2"));
    int64_t const actions = TRY(
        erase(RecordKind::WorkAction, "SELECT action_id FROM work_actions WHERE vault_id = ?1 AND timestamp_ms < ?2"));
    int64_t const threads =
        TRY(erase(RecordKind::ChatThread, "SELECT id FROM chat_threads WHERE vault_id = ?1 AND updated_at_ms < ?2"));
    TRY(erase(RecordKind::ChatMessage, "SELECT id FROM chat_messages WHERE vault_id = ?1 AND created_at_ms < ?2"));
    TRY(erase(RecordKind::KgRelation, "SELECT relation_id FROM kg_relations WHERE vault_id = ?1 AND valid_to < ?2"));
    int64_t const facts = TRY(erase(
        RecordKind::SemanticFact, "SELECT fact_id FROM semantic_facts WHERE vault_id = ?1 AND updated_at_ms < ?2"));
    int64_t const procedures = TRY(erase(RecordKind::ProceduralMemory,
        "SELECT proc_id FROM procedural_memories WHERE vault_id = ?1 AND updated_at_ms < ?2"));
    TRY(erase(RecordKind::Meeting,
        "SELECT id FROM meetings WHERE vault_id = ?1 AND COALESCE(ended_at_ms, started_at_ms) < ?2"));

    TRY(erase(RecordKind::Decision,
        "SELECT id FROM decisions_and_notes WHERE vault_id = ?1 AND MAX(created_at, updated_at) < ?2"));
    TRY(erase(RecordKind::KgEntity,
        "SELECT entity_id FROM kg_entities WHERE vault_id = ?1 AND updated_at_ms < ?2 "
        "AND entity_id NOT IN (SELECT source_id FROM kg_relations UNION SELECT target_id FROM kg_relations)"));
    all += TRY(db.run(
        "DELETE FROM project_intelligence WHERE vault_id = ?1 AND updated_at_ms < ?2", vault, context.cutoff_ms));
    TRY(erase_expired_projects(db, context));

    size_t const scrubbed =
        TRY(storage::scrub_audit_log_queries(db, context.audit_key, context.vault, std::nullopt, context.cutoff_ms));
    if (all || scrubbed) {
        TRY(storage::note_traces(db));
        TRY(storage::append_audit_entry(db, context.audit_key, context.vault, "RETENTION_TTL_PRUNED",
            fmt::format(
                "Retention TTL ({} days) pruned {} sessions, {} focus blocks, {} documents, {} actions, {} chat "
                "threads, {} facts, {} procedures in vault '{}'",
                context.retention_days, sessions, focus_blocks, documents, actions, threads, facts, procedures, vault),
            context.deletion.time_ms));
    }
    return uint64_t(all);
}

} // namespace vembra::daemon::compliance
