#include "base/text.h"
#include "records/activity.h"
#include "rules/privacy.h"
#include "storage/databases/record_rows.h"
#include "storage/erasure/purge.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage {

using records::ActivitySession;

static Result<ActivitySession> read_session(Row const& row, ColumnCiphers const& ciphers)
{
    ActivitySession session = TRY(read_record<ActivitySession>(row));
    for (std::string* text : {&session.window_title, session.file_path ? &*session.file_path : nullptr,
             session.browser_url ? &*session.browser_url : nullptr}) {
        if (!text || !ColumnCipher::is_sealed(*text))
            continue;
        auto const cipher = ciphers.find(VaultId(session.vault_id).text());
        if (cipher == ciphers.end())
            return fail(ErrorCode::Locked, fmt::format("Vault '{}' is locked", session.vault_id));
        *text = TRY(cipher->second.open(session.id, *text));
    }
    return session;
}

// What came in through the doomed sessions and through nothing else, and what the rule itself names.
static Result<std::vector<std::string>> find_documents(Connection& db, rules::PublishedPrivacyRule const& rule)
{
    std::vector<std::string> found;
    TRY(db.each("SELECT DISTINCT w.artifact_id FROM work_actions w "
                "JOIN document_artifacts a ON a.artifact_id = w.artifact_id "
                "WHERE w.session_id IN doomed AND NOT EXISTS (SELECT 1 FROM work_actions o "
                "WHERE o.artifact_id = w.artifact_id AND COALESCE(o.session_id, '') NOT IN doomed)",
        [&](Row const& row) { found.emplace_back(row.text(0)); }));
    TRY(db.each("SELECT artifact_id, title, file_path_or_url, app_name FROM document_artifacts", [&](Row const& row) {
        std::string const names = fmt::format("{}\n{}", row.text(1), text::file_name(row.text(2)));
        if (rules::matches_custom_privacy_rule({&rule, 1}, row.text(3), names, row.text(2)))
            found.emplace_back(row.text(0));
    }));
    return found;
}

static bool matches(rules::PublishedPrivacyRule const& rule, ActivitySession const& session)
{
    std::optional<std::string> const& url = session.browser_url ? session.browser_url : session.url_domain;
    return rules::matches_custom_privacy_rule({&rule, 1}, session.app_name, session.window_title, url);
}

Result<uint64_t> delete_activity_session(
    Connection& db, ColumnCiphers const& ciphers, Deletion const& deletion, rules::PublishedPrivacyRule const& rule)
{
    std::vector<std::string> sessions;
    std::vector<std::string> focus_blocks;
    TRY(db.each(
        "SELECT " + ActivitySession::record().columns + " FROM activity_sessions", [&](Row const& row) -> Result<void> {
            ActivitySession const session = TRY(read_session(row, ciphers));
            if (!matches(rule, session))
                return {};
            sessions.push_back(session.id);
            if (session.focus_block_id)
                focus_blocks.push_back(*session.focus_block_id);
            return {};
        }));

    Erasure erasure(db, deletion);
    TRY(erasure.choose(sessions));
    std::vector<std::string> const documents = TRY(find_documents(db, rule));
    int64_t const erased = TRY(erasure.erase(RecordKind::Session)).records;
    TRY(erasure.choose(focus_blocks));
    TRY(erasure.erase(RecordKind::FocusBlock));
    TRY(erasure.choose(documents));
    TRY(erasure.erase(RecordKind::Document));
    return uint64_t(erased);
}

Result<uint64_t> purge_what_a_rule_keeps_out(Storage& storage, rules::PublishedPrivacyRule const& rule)
{
    uint64_t all = 0;
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        if (TRY(storage.read_system([&](Connection& system) { return is_legal_hold_active(system, vault); })))
            continue;
        ColumnCiphers const ciphers = TRY(ciphers_of_rows(storage, vault));
        uint64_t const erased = TRY(storage.write(vault, [&](Connection& db) -> Result<uint64_t> {
            return delete_activity_session(
                db, ciphers, TRY(deletion_now(storage, db, "Excluded by a privacy rule")), rule);
        }));
        if (erased)
            wipe_traces(storage, vault);
        all += erased;
    }
    return all;
}

} // namespace vembra::storage
