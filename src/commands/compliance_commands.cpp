#include "commands/compliance_commands.h"

#include "base/lists.h"
#include "base/text.h"
#include "commands/registry.h"
#include "connectors/calendar.h"
#include "connectors/connectors.h"
#include "daemon/capture/focus.h"
#include "daemon/capture/tracker.h"
#include "daemon/care/backup.h"
#include "daemon/care/compliance.h"
#include "daemon/care/compliance_status.h"
#include "daemon/care/gdpr_export.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/status.h"
#include "enterprise/spaces/team_spaces.h"
#include "storage/erasure/purge.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/archive_keys.h"

#include <fmt/format.h>

namespace vembra::commands {

using daemon::ComplianceStatusSnapshot;
using daemon::sync::BackupImportReceipt;
using daemon::sync::BackupReceipt;
using storage::AuditChainVerification;
using storage::GdprPurgeReceipt;

namespace {

bool is_any(records::ActivitySession const&)
{
    return true;
}

// What runs now mustn't write what is to be erased, nor remember it afterwards.
void let_go_of_work(
    daemon::DaemonRuntimeState& daemon, std::function<bool(records::ActivitySession const&)> const& is_to_be_erased)
{
    daemon.lock_left_vaults(); // so that long work finds its key gone
    (void)daemon.load_vault_again();
    daemon.activity().flush();
    daemon.activity().wait();
    daemon.worker().wait();
    daemon.activity().forget(is_to_be_erased);
    daemon.work_actions().forget();
    daemon.connectors().end_fetching();
}

// The change is made whether it can be told or not.
void tell_of_new_state(Context const& context)
{
    if (auto const status = ComplianceStatusSnapshot::build_for_active_vault(context.daemon))
        context.emit("compliance-state-changed", *status);
}

void tell_of_erasure(Context const& context)
{
    tell_of_new_state(context);
    if (auto const privacy = daemon::privacy_snapshot(context.daemon))
        context.emit("privacy-state-changed", *privacy);
}

Result<ComplianceStatusSnapshot> get_compliance_status(Context const& context)
{
    return ComplianceStatusSnapshot::build_for_active_vault(context.daemon);
}

Result<AuditChainVerification> verify_compliance_audit_chain(Context const& context)
{
    return daemon::compliance::verify_vault_audit_chain(context.daemon.storage(), context.daemon.active_vault_id());
}

// What concerns the whole memory of a team isn't one member's to decide. Gives a team that nobody shares yet.
Result<std::optional<enterprise::LocalTeamSpaceRecord>> own_team(storage::Storage& storage, VaultId const& vault)
{
    auto team = vault.is_space() ? TRY(enterprise::get_team_space(storage, vault.body())) : std::nullopt;
    if (team && team->control_plane_url)
        return fail(ErrorCode::Invalid,
            fmt::format("The memory of '{}' belongs to the whole team. What you forget there one by one goes from "
                        "everybody.",
                team->display_name));
    return team;
}

Result<ComplianceStatusSnapshot> update_compliance_settings(
    Context const& context, ComplianceMode mode, uint32_t retention_days, bool allow_cloud_llm)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    VaultId const vault = daemon.active_vault_id();
    TRY(own_team(daemon.storage(), vault));
    daemon.activity().flush();
    TRY(daemon::compliance::update_compliance_policy(
        daemon.storage(), vault, mode, retention_days, allow_cloud_llm && mode != ComplianceMode::HipaaStrict));
    daemon.privacy_gate().set_compliance_mode(mode);
    if (retention_days)
        TRY(daemon::compliance::enforce_retention_ttl(daemon.storage(), vault));
    auto status = TRY(ComplianceStatusSnapshot::build_for_vault(daemon, vault));
    context.emit("compliance-state-changed", status);
    return status;
}

// What was to limit the erasure and doesn't must not erase everything.
Result<GdprPurgeReceipt> gdpr_purge_data(Context const& context, std::optional<int64_t> since_ms,
    std::optional<std::string> project_name, std::optional<std::string> reason, std::optional<int64_t> until_ms)
{
    constexpr int64_t NOTHING_IS_OLDER_MS = 946'684'800'000; // 2000; the seconds of our days are far below
    if (project_name && text::trim(*project_name).empty())
        return fail(ErrorCode::Invalid, "projectName is blank. Without it, the whole memory is erased.");
    if (since_ms && *since_ms < NOTHING_IS_OLDER_MS)
        return fail(ErrorCode::Invalid,
            "sinceMs is a time before 2000. It counts milliseconds; without it, the whole memory is erased.");
    VaultId const vault = context.daemon.active_vault_id();
    std::string const project = text::lower(text::trim(project_name.value_or("")));
    let_go_of_work(context.daemon, [&](records::ActivitySession const& session) {
        return (!since_ms || session.start_time >= *since_ms || (until_ms && session.end_time > *since_ms))
            && (!until_ms || session.start_time < *until_ms)
            && (project.empty() || text::lower(session.project_name.value_or("")) == project);
    });
    auto receipt = TRY(storage::gdpr_purge(
        context.daemon.storage(), vault, since_ms, project_name.value_or(""), reason.value_or(""), until_ms));
    if (project.empty()) { // what is planned belongs to none
        int64_t const now = context.daemon.clock().now_ms();
        TRY(connectors::forget_events(
            context.daemon.storage(), vault, [&](connectors::CalendarEventRecord const& event) {
                return (!since_ms && !until_ms)
                    || (event.end_ms > since_ms.value_or(0) && event.start_ms < until_ms.value_or(now));
            }));
    }
    tell_of_erasure(context);
    return receipt;
}

Result<storage::ErasurePreview> preview_purge(Context const& context, std::optional<int64_t> since_ms,
    std::optional<int64_t> until_ms, std::optional<std::string> project_name)
{
    TRY(context.daemon.storage().cipher(context.daemon.active_vault_id())); // it names documents
    context.daemon.activity().flush();
    return storage::preview_purge(
        context.daemon.storage(), context.daemon.active_vault_id(), since_ms, project_name.value_or(""), until_ms);
}

Result<GdprPurgeReceipt> crypto_shred_memory(Context const& context)
{
    VaultId const vault = context.daemon.active_vault_id();
    storage::Storage& storage = context.daemon.storage();
    auto const team = TRY(own_team(storage, vault));
    let_go_of_work(context.daemon, is_any);
    auto shredded = storage::crypto_shred(storage, vault);
    if (shredded && team) // nobody else could give it a new key
        TRY(enterprise::upsert_team_space(storage,
            {team->tenant_id, team->space_id, team->slug, team->display_name, team->role, team->compliance_mode}));
    context.daemon.lock_left_vaults(); // the user may have switched meanwhile
    (void)context.daemon.load_vault_again(); // with its new key; a vault may be left without one
    context.daemon.activity().forget(is_any); // those that began meanwhile are gone, too
    auto receipt = TRY(std::move(shredded));
    TRY(connectors::forget_events(storage, vault, [](auto const&) { return true; }));
    tell_of_erasure(context);
    if (auto const state = daemon::vault_state(storage, context.daemon.active_vault()))
        context.emit("vault-state-changed", *state); // no passphrase lies on the new key
    return receipt;
}

// Whether backups open on other computers, too. The first one that is to do so needs a passphrase.
Result<bool> has_backup_passphrase(Context const& context)
{
    return TRY(storage::sealed_archive_key(context.daemon.storage(), context.daemon.active_vault_id())).has_value();
}

Result<BackupReceipt> export_vbz_backup(
    Context const& context, std::optional<std::string> destination_path, std::optional<std::string> typed)
{
    if (typed) {
        WipedText const passphrase(std::move(*typed));
        VaultId const vault = TRY(context.daemon.open_vault()).id;
        TRY(storage::put_archive_key_under_passphrase(context.daemon.storage(), vault, passphrase.text()));
    }
    auto receipt = TRY(daemon::sync::export_vbz_backup(context.daemon, destination_path));
    tell_of_new_state(context);
    return receipt;
}

Result<bool> backup_needs_passphrase(Context const& context, std::string file_path)
{
    return daemon::sync::needs_passphrase(context.daemon, file_path);
}

Result<BackupImportReceipt> import_vbz_backup(
    Context const& context, std::string file_path, std::optional<std::string> typed)
{
    WipedText const passphrase(typed.value_or(""));
    if (typed)
        wipe(*typed);
    auto receipt = TRY(daemon::sync::import_vbz_backup(
        context.daemon, file_path, typed ? std::optional<std::string_view>(passphrase.text()) : std::nullopt));
    tell_of_new_state(context);
    context.emit("sessions-updated", daemon::load_today_sessions(context.daemon, context.daemon.active_vault_id()));
    if (receipt.imported_work_actions) {
        context.emit("work-actions-updated", true);
        context.emit("recent-activity-updated", true);
    }
    return receipt;
}

} // namespace

Result<std::string> export_gdpr_archive(
    Context const& context, std::optional<std::string> format, std::optional<std::string> vault_id)
{
    storage::Storage& storage = context.daemon.storage();
    VaultId const vault = vault_id ? VaultId(*vault_id) : context.daemon.active_vault_id();
    TRY(storage.cipher(vault)); // what the archive holds in clear, a locked vault doesn't tell
    context.daemon.activity().flush();
    auto const archive = TRY(daemon::compliance::gather_gdpr_export(storage, vault));
    std::string const asked_for = format.value_or("json");
    bool const for_people = is_one_of(text::ascii_lower(asked_for), {"markdown", "md"});
    std::string exported = for_people ? daemon::compliance::build_gdpr_export_report(archive)
                                      : daemon::compliance::build_gdpr_export_archive(archive);
    storage::note_audit_event(storage, vault, "DATA_EXPORTED",
        fmt::format("GDPR Art. 20 export generated in format: {} (sessions: {})", asked_for, archive.total_sessions));
    return exported;
}

void add_compliance_commands(CommandRegistry& commands)
{
    commands.add("get_compliance_status", "Compliance status", {}, get_compliance_status);
    commands.add("verify_compliance_audit_chain", "Audit chain verification", {}, verify_compliance_audit_chain);
    commands.add("update_compliance_settings", "Compliance settings",
        {"complianceMode", "retentionDays", "allowCloudLlm"}, update_compliance_settings);
    commands.add("gdpr_purge_data", "GDPR purge", {"sinceMs", "projectName", "reason", "untilMs"}, gdpr_purge_data,
        UnknownMembers::Refused);
    commands.add("preview_purge", "Purge preview", {"sinceMs", "untilMs", "projectName"}, preview_purge);
    commands.add("crypto_shred_memory", "Crypto-shred", {}, crypto_shred_memory);
    commands.add("has_backup_passphrase", "Backup passphrase", {}, has_backup_passphrase);
    commands.add("export_vbz_backup", "Backup export", {"destinationPath", "passphrase"}, export_vbz_backup);
    commands.add("backup_needs_passphrase", "Backup passphrase", {"filePath"}, backup_needs_passphrase);
    commands.add("import_vbz_backup", "Backup import", {"filePath", "passphrase"}, import_vbz_backup);
    commands.add("export_gdpr_archive", "GDPR export", {"format", "vaultId"}, export_gdpr_archive);
}

} // namespace vembra::commands
