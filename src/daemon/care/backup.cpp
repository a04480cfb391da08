#include "daemon/care/backup.h"

#include "base/date_text.h"
#include "base/text.h"
#include "daemon/care/backup_files.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/activity/project_intelligence.h"
#include "storage/activity/projects.h"
#include "storage/documents/documents.h"
#include "storage/erasure/purge.h"
#include "storage/program/audit_log.h"
#include "storage/sync/tombstones.h"
#include "sync/merge_changes.h"
#include "sync/outbound.h"

#include <fmt/format.h>
#include <map>

namespace fs = std::filesystem;

namespace vembra::daemon::sync {

using namespace records;

records::RecordTable const& BackupImportReceipt::record()
{
    using R = BackupImportReceipt;
    static RecordTable const table("BackupImportReceipt", "",
        {
            field(&R::file_path, "file_path"),
            field(&R::imported_sessions, "imported_sessions"),
            field(&R::imported_tombstones, "imported_tombstones"),
            field(&R::origin_device_id, "origin_device_id"),
            field(&R::message, "message"),
            field(&R::imported_focus_blocks, "imported_focus_blocks"),
            field(&R::imported_document_artifacts, "imported_document_artifacts"),
            field(&R::imported_work_actions, "imported_work_actions"),
            field(&R::imported_chat_threads, "imported_chat_threads"),
            field(&R::imported_chat_messages, "imported_chat_messages"),
            field(&R::imported_kg_entities, "imported_kg_entities"),
            field(&R::imported_kg_relations, "imported_kg_relations"),
            field(&R::imported_document_chunks, "imported_document_chunks"),
            field(&R::imported_decisions, "imported_decisions"),
            field(&R::earlier_texts, "earlier_texts"),
        });
    return table;
}

namespace {

// The key of another computer's backup, out of the files that lie beside it.
Result<SecretBytes> find_key(fs::path const& first, std::string_view passphrase)
{
    for (storage::SealedArchiveKey const& sealed : find_key_files(first)) {
        auto key = storage::open_archive_key(sealed, passphrase);
        std::vector<SecretBytes> to_try;
        if (key)
            to_try.push_back(key->copy());
        if (key && read_archive(first, to_try))
            return std::move(*key);
    }
    return fail(ErrorCode::Invalid, "It doesn't open with this passphrase.");
}

Error no_help(Error const& why, fs::path const& first, uint64_t key_generation)
{
    if (why.code == ErrorCode::NotFound || why.code == ErrorCode::Io)
        return why;
    if (why.code == ErrorCode::Locked && key_generation > 1)
        return {ErrorCode::Unreadable,
            fmt::format("Cannot decrypt .vbz backup: vault encryption key was rotated (e.g. by Crypto-Shredding / GDPR "
                        "Art. 17 erasure, keyGeneration={}), rendering prior DEK-bound ciphertexts permanently "
                        "unrecoverable by design.",
                key_generation)};
    std::string text =
        fmt::format("Failed to decrypt or decode .vbz backup: {}. Note: If this backup was exported under a wrapped "
                    "passphrase or different vault DEK, unlock the vault first.",
            why.message);
    if (why.code == ErrorCode::Locked)
        text +=
            fmt::format(" If another computer made it, {} must lie beside it.", key_file(first).filename().string());
    return {why.code, std::move(text)};
}

// Members share the key of an organisation's vault. None of them may change what is another's own.
Result<VaultId> check_vault(VbzPayload const& payload, VaultId const& active)
{
    VaultId const vault(payload.vault_id);
    if (vault != active && (vault.is_isolated() || active.is_isolated()))
        return fail(ErrorCode::Invalid,
            fmt::format("This backup is of vault '{}', and vault '{}' is open", vault.text(), active.text()));
    for (SyncTombstoneRecord const& tombstone : payload.tombstones) {
        if (VaultId(tombstone.vault_id) != vault)
            return fail(ErrorCode::Invalid,
                fmt::format("This backup of vault '{}' would delete something in vault '{}'", vault.text(),
                    tombstone.vault_id));
    }
    return vault;
}

// Backups of earlier versions are numbered and say nothing else of what belongs to them: "memory.2.vbz".
Result<std::vector<fs::path>> numbered_archives(fs::path const& first, std::vector<SecretBytes> const& keys)
{
    std::vector<fs::path> archives {first};
    while (true) {
        fs::path next = first;
        next.replace_extension(fmt::format("{}{}", archives.size() + 1, first.extension().string()));
        auto const payload = read_archive(next, keys);
        if (!payload && payload.error().code != ErrorCode::NotFound && payload.error().code != ErrorCode::Locked)
            return fail(payload.error());
        if (!payload || payload->backup_part) // it is another backup's
            return archives;
        archives.push_back(std::move(next));
    }
}

// All files of a backup in the order in which their records were written, once they are known to be there and whole.
Result<std::vector<fs::path>> find_archives(fs::path const& first, std::vector<SecretBytes> const& keys)
{
    auto const part = TRY(read_archive(first, keys)).backup_part;
    if (!part)
        return numbered_archives(first, keys);
    if (part->number != 1)
        return fail(ErrorCode::Invalid,
            fmt::format("{} is a later file of a backup. Choose the first, whose name has no number.",
                first.filename().string()));
    std::vector<fs::path> archives;
    std::vector<std::string> missing;
    for (BackupPart next {part->backup_id, 2}; next.number <= part->count; ++next.number) {
        archives.push_back(find_archive_file(first, next));
        if (archives.back().empty())
            missing.push_back(archive_file(first, next).filename().string());
    }
    if (!missing.empty())
        return fail(ErrorCode::NotFound,
            fmt::format("This backup has {} files, and not all are here. Copy these beside it, too: {}", part->count,
                fmt::join(missing, ", ")));
    for (fs::path const& archive : archives) {
        if (auto const payload = read_archive(archive, keys); !payload)
            return fail(payload.error().prefixed(fmt::format("{} is damaged: ", archive.filename().string())));
    }
    archives.push_back(first);
    return archives;
}

fs::path path_of(std::string_view typed)
{
    return text::trim_chars(text::trim_chars(text::trim(typed), "\""), "'");
}

} // namespace

Result<bool> needs_passphrase(DaemonRuntimeState& daemon, std::string_view path_text)
{
    auto const active = daemon.open_vault();
    if (!active)
        return fail(ErrorCode::Locked, "Vault is locked");
    fs::path const path = path_of(path_text);
    auto const first = read_archive(path, TRY(storage::keys_for_backups(daemon.storage(), active->id)));
    if (!first && first.error().code == ErrorCode::Locked && !find_key_files(path).empty())
        return true;
    return first ? Result<bool>(false) : fail(no_help(first.error(), path, active->generation()));
}

// Documents are named after their text, so that the same one may have been kept here and forgotten where the backup was
// made. Whoever brings a backup back wants more, not less: what is kept here stays.
static Result<void> leave_documents_alone(storage::Storage& storage, VaultId const& vault, VbzPayload& payload)
{
    return storage.read(vault, [&](storage::Connection& db) -> Result<void> {
        TRY(storage::sync::NamesHere().put_into(db, payload.tombstones));
        std::vector<SyncTombstoneRecord> others;
        for (SyncTombstoneRecord& tombstone : payload.tombstones) {
            if (!TRY(storage::get_document_artifact(db, vault, tombstone.entity_id)))
                others.push_back(std::move(tombstone));
        }
        payload.tombstones = std::move(others);
        return {};
    });
}

namespace {

// The texts that files had when a backup was made, and that later saves have replaced here. Whoever brings a backup
// back may look for just these. They get names of their own, or the next save would replace them again. What has left
// the memory together with its file was unwanted, and stays away.
class EarlierTexts {
public:
    explicit EarlierTexts(DaemonRuntimeState& daemon)
        : m_daemon(daemon)
    {
    }
    Result<void> keep(VaultId const&, VbzPayload&);
    size_t count() const { return m_paths.size(); }

private:
    DaemonRuntimeState& m_daemon;
    std::map<std::string, std::string> m_paths; // by their documents
};

// "/home/me/plan (2026-12-30 14.05).md"
void name_by_date(DocumentArtifact& document)
{
    CivilTime const time = TimeZone::local().civil(document.last_accessed_ms);
    std::string const date = fmt::format(" ({} {:02}.{:02})", date_text(time), time.hour, time.minute);
    std::string& path = document.file_path_or_url;
    size_t const begin = path.size() - text::file_name(path).size();
    size_t const dot = path.rfind('.');
    path.insert(dot == path.npos || dot <= begin ? path.size() : dot, date);
    document.source_path = path;
    document.title += date;
}

Result<void> EarlierTexts::keep(VaultId const& vault, VbzPayload& payload)
{
    constexpr std::string_view IS_EARLIER =
        "SELECT EXISTS (SELECT 1 FROM sync_tombstones WHERE entity_id = ?1 AND entity_kind = ?2 AND reason = ?3) "
        "AND NOT EXISTS (SELECT 1 FROM document_artifacts WHERE artifact_id = ?1) "
        "AND EXISTS (SELECT 1 FROM document_artifacts WHERE file_path_or_url = ?4 AND +vault_id = ?5)";
    TRY(m_daemon.storage().read(vault, [&](storage::Connection& db) -> Result<void> {
        for (DocumentArtifact& document : payload.document_artifacts) {
            if (!TRY(db.one<bool>(IS_EARLIER, document.artifact_id, name_of(storage::RecordKind::Document),
                    storage::REPLACED, document.file_path_or_url, vault.text())))
                continue;
            name_by_date(document);
            document.hlc_timestamp = m_daemon.hlc().now(); // it is stored again
            m_paths.emplace(document.artifact_id, document.file_path_or_url);
        }
        return {};
    }));
    for (DocumentChunkV2& passage : payload.document_chunks) {
        if (auto const found = m_paths.find(passage.artifact_id); found != m_paths.end()) {
            passage.source_path = found->second;
            passage.hlc_timestamp = m_daemon.hlc().now();
        }
    }
    return {};
}

} // namespace

namespace {

// A project comes back with what belongs to it, and not when that has been erased since.
class Projects {
public:
    Projects(storage::Storage& storage, VaultId const& vault)
        : m_storage(storage)
        , m_vault(vault)
    {
    }
    Result<void> add(VbzPayload&); // before the records that belong to them
    Result<void> finish(); // after all of them

private:
    storage::Storage& m_storage;
    VaultId const& m_vault;
    int64_t const m_since_ms = m_storage.clock().now_ms();
    std::vector<ProjectIntelligenceRecord> m_worked_out;
};

Result<void> Projects::add(VbzPayload& payload)
{
    std::ranges::move(payload.project_intelligence, std::back_inserter(m_worked_out));
    return m_storage.write(m_vault, [&](storage::Connection& db) -> Result<void> {
        for (ProjectRecord const& project : payload.projects) {
            if (!TRY(db.first<int>(
                    "SELECT 1 FROM projects WHERE vault_id = ?1 AND name = ?2", m_vault.text(), project.name)))
                TRY(storage::upsert_project_by_name(db, m_vault,
                    {.name = project.name,
                        .root_path = project.root_path,
                        .git_remote = project.git_remote,
                        .last_branch = project.last_branch,
                        .time_ms = m_since_ms}));
        }
        return {};
    });
}

Result<void> Projects::finish()
{
    TRY(m_storage.write(m_vault, [&](storage::Connection& db) {
        return storage::erase_projects_without_work(db, m_vault.text(), m_since_ms, std::nullopt);
    }));
    for (ProjectIntelligenceRecord& project : m_worked_out) {
        bool const is_wanted = TRY(m_storage.read(m_vault, [&](storage::Connection& db) {
            return db.one<bool>("SELECT EXISTS (SELECT 1 FROM projects WHERE vault_id = ?1 AND name = ?2) "
                                "AND NOT EXISTS (SELECT 1 FROM project_intelligence "
                                "WHERE vault_id = ?1 AND project_name = ?2 AND updated_at_ms >= ?3)",
                m_vault.text(), project.project_name, project.updated_at_ms);
        }));
        if (is_wanted)
            TRY(storage::store_project_intelligence(m_storage, m_vault, std::move(project)));
    }
    return {};
}

} // namespace

Result<BackupImportReceipt> import_vbz_backup(
    DaemonRuntimeState& daemon, std::string_view path_text, std::optional<std::string_view> passphrase)
{
    fs::path const path = path_of(path_text);
    bool const is_from_elsewhere = TRY(needs_passphrase(daemon, path.string()));
    if (is_from_elsewhere && !passphrase)
        return fail(ErrorCode::Locked, "Another computer made this backup. It opens with the passphrase chosen there.");
    storage::Storage& storage = daemon.storage();
    ActiveVault const active = TRY(daemon.open_vault());
    std::vector<SecretBytes> keys = TRY(storage::keys_for_backups(storage, active.id));
    std::optional<SecretBytes> other;
    if (is_from_elsewhere) {
        other = TRY(find_key(path, *passphrase));
        keys.insert(keys.begin(), other->copy());
    }
    std::vector<fs::path> const archives = TRY(find_archives(path, keys));
    VaultId const vault = TRY(check_vault(TRY(read_archive(path, keys)), active.id));
    if (other)
        TRY(storage::keep_key_of_backup(storage, vault, *other));

    BackupImportReceipt receipt {.file_path = path.string()};
    vembra::sync::MergedChanges merged;
    EarlierTexts earlier(daemon);
    Projects projects(storage, vault);
    for (fs::path const& archive : archives) {
        VbzPayload payload = TRY(read_archive(archive, keys));
        TRY(check_vault(payload, active.id));
        TRY(leave_documents_alone(storage, vault, payload));
        TRY(earlier.keep(vault, payload));
        TRY(projects.add(payload));
        receipt.origin_device_id = payload.origin_device_id;
        merged += TRY(vembra::sync::merge_changes(storage, vault, payload));
        TRY(vembra::sync::read_again_from(storage, vault, payload.start_hlc)); // the user's other devices may lack it
        (void)daemon.hlc().receive(payload.end_hlc); // an archive of a device with a wrong clock is as good as others
    }
    TRY(projects.finish());
    daemon.embed_missing_documents();

    receipt.imported_sessions = merged.sessions;
    receipt.imported_focus_blocks = merged.focus_blocks;
    receipt.imported_tombstones = merged.tombstones;
    receipt.imported_document_artifacts = merged.documents;
    receipt.imported_document_chunks = merged.passages;
    receipt.imported_work_actions = merged.work_actions;
    receipt.imported_decisions = merged.decisions;
    receipt.imported_chat_threads = merged.chat_threads;
    receipt.imported_chat_messages = merged.chat_messages;
    receipt.imported_kg_entities = merged.kg_entities;
    receipt.imported_kg_relations = merged.kg_relations;
    receipt.message = fmt::format("Restored {} sessions, {} blocks, {} tombstones, {} documents, {} chunks, {} "
                                  "actions, {} decisions, {} chat threads, {} chat messages, {} entities, {} "
                                  "relations from {}",
        merged.sessions, merged.focus_blocks, merged.tombstones, merged.documents, merged.passages, merged.work_actions,
        merged.decisions, merged.chat_threads, merged.chat_messages, merged.kg_entities, merged.kg_relations,
        receipt.file_path);
    receipt.earlier_texts = earlier.count();
    if (receipt.earlier_texts > 0)
        receipt.message += fmt::format(
            ". {} of the documents are what files said before they were saved again", receipt.earlier_texts);
    storage::note_audit_event(storage, vault, "BACKUP_IMPORTED", receipt.message);
    return receipt;
}

} // namespace vembra::daemon::sync
