#include "sync/merge_changes.h"

#include "base/log.h"
#include "graph/entities.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/conversations/chats.h"
#include "storage/documents/documents.h"
#include "storage/erasure/erasure.h"
#include "storage/knowledge/memories.h"
#include "storage/meetings/meetings.h"
#include "storage/sync/merge.h"

#include <algorithm>

namespace vembra::sync {

namespace crdt = storage::sync::crdt;
using namespace records;
using storage::ColumnCipher;
using storage::Connection;
using storage::RecordKind;
using storage::Storage;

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
// Writes records of one kind and gives how many have a place in the vault.
template <typename T>
Result<uint64_t> write_records(Storage&, Connection& db, ColumnCipher const& cipher, std::vector<T> const& records)
{
    uint64_t written = 0;
    for (T const& record : records)
        written += TRY(write_record(db, cipher, record));
    return written;
}
template <>
Result<uint64_t> write_records(
    Storage& storage, Connection& db, ColumnCipher const& cipher, std::vector<DocumentChunkV2> const& passages)
{
    TRY(storage::insert_placeholder_artifacts(db, passages, cipher.vault()));
    TRY(storage::save_document_chunks_v2(storage, passages)); // all at once, which indexes them faster
    return passages.size();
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
        return write_records(storage, db, cipher, plan.upserts);
    });
}

Result<void> merge_meeting(Storage& storage, VaultId const& vault, DecisionOrNote const& carrier)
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

} // namespace

MergedChanges& MergedChanges::operator+=(MergedChanges const& more)
{
    using M = MergedChanges;
    for (uint64_t M::*const count : {&M::sessions, &M::focus_blocks, &M::tombstones, &M::documents, &M::work_actions,
             &M::chat_threads, &M::chat_messages, &M::kg_entities, &M::kg_relations, &M::passages, &M::decisions})
        this->*count += more.*count;
    return *this;
}

Result<MergedChanges> merge_changes(Storage& storage, VaultId const& vault, VbzPayload const& changes)
{
    std::vector<SyncTombstoneRecord> tombstones = changes.tombstones;
    for (SyncTombstoneRecord& tombstone : tombstones)
        tombstone.vault_id = vault.text();
    auto const sessions = TRY(decode_columnar_sessions(changes.sessions, changes.dictionary, vault.text()));
    UnpackedDecisions carried = apply_memory_carriers(changes.decisions_and_notes);
    auto const first_meeting = std::ranges::stable_partition(
        carried.decisions, [](DecisionOrNote const& decision) { return decision.category != CARRIED_MEETING; });
    std::vector<DecisionOrNote> const meetings(first_meeting.begin(), first_meeting.end());
    carried.decisions.erase(first_meeting.begin(), first_meeting.end());

    MergedChanges merged {.tombstones = TRY(storage::sync::store_inbound_tombstones(storage, tombstones))};
    // What others refer to goes first.
    merged.sessions = TRY(merge(storage, vault, RecordKind::Session, sessions));
    merged.focus_blocks = TRY(merge(storage, vault, RecordKind::FocusBlock, changes.focus_blocks));
    merged.documents = TRY(merge(storage, vault, RecordKind::Document, changes.document_artifacts));
    merged.work_actions = TRY(merge(storage, vault, RecordKind::WorkAction, changes.work_actions));
    merged.chat_threads = TRY(merge(storage, vault, RecordKind::ChatThread, changes.chat_threads));
    merged.chat_messages = TRY(merge(storage, vault, RecordKind::ChatMessage, changes.chat_messages));
    merged.kg_entities = TRY(merge(storage, vault, RecordKind::KgEntity, changes.kg_entities));
    merged.kg_relations = TRY(merge(storage, vault, RecordKind::KgRelation, changes.kg_relations));
    merged.decisions = TRY(merge(storage, vault, RecordKind::Decision, carried.decisions));
    TRY(merge(storage, vault, RecordKind::SemanticFact, carried.facts));
    TRY(merge(storage, vault, RecordKind::ProceduralMemory, carried.playbooks));
    for (DecisionOrNote const& carrier : meetings)
        TRY(merge_meeting(storage, vault, carrier));
    merged.passages = TRY(merge(storage, vault, RecordKind::Passage, changes.document_chunks));
    return merged;
}

} // namespace vembra::sync
