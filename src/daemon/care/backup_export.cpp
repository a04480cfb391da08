#include "daemon/capture/tracker.h"
#include "daemon/care/backup.h"
#include "daemon/care/backup_files.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/secret_protector.h"
#include "protocol/vbz.h"
#include "storage/activity/projects.h"
#include "storage/databases/record_rows.h"
#include "storage/program/audit_log.h"
#include "storage/sync/sync_state.h"
#include "storage/sync/tombstones.h"
#include "storage/vaults/vault_keys.h"

#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::daemon::sync {

using namespace records;
using storage::ColumnCipher;
using storage::Connection;
using storage::Row;

records::RecordTable const& BackupReceipt::record()
{
    using R = BackupReceipt;
    static RecordTable const table("BackupReceipt", "",
        {
            field(&R::file_path, "file_path"),
            field(&R::file_size_bytes, "file_size_bytes"),
            field(&R::raw_bytes, "raw_bytes"),
            field(&R::session_count, "session_count"),
            field(&R::focus_block_count, "focus_block_count"),
            field(&R::blake3_hash, "blake3_hash"),
            field(&R::compression_ratio, "compression_ratio"),
            field(&R::exported_at_ms, "exported_at_ms"),
            field(&R::document_artifact_count, "document_artifact_count"),
            field(&R::work_action_count, "work_action_count"),
            field(&R::chat_thread_count, "chat_thread_count"),
            field(&R::chat_message_count, "chat_message_count"),
            field(&R::kg_entity_count, "kg_entity_count"),
            field(&R::kg_relation_count, "kg_relation_count"),
            field(&R::document_chunk_count, "document_chunk_count"),
            field(&R::decision_count, "decision_count"),
            field(&R::left_out, "left_out"),
            field(&R::opens_elsewhere, "opens_elsewhere"),
        });
    return table;
}

namespace {

// A vault's records, in one archive after the other, so that no more than one is in memory.
class Archives {
public:
    Archives(DaemonRuntimeState& daemon, fs::path const& first, SecretBytes const& key, size_t most_bytes)
        : m_daemon(daemon)
        , m_first(first)
        , m_key(key)
        , m_most_bytes(most_bytes)
        , m_part {.backup_id = hex_encode(SecretBytes::random(4).view())}
        , m_receipt {.file_path = first.string()}
    {
    }
    Result<void> add_all(Connection&, ColumnCipher const&);
    Result<void> add_key_file(storage::SealedArchiveKey const&);
    Result<void> write_first(VaultId const&); // last, when it is known how many there are
    Result<void> commit(); // until then whatever was there before is untouched

    BackupReceipt& receipt() { return m_receipt; }

private:
    // Each record that can be opened goes to `take`, and the names of the others into the receipt.
    template <typename T, typename Take, typename... Args>
    Result<void> each(Connection&, ColumnCipher const&, Take const&, std::string const& conditions, Args const&...);
    // All records of one kind, in the form that `make` gives them. Their number is the answer.
    template <typename T, typename Make>
    Result<uint64_t> add(Connection&, ColumnCipher const&, std::string_view condition, Make const&);
    template <typename T> Result<uint64_t> add(Connection&, ColumnCipher const&, std::vector<T> VbzPayload::*list);
    Result<void> add_tombstones(Connection&, VaultId const&);

    template <typename T> Result<void> keep(VaultId const&, std::vector<T>& list, T record);
    Result<void> write(VaultId const&, BackupPart const&);
    Result<void> write_file(fs::path const&, ByteView);

    DaemonRuntimeState& m_daemon;
    fs::path const m_first;
    SecretBytes const& m_key;
    size_t const m_most_bytes;
    BackupPart m_part; // the last one that was written
    VbzPayload m_payload;
    std::vector<ActivitySession> m_sessions;
    storage::sync::HlcRange m_range;
    size_t m_size = 0; // of the payload as JSON, about
    std::vector<platform::FileReplacement> m_files;
    BackupReceipt m_receipt;
};

std::string name_of(Connection& db, DocumentChunkV2 const& passage)
{
    auto const title =
        db.first<std::string>("SELECT title FROM document_artifacts WHERE artifact_id = ?1", passage.artifact_id);
    return fmt::format(
        "passage {} of \"{}\"", passage.chunk_index + 1, title && *title ? **title : passage.artifact_id);
}
template <typename T> std::string name_of(Connection&, T const& record)
{
    return fmt::format("{} {}", T::record().name, storage::cursor_of(record).id);
}

template <typename T, typename Take, typename... Args>
Result<void> Archives::each(
    Connection& db, ColumnCipher const& cipher, Take const& take, std::string const& conditions, Args const&... args)
{
    return db.each(
        fmt::format("SELECT {} FROM {} {}", T::record().columns, T::record().table, conditions),
        [&](Row const& row) -> Result<void> {
            if (auto record = storage::read_record<T>(row, &cipher))
                return take(std::move(*record));
            // As it is stored it still tells which it is.
            m_receipt.left_out.push_back(name_of(db, TRY(storage::read_record<T>(row))));
            return {};
        },
        args...);
}

std::string stamp_of(SyncTombstoneRecord const& tombstone)
{
    return tombstone.hlc_timestamp;
}
template <typename T> std::string stamp_of(T const& record)
{
    return storage::cursor_of(record).stamp;
}

template <typename T> Result<void> Archives::keep(VaultId const& vault, std::vector<T>& list, T record)
{
    size_t const size = records::serialize(record).size();
    if (m_size > 0 && m_size + size > m_most_bytes) {
        ++m_part.number;
        TRY(write(vault, m_part));
    }
    m_size += size;
    m_range.widen(stamp_of(record));
    list.push_back(std::move(record));
    return {};
}

template <typename T, typename Make>
Result<uint64_t> Archives::add(Connection& db, ColumnCipher const& cipher, std::string_view condition, Make const& make)
{
    constexpr int64_t ALL = INT64_MAX;
    uint64_t count = 0;
    TRY(each<T>(
        db, cipher,
        [&](T record) -> Result<void> {
            ++count;
            return make(std::move(record));
        },
        storage::changes_after(T::record(), std::nullopt, condition), cipher.vault().text(), ALL));
    return count;
}

template <typename T>
Result<uint64_t> Archives::add(Connection& db, ColumnCipher const& cipher, std::vector<T> VbzPayload::*list)
{
    return add<T>(db, cipher, {}, [&](T record) { return keep(cipher.vault(), m_payload.*list, std::move(record)); });
}

Result<void> Archives::add_tombstones(Connection& db, VaultId const& vault)
{
    constexpr size_t PAGE = 1000;
    std::optional<storage::ChangeCursor> cursor;
    while (true) {
        std::vector<SyncTombstoneRecord> const page =
            TRY(storage::sync::load_tombstones_after(db, vault, cursor, PAGE));
        if (page.empty())
            return {};
        for (SyncTombstoneRecord const& tombstone : page)
            TRY(keep(vault, m_payload.tombstones, tombstone));
        cursor = {page.back().hlc_timestamp, page.back().tombstone_id};
    }
}

Result<void> Archives::add_all(Connection& db, ColumnCipher const& cipher)
{
    VaultId const& vault = cipher.vault();
    auto const carry = [&](DecisionOrNote carrier) {
        return keep(vault, m_payload.decisions_and_notes, std::move(carrier));
    };
    // First, because what belongs to a project finds it by its name.
    m_payload.projects = TRY(storage::list_projects(db, cipher));
    for (ProjectRecord& project : m_payload.projects)
        project.neural_metadata_json.reset(); // a part of what was worked out about it
    m_size += records::serialize(m_payload.projects).size();
    TRY(add(db, cipher, &VbzPayload::project_intelligence));
    m_receipt.session_count = TRY(add<ActivitySession>(
        db, cipher, {}, [&](ActivitySession session) { return keep(vault, m_sessions, std::move(session)); }));
    m_receipt.focus_block_count = TRY(add(db, cipher, &VbzPayload::focus_blocks));
    TRY(add_tombstones(db, vault));
    m_receipt.document_artifact_count = TRY(add(db, cipher, &VbzPayload::document_artifacts));
    m_receipt.work_action_count = TRY(add(db, cipher, &VbzPayload::work_actions));
    m_receipt.chat_thread_count = TRY(add(db, cipher, &VbzPayload::chat_threads));
    m_receipt.chat_message_count = TRY(add(db, cipher, &VbzPayload::chat_messages));
    m_receipt.kg_entity_count = TRY(add(db, cipher, &VbzPayload::kg_entities));
    m_receipt.kg_relation_count = TRY(add(db, cipher, &VbzPayload::kg_relations));
    m_receipt.decision_count = TRY(add(db, cipher, &VbzPayload::decisions_and_notes));
    TRY(add<SemanticFactRecord>(db, cipher, {},
        [&](SemanticFactRecord fact) { return carry(pack_memory_carriers({}, {std::move(fact)}, {}).front()); }));
    TRY(add<ProceduralMemoryRecord>(db, cipher, {}, [&](ProceduralMemoryRecord playbook) {
        return carry(pack_memory_carriers({}, {}, {std::move(playbook)}).front());
    }));
    TRY(add<MeetingRecord>(db, cipher, "AND deleted_at_ms IS NULL", [&](MeetingRecord meeting) -> Result<void> {
        MeetingDetailPayload detail {.meeting = std::move(meeting)};
        std::string const& id = detail.meeting.id;
        detail.project_name =
            TRY(db.first<std::string>("SELECT name FROM projects WHERE id = ?1", detail.meeting.project_id));
        auto const gather = [](auto& list) {
            return [&list](auto record) -> Result<void> {
                list.push_back(std::move(record));
                return {};
            };
        };
        TRY(each<MeetingUtteranceRecord>(
            db, cipher, gather(detail.utterances), "WHERE meeting_id = ?1 ORDER BY start_offset_ms, rowid", id));
        TRY(each<MeetingActionItemRecord>(
            db, cipher, gather(detail.action_items), "WHERE meeting_id = ?1 ORDER BY created_at_ms, rowid", id));
        return carry(meeting_carrier(detail));
    }));
    m_receipt.document_chunk_count = TRY(add(db, cipher, &VbzPayload::document_chunks));
    return {};
}

Result<void> Archives::write_file(fs::path const& path, ByteView content)
{
    auto const written = [&]() -> Result<void> {
        platform::FileReplacement& file = m_files.emplace_back(TRY(platform::FileReplacement::start(path)));
        TRY(file.write(content));
        return file.sync();
    }();
    if (!written)
        return fail(written.error().prefixed(fmt::format("Failed to write .vbz backup to {}: ", path.string())));
    return {};
}

Result<void> Archives::write(VaultId const& vault, BackupPart const& part)
{
    VbzPayload payload = std::exchange(m_payload, {});
    payload.vault_id = vault.text();
    payload.origin_device_id = m_daemon.hlc().device_id();
    payload.created_at_ms = m_daemon.clock().now_ms();
    std::string const now = m_daemon.hlc().now();
    payload.start_hlc = m_range.first.value_or(now);
    payload.end_hlc = m_range.last.value_or(now);
    SessionDictionary dictionary;
    payload.sessions = encode_columnar_sessions(std::exchange(m_sessions, {}), dictionary);
    payload.dictionary = dictionary.texts();
    payload.backup_part = part;
    m_range = {};
    m_size = 0;

    constexpr int ZSTD_LEVEL = 7;
    auto const bundle = TRY(protocol::vbz::encode_bundle(payload, m_key, ZSTD_LEVEL));
    TRY(write_file(part.number == 1 ? m_first : archive_file(m_first, part), bundle.archive));
    m_receipt.blake3_hash = bundle.payload_blake3; // the first archive comes last
    m_receipt.compression_ratio = bundle.compression_ratio;
    m_receipt.file_size_bytes += bundle.archive.size();
    m_receipt.raw_bytes += bundle.payload_size;
    return {};
}

Result<void> Archives::write_first(VaultId const& vault)
{
    return write(vault, {m_part.backup_id, 1, m_part.number});
}

Result<void> Archives::add_key_file(storage::SealedArchiveKey const& sealed)
{
    return write_file(key_file(m_first), bytes_of(records::serialize(sealed)));
}

Result<void> Archives::commit()
{
    for (platform::FileReplacement& file : m_files) {
        if (auto const committed = file.commit(); !committed)
            return fail(committed.error().prefixed("Failed to write .vbz backup to "));
    }
    return {};
}

// The later files of a backup that stands where the new one goes.
std::vector<fs::path> later_files_of(fs::path const& first, std::vector<SecretBytes> const& keys)
{
    auto const earlier = read_archive(first, keys);
    std::vector<fs::path> files;
    if (earlier && earlier->backup_part) {
        for (BackupPart part {earlier->backup_part->backup_id, 2}; part.number <= earlier->backup_part->count;
             ++part.number)
            files.push_back(archive_file(first, part));
    }
    return files;
}

// A read that takes long, beside which the program goes on reading: as another program does. What lies in memory only,
// or opens with a key that is lent, is read here.
template <typename Read> Result<void> read_apart(storage::Storage& storage, VaultId const& vault, Read const& read)
{
    if (vault.is_isolated())
        return storage.read(vault, read);
    auto const apart = TRY(storage::Storage::open({.database = storage.database_path(),
        .protector = {std::shared_ptr<void>(), &storage.protector()},
        .upkeep = {},
        .clock = &storage.clock()}));
    apart->keys().remember(VaultId::personal(), TRY(storage.cipher(VaultId::personal())).key().copy());
    return apart->read(vault, read);
}

Result<fs::path> default_path(Clock& clock)
{
    auto const home = platform::home_folder();
    if (!home)
        return fail(ErrorCode::NotFound, "There is no home folder for a backup. Name a place for it.");
    CivilTime const now = TimeZone::local().civil(clock.now_ms());
    return *home / "Vembra backups"
        / fmt::format("vembra_backup_{:04}{:02}{:02}_{:02}{:02}{:02}.vbz", now.year, now.month, now.day, now.hour,
            now.minute, now.second);
}

} // namespace

Result<BackupReceipt> export_vbz_backup(
    DaemonRuntimeState& daemon, std::optional<std::string> const& destination, size_t most_bytes_in_archive)
{
    auto const open = daemon.open_vault();
    if (!open)
        return fail(ErrorCode::Locked, "Vault is locked");
    VaultId const& vault = open->id;
    storage::Storage& storage = daemon.storage();
    daemon.activity().flush();
    std::vector<SecretBytes> const keys = TRY(storage::archive_keys(storage, vault));
    auto const sealed_key = TRY(storage::sealed_archive_key(storage, vault));
    fs::path const path = destination ? fs::path(*destination) : TRY(default_path(daemon.clock()));
    if (std::error_code ignored; fs::exists(path, ignored) && !fs::is_regular_file(path, ignored))
        return fail(ErrorCode::Invalid, "A backup can't take the place of what isn't a file: " + path.string());
    // A folder that can't be made shows when the file is written.
    (void)platform::create_folders(path.parent_path());

    Archives archives(daemon, path, keys.front(), most_bytes_in_archive);
    TRY(read_apart(
        storage, vault, [&](Connection& db, ColumnCipher const& cipher) { return archives.add_all(db, cipher); }));
    if (sealed_key)
        TRY(archives.add_key_file(*sealed_key));
    TRY(archives.write_first(vault));
    std::vector<fs::path> const replaced = later_files_of(path, keys);
    if (sealed_key)
        TRY(storage::note_sealed_key_file(storage, vault, key_file(path)));
    // Nothing that was erased meanwhile, with the key that it was sealed with, may live on here.
    if (auto const present = storage::archive_keys(storage, vault); present && present->front() != keys.front())
        return fail(
            ErrorCode::Cancelled, "The memory was erased, or has got another key, while the backup was written");
    TRY(archives.commit());
    std::error_code ignored;
    for (fs::path const& file : replaced)
        fs::remove(file, ignored);

    BackupReceipt& receipt = archives.receipt();
    receipt.opens_elsewhere = sealed_key.has_value();
    receipt.exported_at_ms = daemon.clock().now_ms();
    storage::note_audit_event(storage, vault, "BACKUP_EXPORTED",
        fmt::format("Encrypted .vbz backup exported to {} ({} sessions, {} blocks, {} docs, {} chunks, {} actions, {} "
                    "decisions, {} threads, {} msgs, {} entities, {} relations, {} bytes, hash: {})",
            receipt.file_path, receipt.session_count, receipt.focus_block_count, receipt.document_artifact_count,
            receipt.document_chunk_count, receipt.work_action_count, receipt.decision_count, receipt.chat_thread_count,
            receipt.chat_message_count, receipt.kg_entity_count, receipt.kg_relation_count, receipt.file_size_bytes,
            receipt.blake3_hash));
    return std::move(receipt);
}

} // namespace vembra::daemon::sync
