#include "daemon/capture/tracker.h"
#include "daemon/care/backup.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/files.h"
#include "protocol/vbz.h"
#include "storage/databases/record_rows.h"
#include "storage/meetings/meetings.h"
#include "storage/program/audit_log.h"
#include "storage/sync/sync_state.h"
#include "storage/sync/tombstones.h"

#include <filesystem>
#include <fmt/format.h>

namespace vembra::daemon::sync {

using namespace records;
using storage::ChangeCursor;
using storage::ColumnCipher;
using storage::Connection;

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
        });
    return table;
}

std::string following_archive(std::string const& first, size_t number)
{
    std::filesystem::path path = first;
    return path.replace_extension(fmt::format("{}{}", number, path.extension().string())).string();
}

namespace {

// Fills one archive after the other, so that no more than one is in memory.
class Archives {
public:
    Archives(DaemonRuntimeState& daemon, ActiveVault const& vault, SecretBytes const& key, std::string const& path,
        size_t most_bytes)
        : m_daemon(daemon)
        , m_vault(vault.id)
        , m_key(key)
        , m_most_bytes(most_bytes)
        , m_receipt {.file_path = path}
    {
    }

    // All records of one kind. `make` gives each the form in which it travels, and `keep` puts that into the payload.
    template <typename T, typename Make, typename Keep> Result<uint64_t> add(Make const& make, Keep const& keep)
    {
        std::optional<ChangeCursor> cursor;
        for (uint64_t count = 0;;) {
            std::vector<T> page = TRY(load_page<T>(cursor));
            if (page.empty())
                return count;
            count += page.size();
            for (T& record : page) {
                cursor = place_of(record);
                auto made = TRY(make(std::move(record)));
                TRY(make_room(records::serialize(made).size()));
                m_range.widen(cursor->stamp);
                keep(std::move(made));
            }
        }
    }
    template <typename T> Result<uint64_t> add(std::vector<T> VbzPayload::*list)
    {
        return add<T>(as_it_is<T>, [&](T record) { (m_payload.*list).push_back(std::move(record)); });
    }
    template <typename T, typename Make> Result<uint64_t> add_carriers(Make const& make)
    {
        return add<T>(
            make, [&](DecisionOrNote carrier) { m_payload.decisions_and_notes.push_back(std::move(carrier)); });
    }
    Result<uint64_t> add_sessions()
    {
        return add<ActivitySession>(
            as_it_is<ActivitySession>, [&](ActivitySession session) { m_sessions.push_back(std::move(session)); });
    }
    Result<void> write();
    void remove_following(); // of an earlier backup that was larger

    BackupReceipt& receipt() { return m_receipt; }

private:
    template <typename T> static Result<T> as_it_is(T record) { return record; }

    template <typename T> Result<std::vector<T>> load_page(std::optional<ChangeCursor> const& cursor)
    {
        constexpr size_t PAGE = 500;
        return m_daemon.storage().read(m_vault, [&](Connection& db, ColumnCipher const& cipher) {
            if constexpr (std::is_same_v<T, SyncTombstoneRecord>)
                return storage::sync::load_tombstones_after(db, m_vault, cursor, PAGE);
            else
                return storage::load_after<T>(db, cipher, cursor, PAGE);
        });
    }
    template <typename T> static ChangeCursor place_of(T const& record)
    {
        if constexpr (std::is_same_v<T, SyncTombstoneRecord>)
            return {record.hlc_timestamp, record.tombstone_id};
        else
            return storage::cursor_of(record);
    }
    Result<void> make_room(size_t record_size)
    {
        if (m_size > 0 && m_size + record_size > m_most_bytes)
            TRY(write());
        m_size += record_size;
        return {};
    }

    DaemonRuntimeState& m_daemon;
    VaultId const m_vault;
    SecretBytes const& m_key;
    size_t const m_most_bytes;
    VbzPayload m_payload;
    std::vector<ActivitySession> m_sessions;
    storage::sync::HlcRange m_range;
    size_t m_size = 0; // of the payload as JSON, about
    size_t m_written = 0;
    BackupReceipt m_receipt;
};

Result<void> Archives::write()
{
    VbzPayload payload = std::exchange(m_payload, {});
    payload.vault_id = m_vault.text();
    payload.origin_device_id = m_daemon.hlc().device_id();
    payload.created_at_ms = m_daemon.clock().now_ms();
    std::string const now = m_daemon.hlc().now();
    payload.start_hlc = m_range.first.value_or(now);
    payload.end_hlc = m_range.last.value_or(now);
    SessionDictionary dictionary;
    payload.sessions = encode_columnar_sessions(std::exchange(m_sessions, {}), dictionary);
    payload.dictionary = dictionary.texts();
    m_range = {};
    m_size = 0;

    constexpr int ZSTD_LEVEL = 7;
    auto const bundle = TRY(protocol::vbz::encode_bundle(payload, m_key, ZSTD_LEVEL));
    std::string const path = ++m_written == 1 ? m_receipt.file_path : following_archive(m_receipt.file_path, m_written);
    if (auto const written = platform::replace_file(path, bundle.archive); !written)
        return fail(written.error().prefixed(fmt::format("Failed to write .vbz backup to {}: ", path)));
    if (m_written == 1) {
        m_receipt.blake3_hash = bundle.payload_blake3;
        m_receipt.compression_ratio = bundle.compression_ratio;
    }
    m_receipt.file_size_bytes += bundle.archive.size();
    m_receipt.raw_bytes += bundle.payload_size;
    return {};
}

void Archives::remove_following()
{
    std::error_code ignored;
    while (std::filesystem::remove(following_archive(m_receipt.file_path, ++m_written), ignored)) { }
}

std::string default_path(DaemonRuntimeState& daemon)
{
    CivilTime const now = TimeZone::local().civil(daemon.clock().now_ms());
    std::string const name = fmt::format("vembra_backup_{:04}{:02}{:02}_{:02}{:02}{:02}.vbz", now.year, now.month,
        now.day, now.hour, now.minute, now.second);
    return daemon.storage().database_path().parent_path() / "backups" / name;
}

} // namespace

Result<BackupReceipt> export_vbz_backup(
    DaemonRuntimeState& daemon, std::optional<std::string> const& destination, size_t most_bytes_in_archive)
{
    auto const open = daemon.open_vault();
    if (!open)
        return fail(ErrorCode::Locked, "Vault is locked");
    ActiveVault const& vault = *open;
    daemon.activity().flush();
    SecretBytes const key = TRY(vault.key->get_dek());
    std::string const path = destination.value_or(default_path(daemon));
    // A folder that can't be made shows when the file is written.
    (void)platform::create_folders(std::filesystem::path(path).parent_path());

    Archives archives(daemon, vault, key, path, most_bytes_in_archive);
    BackupReceipt& receipt = archives.receipt();
    receipt.session_count = TRY(archives.add_sessions());
    receipt.focus_block_count = TRY(archives.add(&VbzPayload::focus_blocks));
    TRY(archives.add(&VbzPayload::tombstones));
    receipt.document_artifact_count = TRY(archives.add(&VbzPayload::document_artifacts));
    receipt.work_action_count = TRY(archives.add(&VbzPayload::work_actions));
    receipt.chat_thread_count = TRY(archives.add(&VbzPayload::chat_threads));
    receipt.chat_message_count = TRY(archives.add(&VbzPayload::chat_messages));
    receipt.kg_entity_count = TRY(archives.add(&VbzPayload::kg_entities));
    receipt.kg_relation_count = TRY(archives.add(&VbzPayload::kg_relations));
    receipt.decision_count = TRY(archives.add(&VbzPayload::decisions_and_notes));
    TRY(archives.add_carriers<SemanticFactRecord>([](SemanticFactRecord fact) -> Result<DecisionOrNote> {
        return pack_memory_carriers({}, {std::move(fact)}, {}).front();
    }));
    TRY(archives.add_carriers<ProceduralMemoryRecord>([](ProceduralMemoryRecord playbook) -> Result<DecisionOrNote> {
        return pack_memory_carriers({}, {}, {std::move(playbook)}).front();
    }));
    TRY(archives.add_carriers<MeetingRecord>([&](MeetingRecord meeting) -> Result<DecisionOrNote> {
        auto detail = TRY(storage::read_meeting_detail(daemon.storage(), vault.id, meeting.id));
        return meeting_carrier(detail ? *detail : MeetingDetailPayload {.meeting = std::move(meeting)});
    }));
    receipt.document_chunk_count = TRY(archives.add(&VbzPayload::document_chunks));
    TRY(archives.write());
    archives.remove_following();
    receipt.exported_at_ms = daemon.clock().now_ms();

    storage::note_audit_event(daemon.storage(), vault.id, "BACKUP_EXPORTED",
        fmt::format("Encrypted .vbz backup exported to {} ({} sessions, {} blocks, {} docs, {} chunks, {} actions, {} "
                    "decisions, {} threads, {} msgs, {} entities, {} relations, {} bytes, hash: {})",
            path, receipt.session_count, receipt.focus_block_count, receipt.document_artifact_count,
            receipt.document_chunk_count, receipt.work_action_count, receipt.decision_count, receipt.chat_thread_count,
            receipt.chat_message_count, receipt.kg_entity_count, receipt.kg_relation_count, receipt.file_size_bytes,
            receipt.blake3_hash));
    return receipt;
}

} // namespace vembra::daemon::sync
