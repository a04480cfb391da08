#include "base/lists.h"
#include "base/path_text.h"
#include "base/text.h"
#include "protocol/hlc.h"
#include "records/activity.h"
#include "records/documents.h"
#include "resolver/git.h"
#include "rules/places.h"
#include "rules/privacy.h"
#include "storage/activity/projects.h"
#include "storage/databases/care.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/put_aside.h"
#include "storage/erasure/purge.h"
#include "storage/program/audit_log.h"
#include "storage/program/legal_holds.h"
#include "storage/storage.h"

#include <algorithm>
#include <set>

namespace vembra::storage {

using records::ActivitySession;
using records::DocumentArtifact;
using records::WorkAction;
namespace fs = std::filesystem;

Unwanted unwanted_by(rules::PublishedPrivacyRule const& rule)
{
    auto const is_file = [rule](std::string const& path) {
        return !text::contains(path, "://") && rules::matches_custom_privacy_rule({&rule, 1}, path_of_text(path));
    };
    auto const is_folder = [is_file](std::string const& path) { return is_file(path + "/"); };
    auto const is_name = [rule](std::optional<std::string> const& name) {
        return name && rules::matches_custom_privacy_rule({&rule, 1}, "", *name);
    };
    return {
        .reason = "Excluded by a privacy rule",
        .is_session =
            [=](ActivitySession const& session) {
                std::optional<std::string> const& url = session.browser_url ? session.browser_url : session.url_domain;
                return rules::matches_custom_privacy_rule({&rule, 1}, session.app_name, session.window_title, url)
                    || (session.file_path && is_file(*session.file_path))
                    || (session.workspace_path && is_folder(*session.workspace_path)) || is_name(session.project_name)
                    || is_name(session.git_branch) || is_name(session.staged_commit_message);
            },
        .is_document =
            [=](DocumentArtifact const& document) {
                return rules::matches_custom_privacy_rule(
                           {&rule, 1}, document.app_name.value_or(""), document.title, document.file_path_or_url)
                    || is_file(document.file_path_or_url) || is_name(document.project_name)
                    || (document.artifact_id.starts_with("clip_") && is_name(document.metadata_json)); // names its site
            },
        .is_folder = is_folder,
        .is_file_name = is_file,
        .is_name = is_name,
        .place = rules::is_place(rule.pattern) ? std::optional(rule.pattern) : std::nullopt,
    };
}

Unwanted unwanted_since(std::vector<std::string> const& addresses, int64_t since_ms)
{
    return {
        .reason = "The page showed what a privacy rule excludes",
        .is_session =
            [=](ActivitySession const& session) {
                return session.browser_url && is_one_of(*session.browser_url, addresses)
                    && session.end_time >= since_ms;
            },
        .is_document =
            [=](DocumentArtifact const& document) {
                return document.source_kind == records::DocumentSourceKind::UiaViewport
                    && is_one_of(document.file_path_or_url, addresses);
            },
        .is_folder = [](std::string const&) { return false; },
        .is_file_name = [](std::string const&) { return false; },
        .is_name = [](std::optional<std::string> const&) { return false; },
        .since_ms = since_ms,
    };
}

// What came in through the doomed sessions and through nothing else, and what is unwanted itself.
static Result<std::vector<std::string>> find_documents(
    Connection& db, ColumnCipher const& cipher, Unwanted const& unwanted)
{
    std::vector<std::string> found;
    TRY(db.each("SELECT DISTINCT w.artifact_id FROM work_actions w "
                "JOIN document_artifacts a ON a.artifact_id = w.artifact_id "
                "WHERE w.session_id IN doomed AND NOT EXISTS (SELECT 1 FROM work_actions o "
                "WHERE o.artifact_id = w.artifact_id AND COALESCE(o.session_id, '') NOT IN doomed)",
        [&](Row const& row) { found.emplace_back(row.text(0)); }));
    for (DocumentArtifact const& document : TRY(load<DocumentArtifact>(db, &cipher,
             "WHERE vault_id = ?1 AND last_accessed_ms >= ?2", cipher.vault().text(), unwanted.since_ms))) {
        if (unwanted.is_document(document))
            found.push_back(document.artifact_id);
    }
    return found;
}

namespace {
// "Edited plan.md (+12/-3 lines)"
std::string name_in(std::string_view summary)
{
    constexpr std::string_view EDITED = "Edited ";
    size_t const end = summary.rfind(" (+");
    return std::string(
        summary.starts_with(EDITED) && end != summary.npos ? summary.substr(EDITED.size(), end - EDITED.size()) : "");
}

// An edit that was noticed by a repository tells the name of its file, and when somebody worked there. Which folder the
// file lies in is known by that.
class UnwantedEdits {
public:
    explicit UnwantedEdits(Unwanted const& unwanted)
        : m_unwanted(unwanted)
    {
        if (!unwanted.place)
            return;
        fs::path const place = path_of_text(*unwanted.place);
        m_names.insert(text::repaired(place.filename().native()));
        std::error_code error;
        constexpr auto OPTIONS = fs::directory_options::skip_permission_denied;
        for (fs::recursive_directory_iterator entry(place, OPTIONS, error); !error && entry != fs::end(entry);
             entry.increment(error))
            m_names.insert(text::repaired(entry->path().filename().native()));
        m_is_part_of_repository = resolver::git::find_repository(place.parent_path()).has_value();
    }

    void note(ActivitySession const& session)
    {
        if (!m_unwanted.place || !session.workspace_path)
            return;
        bool const is_in_place = m_unwanted.is_folder(*session.workspace_path);
        if (is_in_place || m_unwanted.place->starts_with(*session.workspace_path + "/"))
            m_stays.push_back({session.start_time, session.end_time, session.origin_device_id,
                is_in_place && !m_is_part_of_repository});
    }

    Result<std::vector<std::string>> find(Connection& db, ColumnCipher const& cipher) const
    {
        std::vector<std::string> found;
        for (WorkAction const& action : TRY(load<WorkAction>(db, &cipher,
                 "WHERE vault_id = ?1 AND session_id IS NULL AND artifact_id IS NULL AND timestamp_ms >= ?2",
                 cipher.vault().text(), m_unwanted.since_ms))) {
            if (is_unwanted(action))
                found.push_back(action.action_id);
        }
        return found;
    }

private:
    struct Stay {
        int64_t start_ms;
        int64_t end_ms;
        std::optional<std::string> device; // the earliest versions named none
        bool is_all_unwanted; // nothing else could be edited from there
    };

    bool is_unwanted(WorkAction const& action) const
    {
        std::string const name = name_in(action.summary);
        auto const stamp = protocol::parse_hlc(action.hlc_timestamp);
        return m_unwanted.is_file_name(name) || std::ranges::any_of(m_stays, [&](Stay const& stay) {
            return action.timestamp_ms >= stay.start_ms && action.timestamp_ms <= stay.end_ms
                && (!stamp || !stay.device || stamp->node == protocol::normalize_device_id(*stay.device))
                && (stay.is_all_unwanted || m_names.contains(name));
        });
    }

    Unwanted const& m_unwanted;
    std::set<std::string> m_names;
    bool m_is_part_of_repository = false;
    std::vector<Stay> m_stays;
};
} // namespace

static Result<void> erase_names_in_projects(Connection& db, VaultId const& vault, Unwanted const& unwanted)
{
    std::vector<std::tuple<std::string, std::optional<std::string>, std::optional<std::string>>> projects;
    TRY(db.each(
        "SELECT id, last_branch, git_remote FROM projects WHERE vault_id = ?1",
        [&](Row const& row) {
            projects.emplace_back(row.get<std::string>(0), row.get<std::optional<std::string>>(1),
                row.get<std::optional<std::string>>(2));
        },
        vault.text()));
    for (auto& [id, branch, remote] : projects) {
        if (!unwanted.is_name(branch) && !unwanted.is_name(remote))
            continue;
        TRY(db.run("UPDATE projects SET last_branch = ?2, git_remote = ?3 WHERE id = ?1", id,
            unwanted.is_name(branch) ? std::nullopt : branch, unwanted.is_name(remote) ? std::nullopt : remote));
    }
    return {};
}

// Unwanted sessions go with the focus blocks that they belonged to and the documents that came in through them, and
// documents, edits and projects that are unwanted themselves. Gives the number of sessions.
static Result<uint64_t> delete_activity_session(Connection& db, ColumnCipher const& cipher,
    SecretBytes const& audit_key, Deletion const& deletion, Unwanted const& unwanted, UnwantedEdits& edits,
    ErasurePreview& told)
{
    Forgetting forgetting(db, &cipher, deletion);
    std::vector<std::string> sessions;
    std::vector<std::string> focus_blocks;
    TRY(db.each(
        "SELECT " + ActivitySession::record().columns
            + " FROM activity_sessions WHERE vault_id = ?1 AND end_time >= ?2",
        [&](Row const& row) -> Result<void> {
            ActivitySession const session = TRY(read_record<ActivitySession>(row, &cipher));
            edits.note(session);
            if (!unwanted.is_session(session))
                return {};
            sessions.push_back(session.id);
            forgetting.add_to_log_search(
                {session.window_title, {session.browser_url.value_or(""), session.file_path.value_or("")}});
            if (session.focus_block_id)
                focus_blocks.push_back(*session.focus_block_id);
            return {};
        },
        cipher.vault().text(), unwanted.since_ms));

    std::vector<std::string> actions = TRY(edits.find(db, cipher));
    TRY(forgetting.erasure().choose(sessions));
    std::vector<std::string> const documents = TRY(find_documents(db, cipher, unwanted));
    TRY(forgetting.erasure().choose(documents));
    TRY(db.each("SELECT action_id FROM work_actions WHERE artifact_id IN doomed",
        [&](Row const& row) { actions.emplace_back(row.text(0)); }));
    TRY(forgetting.erase(RecordKind::WorkAction, actions));
    int64_t const erased = TRY(forgetting.erase(RecordKind::Session, sessions)).records;
    TRY(forgetting.erase(RecordKind::FocusBlock, focus_blocks));
    TRY(forgetting.erase(RecordKind::Document, documents));
    for (ProjectPlace const& project : TRY(list_project_places(db, cipher.vault()))) {
        if ((!project.root_path.empty() && unwanted.is_folder(project.root_path)) || unwanted.is_name(project.name))
            forgetting.forget_project(
                cipher.vault(), project.name); // who goes on with it elsewhere is seen there again
    }
    TRY(erase_names_in_projects(db, cipher.vault(), unwanted));
    TRY(forgetting.erase_what_tells_of_it());
    TRY(forgetting.scrub_log(audit_key, cipher.vault()));
    told = std::move(forgetting.preview());
    return uint64_t(erased);
}

// With a preview it is only tried out.
static Result<uint64_t> purge(Storage& storage, Unwanted const& unwanted, ErasurePreview* preview)
{
    uint64_t all = 0;
    UnwantedEdits edits(unwanted); // reads the disk, so it comes before the locks
    std::vector<VaultId> vaults = TRY(storage.list_vault_ids());
    vaults.push_back(put_aside());
    for (VaultId const& vault : vaults) {
        if (vault.is_space()) // what one keeps out of one's own memory stays with the team
            continue;
        VaultId const& held = vault == put_aside() ? VaultId::personal() : vault;
        if (TRY(storage.read_system([&](Connection& system) { return is_legal_hold_active(system, held); })))
            continue;
        ColumnCipher const cipher = TRY(storage.cipher(vault));
        SecretBytes const audit_key = TRY(storage.audit_key(vault));
        ErasurePreview here;
        TRY(write_or_try(storage, vault, preview, [&](Connection& db) -> Result<void> {
            all += TRY(delete_activity_session(
                db, cipher, audit_key, TRY(deletion_now(storage, db, unwanted.reason)), unwanted, edits, here));
            return {};
        }));
        if (preview)
            *preview += here;
        else if (here.sessions + here.documents.size() + here.edits == 0)
            continue;
        else if (unwanted.since_ms == 0)
            wipe_traces(storage, vault);
        else
            erase_from_copies_since(storage, vault, unwanted.since_ms);
    }
    return all;
}

Result<uint64_t> purge_unwanted(Storage& storage, Unwanted const& unwanted)
{
    return purge(storage, unwanted, nullptr);
}

Result<ErasurePreview> preview_privacy_rule(Storage& storage, rules::PublishedPrivacyRule const& rule)
{
    ErasurePreview preview;
    TRY(purge(storage, unwanted_by(rule), &preview));
    return preview;
}

} // namespace vembra::storage
