#include "base/text.h"
#include "records/activity.h"
#include "rules/privacy.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/purge.h"
#include "storage/program/audit_log.h"
#include "storage/program/legal_holds.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage {

using records::ActivitySession;

// What came in through the doomed sessions and through nothing else, and what the rule itself names.
static Result<std::vector<std::string>> find_documents(
    Connection& db, std::string const& vault, rules::PublishedPrivacyRule const& rule)
{
    std::vector<std::string> found;
    TRY(db.each("SELECT DISTINCT w.artifact_id FROM work_actions w "
                "JOIN document_artifacts a ON a.artifact_id = w.artifact_id "
                "WHERE w.session_id IN doomed AND NOT EXISTS (SELECT 1 FROM work_actions o "
                "WHERE o.artifact_id = w.artifact_id AND COALESCE(o.session_id, '') NOT IN doomed)",
        [&](Row const& row) { found.emplace_back(row.text(0)); }));
    TRY(db.each(
        "SELECT artifact_id, title, file_path_or_url, app_name FROM document_artifacts WHERE vault_id = ?1",
        [&](Row const& row) {
            std::string const names = fmt::format("{}\n{}", row.text(1), text::file_name(row.text(2)));
            if (rules::matches_custom_privacy_rule({&rule, 1}, row.text(3), names, row.text(2)))
                found.emplace_back(row.text(0));
        },
        vault));
    return found;
}

bool keeps_out(rules::PublishedPrivacyRule const& rule, ActivitySession const& session)
{
    std::optional<std::string> const& url = session.browser_url ? session.browser_url : session.url_domain;
    return rules::matches_custom_privacy_rule({&rule, 1}, session.app_name, session.window_title, url)
        || (session.file_path && rules::matches_custom_privacy_rule({&rule, 1}, *session.file_path));
}

Result<uint64_t> delete_activity_session(Connection& db, ColumnCipher const& cipher, Deletion const& deletion,
    rules::PublishedPrivacyRule const& rule, ErasurePreview* told)
{
    std::string const& vault = cipher.vault().text();
    std::vector<std::string> sessions;
    std::vector<std::string> focus_blocks;
    TRY(db.each(
        "SELECT " + ActivitySession::record().columns + " FROM activity_sessions WHERE vault_id = ?1",
        [&](Row const& row) -> Result<void> {
            ActivitySession const session = TRY(read_record<ActivitySession>(row, &cipher));
            if (!keeps_out(rule, session))
                return {};
            sessions.push_back(session.id);
            if (session.focus_block_id)
                focus_blocks.push_back(*session.focus_block_id);
            return {};
        },
        vault));

    Forgetting forgetting(db, &cipher, deletion);
    TRY(forgetting.erasure().choose(sessions));
    std::vector<std::string> const documents = TRY(find_documents(db, vault, rule));
    int64_t const erased = TRY(forgetting.erase(RecordKind::Session, sessions)).records;
    TRY(forgetting.erase(RecordKind::FocusBlock, focus_blocks));
    TRY(forgetting.erase(RecordKind::Document, documents));
    TRY(forgetting.erase_what_tells_of_it());
    if (told)
        *told = std::move(forgetting.preview());
    return uint64_t(erased);
}

// With a preview it is only tried out.
static Result<uint64_t> purge(Storage& storage, rules::PublishedPrivacyRule const& rule, ErasurePreview* preview)
{
    uint64_t all = 0;
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        if (vault.is_space()) // what one keeps out of one's own memory stays with the team
            continue;
        if (TRY(storage.read_system([&](Connection& system) { return is_legal_hold_active(system, vault); })))
            continue;
        ColumnCipher const cipher = TRY(storage.cipher(vault));
        SecretBytes const audit_key = TRY(storage.audit_key(vault));
        ErasurePreview here;
        TRY(write_or_try(storage, vault, preview, [&](Connection& db) -> Result<void> {
            all += TRY(delete_activity_session(
                db, cipher, TRY(deletion_now(storage, db, "Excluded by a privacy rule")), rule, &here));
            if (!here.documents.empty()) // their names stand in the log of what was done with them
                TRY(scrub_audit_log_queries(db, audit_key, vault));
            return {};
        }));
        if (preview)
            *preview += here;
        else if (here.sessions + here.documents.size() > 0)
            wipe_traces(storage, vault);
    }
    return all;
}

Result<uint64_t> purge_what_a_rule_keeps_out(Storage& storage, rules::PublishedPrivacyRule const& rule)
{
    return purge(storage, rule, nullptr);
}

Result<ErasurePreview> preview_privacy_rule(Storage& storage, rules::PublishedPrivacyRule const& rule)
{
    ErasurePreview preview;
    TRY(purge(storage, rule, &preview));
    return preview;
}

} // namespace vembra::storage
