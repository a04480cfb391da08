#include "daemon/care/backup.h"

#include "base/log.h"
#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "graph/entities.h"
#include "platform/files.h"
#include "protocol/vbz.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/conversations/chats.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/knowledge/memories.h"
#include "storage/meetings/meetings.h"
#include "storage/program/audit_log.h"
#include "storage/sync/merge.h"

#include <filesystem>
#include <fmt/format.h>

namespace vembra::daemon::sync {

namespace crdt = storage::sync::crdt;
using namespace records;
using storage::ColumnCipher;
using storage::Connection;
using storage::RecordKind;
using storage::Storage;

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
        });
    return table;
}

namespace {

// Writes one record and tells whether it has a place in the vault.
template <typename T> Result<bool> write_record(Connection& db, ColumnCipher const& cipher, T const& record)
{
    TRY(storage::upsert(db, cipher, record));
    return true;
}

Result<bool> exists(Connection& db, std::string_view sql, std::string_view id)
{
    return TRY(db.first<int64_t>(sql, id)).has_value();
}

// What a record refers to may be gone, or come from where the archive doesn't reach.
Result<void> drop_unless_there(Connection& db, std::string_view sql, std::optional<std::string>& id)
{
    if (id && !TRY(exists(db, sql, *id)))
        id.reset();
    return {};
}

template <> Result<bool> write_record(Connection& db, ColumnCipher const& cipher, ActivitySession const& session)
{
    TRY(storage::write_activity_session(db, cipher, session));
    return true;
}
template <> Result<bool> write_record(Connection& db, ColumnCipher const& cipher, WorkAction const& action)
{
    TRY(storage::write_work_action(db, cipher, action));
    return true;
}
template <> Result<bool> write_record(Connection& db, ColumnCipher const& cipher, ChatMessage const& message)
{
    if (!TRY(exists(db, "SELECT 1 FROM chat_threads WHERE id = ?1", message.thread_id)))
        return false;
    TRY(storage::write_chat_message(db, cipher, message));
    return true;
}
template <> Result<bool> write_record(Connection& db, ColumnCipher const& cipher, KgEntity const& entity)
{
    TRY(graph::upsert_kg_entity(db, cipher, entity));
    return true;
}
template <> Result<bool> write_record(Connection& db, ColumnCipher const& cipher, KgRelation const& stored)
{
    constexpr std::string_view ENTITY = "SELECT 1 FROM kg_entities WHERE entity_id = ?1";
    KgRelation relation = stored;
    if (!TRY(exists(db, ENTITY, relation.source_id)) || !TRY(exists(db, ENTITY, relation.target_id)))
        return false;
    TRY(drop_unless_there(db, "SELECT 1 FROM document_artifacts WHERE artifact_id = ?1", relation.origin_artifact_id));
    TRY(drop_unless_there(db, "SELECT 1 FROM activity_sessions WHERE id = ?1", relation.origin_session_id));
    TRY(storage::upsert(db, cipher, relation));
    return true;
}
template <> Result<bool> write_record(Connection& db, ColumnCipher const& cipher, DecisionOrNote const& stored)
{
    DecisionOrNote decision = stored;
    TRY(drop_unless_there(db, "SELECT 1 FROM projects WHERE id = ?1", decision.project_id));
    decision.summary = decision.summary.value_or(decision.title);
    TRY(storage::upsert(db, cipher, decision));
    return true;
}
template <>
Result<bool> write_record(Connection& db, ColumnCipher const& cipher, ProceduralMemoryRecord const& playbook)
{
    return TRY(storage::upsert_procedural_memories(db, cipher, {&playbook, 1})) > 0;
}
template <> Result<bool> write_record(Connection& db, ColumnCipher const& cipher, DocumentChunkV2 const& passage)
{
    TRY(storage::insert_placeholder_artifacts(db, {passage}, cipher.vault()));
    TRY(storage::write_document_chunk_v2(db, cipher, passage));
    return true;
}

// Merges all records of one kind, or none of them, and gives how many were written.
template <typename T>
Result<uint64_t> merge(Storage& storage, VaultId const& vault, RecordKind kind, std::vector<T> records)
{
    if (records.empty())
        return uint64_t(0);
    std::vector<std::string> ids;
    std::vector<std::string> with_parents;
    for (T& record : records) {
        record.vault_id = vault.text();
        ids.push_back(crdt::version_of(record).id);
        if (std::string const* const parent = crdt::parent_of(record))
            with_parents.push_back(*parent);
    }
    with_parents.insert(with_parents.end(), ids.begin(), ids.end());
    return storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<uint64_t> {
        auto const plan = crdt::merge_records(TRY(storage::load_by_ids<T>(db, cipher, ids)), records,
            TRY(storage::sync::load_tombstones_by_entity_ids(db, vault, with_parents)), storage.clock().now_ms());
        for (std::string const& id : plan.deletions)
            TRY(storage::erase_record(db, vault, kind, id));
        uint64_t written = 0;
        for (T const& record : plan.upserts)
            written += TRY(write_record(db, cipher, record));
        return written;
    });
}

Result<void> restore_meeting(Storage& storage, VaultId const& vault, DecisionOrNote const& carrier)
{
    auto detail = deserialize<MeetingDetailPayload>(carrier.content);
    if (!detail) {
        log::warn("vembra_sync", "Failed to deserialize meeting carrier: {} id={}", detail.error().message, carrier.id);
        return {};
    }
    MeetingRecord& meeting = detail->meeting;
    meeting.vault_id = vault.text();
    bool const is_wanted = TRY(storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<bool> {
        TRY(drop_unless_there(db, "SELECT 1 FROM projects WHERE id = ?1", meeting.project_id));
        std::vector<std::string> const id {meeting.id};
        auto const plan = crdt::merge_records(TRY(storage::load_by_ids<MeetingRecord>(db, cipher, id)),
            std::vector<MeetingRecord> {meeting}, TRY(storage::sync::load_tombstones_by_entity_ids(db, vault, id)),
            storage.clock().now_ms());
        return !plan.upserts.empty();
    }));
    if (!is_wanted)
        return {};
    TRY(storage::create_meeting(storage, meeting));
    for (MeetingUtteranceRecord& utterance : detail->utterances) {
        utterance.vault_id = vault.text();
        utterance.meeting_id = meeting.id;
        TRY(storage::store_utterance(storage, utterance));
    }
    for (MeetingActionItemRecord& item : detail->action_items)
        item.vault_id = vault.text();
    return storage::replace_meeting_action_items(storage, vault, meeting.id, detail->action_items);
}

Result<Bytes> read_archive(std::string const& path)
{
    auto const content = platform::read_file(path);
    if (!content)
        return fail(content.error().prefixed(fmt::format("Failed to read backup file {}: ", path)));
    if (!*content)
        return fail(ErrorCode::NotFound, fmt::format("Backup file does not exist: {}", path));
    return std::move(**content);
}

Result<VbzPayload> open_archive(Bytes const& archive, storage::VaultKeyRing const& key)
{
    auto payload = protocol::vbz::decode_bundle(archive, TRY(key.get_dek()));
    if (payload)
        return payload;
    if (payload.error().code == ErrorCode::Locked && key.generation() > 1)
        return fail(ErrorCode::Unreadable,
            fmt::format("Cannot decrypt .vbz backup: vault encryption key was rotated (e.g. by Crypto-Shredding / GDPR "
                        "Art. 17 erasure, keyGeneration={}), rendering prior DEK-bound ciphertexts permanently "
                        "unrecoverable by design.",
                key.generation()));
    return fail(payload.error().code,
        fmt::format("Failed to decrypt or decode .vbz backup: {}. Note: If this backup was exported under a wrapped "
                    "passphrase or different vault DEK, unlock the vault first.",
            payload.error().message));
}

Result<void> restore(Storage& storage, VaultId const& vault, VbzPayload const& payload, BackupImportReceipt& receipt)
{
    // An archive speaks for its own vault only.
    std::vector<SyncTombstoneRecord> tombstones = payload.tombstones;
    for (SyncTombstoneRecord& tombstone : tombstones)
        tombstone.vault_id = vault.text();
    auto const sessions = TRY(decode_columnar_sessions(payload.sessions, payload.dictionary, vault.text()));
    UnpackedDecisions carried = apply_memory_carriers(payload.decisions_and_notes);
    auto const first_meeting = std::ranges::stable_partition(
        carried.decisions, [](DecisionOrNote const& decision) { return decision.category != CARRIED_MEETING; });
    std::vector<DecisionOrNote> const meetings(first_meeting.begin(), first_meeting.end());
    carried.decisions.erase(first_meeting.begin(), first_meeting.end());

    receipt.imported_tombstones += TRY(storage::sync::store_inbound_tombstones(storage, tombstones));
    // What others refer to goes first.
    receipt.imported_sessions += TRY(merge(storage, vault, RecordKind::Session, sessions));
    receipt.imported_focus_blocks += TRY(merge(storage, vault, RecordKind::FocusBlock, payload.focus_blocks));
    receipt.imported_document_artifacts += TRY(merge(storage, vault, RecordKind::Document, payload.document_artifacts));
    receipt.imported_work_actions += TRY(merge(storage, vault, RecordKind::WorkAction, payload.work_actions));
    receipt.imported_chat_threads += TRY(merge(storage, vault, RecordKind::ChatThread, payload.chat_threads));
    receipt.imported_chat_messages += TRY(merge(storage, vault, RecordKind::ChatMessage, payload.chat_messages));
    receipt.imported_kg_entities += TRY(merge(storage, vault, RecordKind::KgEntity, payload.kg_entities));
    receipt.imported_kg_relations += TRY(merge(storage, vault, RecordKind::KgRelation, payload.kg_relations));
    receipt.imported_decisions += TRY(merge(storage, vault, RecordKind::Decision, carried.decisions));
    TRY(merge(storage, vault, RecordKind::SemanticFact, carried.facts));
    TRY(merge(storage, vault, RecordKind::ProceduralMemory, carried.playbooks));
    for (DecisionOrNote const& carrier : meetings)
        TRY(restore_meeting(storage, vault, carrier));
    receipt.imported_document_chunks += TRY(merge(storage, vault, RecordKind::Passage, payload.document_chunks));
    return {};
}

} // namespace

Result<BackupImportReceipt> import_vbz_backup(DaemonRuntimeState& daemon, std::string_view path_text)
{
    auto const active = daemon.open_vault();
    if (!active)
        return fail(ErrorCode::Locked, "Vault is locked");
    std::string const path(text::trim_chars(text::trim_chars(text::trim(path_text), "\""), "'"));

    VaultId vault;
    BackupImportReceipt receipt {.file_path = path};
    std::string archive = path;
    size_t number = 1;
    do {
        VbzPayload const payload = TRY(open_archive(TRY(read_archive(archive)), *active->key));
        vault = VaultId(payload.vault_id);
        receipt.origin_device_id = payload.origin_device_id;
        TRY(restore(daemon.storage(), vault, payload, receipt));
        (void)daemon.hlc().receive(payload.end_hlc); // an archive of a device with a wrong clock is as good as others
        archive = following_archive(path, ++number);
    } while (std::filesystem::exists(archive));

    receipt.message = fmt::format("Restored {} sessions, {} blocks, {} tombstones, {} documents, {} chunks, {} "
                                  "actions, {} decisions, {} chat threads, {} chat messages, {} entities, {} "
                                  "relations from {}",
        receipt.imported_sessions, receipt.imported_focus_blocks, receipt.imported_tombstones,
        receipt.imported_document_artifacts, receipt.imported_document_chunks, receipt.imported_work_actions,
        receipt.imported_decisions, receipt.imported_chat_threads, receipt.imported_chat_messages,
        receipt.imported_kg_entities, receipt.imported_kg_relations, path);
    storage::note_audit_event(daemon.storage(), vault, "BACKUP_IMPORTED", receipt.message);
    return receipt;
}

} // namespace vembra::daemon::sync
