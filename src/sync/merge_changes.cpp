#include "sync/merge_changes.h"

#include "base/log.h"
#include "graph/entities.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/conversations/chats.h"
#include "storage/databases/care.h"
#include "storage/documents/embeddings.h"
#include "storage/documents/passages.h"
#include "storage/erasure/forgetting.h"
#include "storage/erasure/forgotten_projects.h"
#include "storage/knowledge/memories.h"
#include "storage/meetings/meetings.h"
#include "storage/program/audit_log.h"
#include "storage/sync/merge.h"
#include "storage/sync/tombstones.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace vembra::sync {

namespace crdt = storage::sync::crdt;
using namespace records;
using storage::ColumnCipher;
using storage::Connection;
using storage::RecordKind;
using storage::Storage;

namespace {

// How the things are found that records refer to.
constexpr std::string_view SESSION = "SELECT 1 FROM activity_sessions WHERE id = ?1";
constexpr std::string_view DOCUMENT = "SELECT 1 FROM document_artifacts WHERE artifact_id = ?1";
constexpr std::string_view THREAD = "SELECT 1 FROM chat_threads WHERE id = ?1";
constexpr std::string_view ENTITY = "SELECT 1 FROM kg_entities WHERE entity_id = ?1";

// What one computer tells of a vault, within one write of it.
class Merging {
public:
    Merging(Storage& storage, Connection& db, ColumnCipher const& cipher, SecretBytes const& audit_key,
        VbzPayload const& changes, std::vector<SyncTombstoneRecord> tombstones, Missing missing)
        : m_storage(storage)
        , m_db(db)
        , m_cipher(cipher)
        , m_audit_key(audit_key)
        , m_changes(changes)
        , m_missing(missing)
        , m_tombstones(std::move(tombstones))
    {
    }
    Result<MergedChanges> run(std::vector<ActivitySession>, UnpackedDecisions, std::vector<MeetingDetailPayload>);

private:
    VaultId const& vault() const { return m_cipher.vault(); }
    Result<bool> has_owner(std::string_view thing, std::string_view id);
    Result<void> drop_unless_stored(std::string_view thing, std::optional<std::string>& id, std::string_view stamp);
    Result<bool> belongs_to(std::string_view thing, std::optional<std::string>& id, std::string_view stamp);
    Result<void> find_project(std::optional<std::string>& id, std::optional<std::string> const& name);

    // Fits what a record refers to to what is here; false when it has no place without that.
    template <typename T> Result<bool> fit(T&) { return true; }
    Result<bool> fit(WorkAction&);
    Result<bool> fit(ChatMessage&);
    Result<bool> fit(KgEntity&);
    Result<bool> fit(KgRelation&);
    Result<bool> fit(DecisionOrNote&);

    // Gives how many were written; another record may have taken the place of one.
    template <typename T> Result<uint64_t> write(std::vector<T> const&);
    template <typename T> Result<bool> write_one(T const&);
    Result<bool> write_one(ActivitySession const&);
    Result<bool> write_one(ChatThread const&);
    Result<bool> write_one(ChatMessage const&);
    Result<bool> write_one(KgEntity const&);
    Result<bool> write_one(DecisionOrNote const&);
    Result<bool> write_one(ProceduralMemoryRecord const&);

    // All records of one kind.
    template <typename T> Result<uint64_t> merge(RecordKind, std::vector<T>);
    Result<void> remember_refused(std::vector<crdt::Version> const& relations);
    Result<void> merge(MeetingDetailPayload);

    template <typename T> Result<void> refuse_forgotten(RecordKind, std::vector<T> const&);
    Result<void> refuse_forgotten(RecordKind, crdt::Version const& told, std::string_view project);
    Result<bool> belongs_to_other_project(std::string_view document, std::string_view told_stamp);

    Result<void> look_at_deleted();
    Result<void> erase_what_tells_of_deleted();
    Result<void> erase_what_only_projects_named();

    Storage& m_storage;
    Connection& m_db;
    ColumnCipher const& m_cipher;
    SecretBytes const& m_audit_key;
    VbzPayload const& m_changes;
    Missing const m_missing;
    std::vector<SyncTombstoneRecord> m_tombstones; // with the names of what is here
    MergedChanges m_merged;
    std::vector<storage::LoggedThing> m_deleted_documents; // each with its identifier and its place
    std::set<std::string> m_named_by_projects; // that are deleted: the people and things of the graph
    std::set<std::string> m_projects; // that lost more than a file's earlier text
    std::set<std::string> m_forgotten_overviews; // the projects that they are of
};

// What a record can't be without. It comes yet, also when it was deleted: the record is newer than that, and who has
// both keeps both.
Result<bool> Merging::has_owner(std::string_view thing, std::string_view id)
{
    bool const is_stored = TRY(m_db.first<int64_t>(thing, id)).has_value();
    m_merged.waiting += !is_stored;
    return is_stored;
}

// The link goes with what was deleted since, also where that has come back. What was deleted before comes again.
Result<void> Merging::drop_unless_stored(std::string_view thing, std::optional<std::string>& id, std::string_view stamp)
{
    if (!id)
        return {};
    bool const is_deleted =
        TRY(m_db.one<bool>("SELECT EXISTS(SELECT 1 FROM sync_tombstones WHERE entity_id = id_in_tombstone('', ?1) "
                           "AND hlc_timestamp >= ?2)",
            *id, stamp));
    if (!is_deleted && TRY(m_db.first<int64_t>(thing, *id)))
        return {};
    m_merged.waiting += !is_deleted;
    id.reset();
    return {};
}

// A record goes with what it belongs to, also when that is deleted before it has come here.
Result<bool> Merging::belongs_to(std::string_view thing, std::optional<std::string>& id, std::string_view stamp)
{
    if (id && m_missing == Missing::Comes)
        return has_owner(thing, *id);
    TRY(drop_unless_stored(thing, id, stamp));
    return true;
}

// Projects stay on their computer, where each has its own identifiers for them.
Result<void> Merging::find_project(std::optional<std::string>& id, std::optional<std::string> const& name)
{
    id = TRY(m_db.first<std::string>(
        "SELECT id FROM projects WHERE vault_id = ?1 AND (id = ?2 OR name = ?3) ORDER BY id = ?2 DESC LIMIT 1",
        vault().text(), id, name));
    return {};
}

Result<bool> Merging::fit(WorkAction& action)
{
    TRY(drop_unless_stored(DOCUMENT, action.artifact_id, action.hlc_timestamp));
    return belongs_to(SESSION, action.session_id, action.hlc_timestamp);
}
Result<bool> Merging::fit(ChatMessage& message)
{
    return has_owner(THREAD, message.thread_id);
}
Result<bool> Merging::fit(KgEntity& entity)
{
    entity.updated_at_hlc = m_changes.end_hlc; // it travels without, and isn't this computer's to send
    return true;
}
Result<bool> Merging::fit(KgRelation& relation)
{
    TRY(drop_unless_stored(SESSION, relation.origin_session_id, relation.hlc_timestamp));
    return TRY(belongs_to(DOCUMENT, relation.origin_artifact_id, relation.hlc_timestamp))
        && TRY(has_owner(ENTITY, relation.source_id)) && TRY(has_owner(ENTITY, relation.target_id));
}
Result<bool> Merging::fit(DecisionOrNote& decision)
{
    TRY(find_project(decision.project_id, decision.project_name));
    decision.summary = decision.summary.value_or(decision.title);
    return true;
}

template <typename T> Result<bool> Merging::write_one(T const& record)
{
    return TRY(storage::upsert(m_db, m_cipher, record)) > 0;
}
Result<bool> Merging::write_one(ActivitySession const& session)
{
    TRY(storage::write_activity_session(m_db, m_cipher, session));
    return true;
}
Result<bool> Merging::write_one(ChatThread const& thread)
{
    TRY(storage::upsert(m_db, m_cipher, thread));
    TRY(m_db.run("UPDATE chat_threads SET updated_at_ms = MAX(updated_at_ms, COALESCE("
                 "(SELECT MAX(created_at_ms) FROM chat_messages WHERE thread_id = ?1), 0)) WHERE id = ?1",
        thread.id));
    return true;
}
Result<bool> Merging::write_one(ChatMessage const& message)
{
    return TRY(storage::write_chat_message(m_db, m_cipher, message)) > 0;
}
Result<bool> Merging::write_one(KgEntity const& entity)
{
    return TRY(graph::upsert_kg_entity(m_db, m_cipher, entity)) > 0;
}
Result<bool> Merging::write_one(DecisionOrNote const& decision)
{
    TRY(storage::forget_vectors(m_db, EmbeddingTargetKind::Decision, decision.id));
    return TRY(storage::upsert(m_db, m_cipher, decision)) > 0;
}
Result<bool> Merging::write_one(ProceduralMemoryRecord const& playbook)
{
    return TRY(storage::upsert_procedural_memories(m_db, m_cipher, {&playbook, 1})) > 0;
}

template <typename T> Result<uint64_t> Merging::write(std::vector<T> const& records)
{
    uint64_t written = 0;
    for (T const& record : records)
        written += TRY(write_one(record));
    return written;
}
template <> Result<uint64_t> Merging::write(std::vector<DocumentArtifact> const& documents)
{
    std::vector<storage::RecordRow> rows;
    rows.reserve(documents.size()); // a row looks into itself
    for (DocumentArtifact const& document : documents) {
        rows.push_back(TRY(storage::row_of(DocumentArtifact::record(), vault(), nullptr, &document)));
        TRY(storage::stamp_row(m_db, DocumentArtifact::record(), rows.back()));
    }
    TRY(storage::upsert_all(m_db, DocumentArtifact::record(), rows));
    return documents.size();
}
template <> Result<uint64_t> Merging::write(std::vector<DocumentChunkV2> const& passages)
{
    std::set<std::string_view> documents;
    for (DocumentChunkV2 const& passage : passages)
        documents.insert(passage.artifact_id);
    for (std::string_view const document : documents)
        TRY(storage::forget_vectors(m_db, EmbeddingTargetKind::DocumentChunk, document));
    TRY(storage::insert_placeholder_artifacts(m_db, passages, vault()));
    TRY(storage::write_document_chunks(m_db, m_cipher, passages)); // all at once, which indexes them faster
    return passages.size();
}

// Sessions and threads have columns that are this computer's own.
template <typename T> constexpr bool IS_WHOLE = !std::is_same_v<T, ActivitySession> && !std::is_same_v<T, ChatThread>;

// It went with its document. An earlier version, of another one, may come yet.
Result<void> Merging::remember_refused(std::vector<crdt::Version> const& relations)
{
    for (crdt::Version const& relation : relations) {
        auto const stamp = protocol::parse_hlc(relation.stamp.value_or(""));
        if (stamp && !protocol::is_far_future(*relation.stamp, m_storage.clock().now_ms())) // by a clock that was wrong
            TRY(storage::write_tombstone(m_db, vault(), storage::name_of(RecordKind::KgRelation), relation.id,
                {*relation.stamp, "dev_" + stamp->node, "remote_sync", m_storage.clock().now_ms()}));
    }
    return {};
}

template <typename T> Result<uint64_t> Merging::merge(RecordKind kind, std::vector<T> records)
{
    if (records.empty())
        return uint64_t(0);
    std::vector<std::string> ids;
    std::vector<std::string> with_parents;
    for (T& record : records) {
        record.vault_id = vault().text();
        ids.push_back(crdt::version_of(record).id);
        for (std::string& parent : crdt::parents_of(record))
            with_parents.push_back(std::move(parent));
    }
    with_parents.insert(with_parents.end(), ids.begin(), ids.end());
    std::vector<T> const stored = TRY(storage::load_by_ids<T>(m_db, m_cipher, ids));
    auto plan = crdt::merge_records(stored, records,
        TRY(storage::sync::load_tombstones_by_entity_ids(m_db, vault(), with_parents)), m_storage.clock().now_ms());
    for (std::string const& id : plan.deletions)
        TRY(storage::erase_record(m_db, vault(), kind, id));
    if (kind == RecordKind::KgRelation)
        TRY(remember_refused(plan.refused));
    std::vector<T> fitting;
    for (T& record : plan.upserts) {
        if (TRY(fit(record)))
            fitting.push_back(std::move(record));
    }
    uint64_t const written = TRY(write(fitting));
    if (IS_WHOLE<T> && !stored.empty()) {
        std::set<std::string> known;
        for (T const& record : stored)
            known.insert(crdt::version_of(record).id);
        for (T const& record : fitting) {
            if (known.contains(crdt::version_of(record).id))
                TRY(crdt::overwrite(m_db, T::record(), TRY(storage::row_of(T::record(), vault(), &m_cipher, &record))));
        }
    }
    return written;
}

Result<void> Merging::merge(MeetingDetailPayload detail)
{
    MeetingRecord& meeting = detail.meeting;
    meeting.vault_id = vault().text();
    meeting.raw_audio_persisted = 0; // no sound is kept, whatever others say
    std::vector<std::string> const id {meeting.id};
    auto const plan = crdt::merge_records(TRY(storage::load_by_ids<MeetingRecord>(m_db, m_cipher, id)),
        std::vector<MeetingRecord> {meeting}, TRY(storage::sync::load_tombstones_by_entity_ids(m_db, vault(), id)),
        m_storage.clock().now_ms());
    if (!plan.deletions.empty())
        TRY(storage::erase_record(m_db, vault(), RecordKind::Meeting, meeting.id));
    if (plan.upserts.empty())
        return {};
    TRY(storage::forget_vectors(m_db, EmbeddingTargetKind::Meeting, meeting.id));
    TRY(find_project(meeting.project_id, detail.project_name));
    TRY(storage::write_meeting(m_db, m_cipher, detail));
    return crdt::overwrite(
        m_db, MeetingRecord::record(), TRY(storage::row_of(MeetingRecord::record(), vault(), &m_cipher, &meeting)));
}

// Projects may have the same file. Here it stays with the one that wasn't forgotten, and the others hear of that.
Result<bool> Merging::belongs_to_other_project(std::string_view document, std::string_view told_stamp)
{
    std::string project;
    std::optional<std::string> stamp;
    TRY(m_db.each(
        "SELECT project_name, hlc_timestamp FROM document_artifacts WHERE artifact_id = ?1",
        [&](storage::Row const& row) {
            project = row.get<std::string>(0);
            stamp = row.get<std::string>(1);
        },
        document));
    if (!stamp || TRY(storage::project_forgotten_since(m_db, vault(), project, *stamp, m_storage.clock().now_ms())))
        return false;
    if (*stamp <= told_stamp)
        TRY(m_db.run(
            "UPDATE document_artifacts SET hlc_timestamp = ?2 WHERE artifact_id = ?1", document, TRY(m_db.stamp())));
    return true;
}

// They were there when their project was forgotten, which the other computer didn't know. Now it hears of it.
template <typename T> Result<void> Merging::refuse_forgotten(RecordKind kind, std::vector<T> const& records)
{
    for (T const& record : records)
        TRY(refuse_forgotten(kind, crdt::version_of(record), record.project_name.value_or("")));
    return {};
}

Result<void> Merging::refuse_forgotten(RecordKind kind, crdt::Version const& told, std::string_view project)
{
    std::string const stamp = told.stamp.value_or("");
    int64_t const now = m_storage.clock().now_ms();
    auto const forgotten = TRY(storage::project_forgotten_since(m_db, vault(), project, stamp, now));
    if (!forgotten)
        return {};
    if (kind == RecordKind::Document && TRY(belongs_to_other_project(told.id, stamp)))
        return {};
    bool const is_known =
        TRY(m_db.one<bool>("SELECT EXISTS(SELECT 1 FROM sync_tombstones WHERE entity_id = id_in_tombstone('', ?1) "
                           "AND hlc_timestamp >= ?2)",
            told.id, *forgotten));
    if (is_known)
        return {};
    std::string const own_stamp = TRY(storage::sync::right_behind(m_db, *forgotten)); // so that this computer tells it
    TRY(storage::write_tombstone(m_db, vault(), storage::name_of(kind), told.id,
        {own_stamp, m_storage.hlc().device_id(), "Forgotten with its project", now}));
    return storage::sync::tell_again(m_db, vault(), "sync_tombstones", own_stamp);
}

// Before they are gone.
Result<void> Merging::look_at_deleted()
{
    constexpr std::string_view OVERVIEW = "project#";
    bool is_any_here = false;
    for (SyncTombstoneRecord const& tombstone : m_tombstones) {
        std::string const& id = tombstone.entity_id;
        auto const kind = storage::record_kind_named(tombstone.entity_type);
        if (!kind || !TRY(storage::stamp_of(m_db, *kind, id)))
            continue;
        is_any_here = true;
        if (kind == RecordKind::KgEntity && id.starts_with("proj:"))
            TRY(m_db.each(
                "SELECT target_id FROM kg_relations WHERE source_id = ?1 "
                "UNION SELECT source_id FROM kg_relations WHERE target_id = ?1",
                [&](storage::Row const& row) { m_named_by_projects.emplace(row.text(0)); }, id));
        if (kind == RecordKind::Document && id.starts_with(OVERVIEW))
            m_forgotten_overviews.insert(id.substr(OVERVIEW.size()));
        else if (kind == RecordKind::Document)
            TRY(m_db.each(
                "SELECT title, file_path_or_url FROM document_artifacts WHERE artifact_id = ?1",
                [&](storage::Row const& row) {
                    m_deleted_documents.push_back({row.get<std::string>(0), {id, row.get<std::string>(1)}});
                },
                id));
        std::string_view const table = kind == RecordKind::Session ? "activity_sessions"
            : kind == RecordKind::FocusBlock                       ? "focus_blocks"
            : kind == RecordKind::Decision                         ? "decisions_and_notes"
                                                                   : "";
        if (!table.empty())
            m_projects.insert(TRY(m_db.one<std::string>(
                fmt::format("SELECT COALESCE(MAX(project_name), '') FROM {} WHERE id = ?1", table), id)));
    }
    m_projects.insert(m_forgotten_overviews.begin(), m_forgotten_overviews.end());
    m_projects.erase("");
    return is_any_here ? storage::note_traces(m_db) : Result<void>();
}

// This computer has found out things for itself, which no deletion of another one names.
Result<void> Merging::erase_what_tells_of_deleted()
{
    std::vector<storage::LoggedThing> gone;
    for (std::string const& project : m_projects) {
        if (!TRY(storage::has_anything_of(m_db, vault(), project))) {
            TRY(storage::erase_project(m_db, vault(), project));
            gone.push_back({project});
        } else if (m_forgotten_overviews.contains(project)
            && !TRY(m_db.first<int64_t>(DOCUMENT, "project#" + project))) { // nor has it been written anew
            TRY(storage::erase_what_was_found_out(m_db, vault(), project));
        }
    }
    for (storage::LoggedThing& document : m_deleted_documents) {
        if (!TRY(m_db.one<bool>("SELECT EXISTS(SELECT 1 FROM document_artifacts WHERE vault_id = ?1 "
                                "AND (title = ?2 OR file_path_or_url = ?3))",
                vault().text(), document.name, document.identifiers_and_places[1])))
            gone.push_back(std::move(document));
    }
    TRY(storage::scrub_things_from_audit_log(m_db, m_audit_key, vault(), gone));
    return erase_what_only_projects_named();
}

// No other computer knows what this one alone has found in them.
Result<void> Merging::erase_what_only_projects_named()
{
    if (m_named_by_projects.empty())
        return {};
    storage::Erasure erasure(m_db, TRY(storage::deletion_now(m_storage, m_db, "Known from nothing else")));
    TRY(erasure.choose({m_named_by_projects.begin(), m_named_by_projects.end()}));
    TRY(m_db.run("DELETE FROM temp.doomed WHERE id NOT IN (SELECT entity_id FROM kg_entities WHERE entity_id IN doomed "
                 "AND substr(updated_at_hlc, 19) = ?1 AND entity_type NOT IN ('Project', 'Decision', 'Meeting') "
                 "AND NOT EXISTS (SELECT 1 FROM kg_relations WHERE source_id = entity_id) "
                 "AND NOT EXISTS (SELECT 1 FROM kg_relations WHERE target_id = entity_id))",
        m_storage.hlc().node()));
    TRY(erasure.erase(RecordKind::KgEntity));
    return {};
}

Result<MergedChanges> Merging::run(
    std::vector<ActivitySession> sessions, UnpackedDecisions carried, std::vector<MeetingDetailPayload> meetings)
{
    // A document that stays gives its relations new stamps. They mustn't keep what was deleted together with it.
    std::ranges::stable_partition(m_tombstones, [](SyncTombstoneRecord const& tombstone) {
        return storage::record_kind_named(tombstone.entity_type) == RecordKind::KgEntity;
    });
    TRY(look_at_deleted());
    TRY(storage::sync::apply_tombstones(m_db, vault(), m_tombstones, m_storage.clock().now_ms(), m_merged.tombstones));
    // Whoever brings a backup back wants what is in it, and what others give to a team is theirs.
    if (m_missing == Missing::Comes && !vault().is_space()) {
        TRY(refuse_forgotten(RecordKind::Session, sessions));
        TRY(refuse_forgotten(RecordKind::FocusBlock, m_changes.focus_blocks));
        TRY(refuse_forgotten(RecordKind::Document, m_changes.document_artifacts));
        TRY(refuse_forgotten(RecordKind::Decision, carried.decisions));
        for (MeetingDetailPayload const& meeting : meetings)
            TRY(refuse_forgotten(
                RecordKind::Meeting, crdt::version_of(meeting.meeting), meeting.project_name.value_or("")));
    }
    // What others refer to goes first.
    m_merged.sessions = TRY(merge(RecordKind::Session, std::move(sessions)));
    m_merged.focus_blocks = TRY(merge(RecordKind::FocusBlock, m_changes.focus_blocks));
    m_merged.documents = TRY(merge(RecordKind::Document, m_changes.document_artifacts));
    m_merged.work_actions = TRY(merge(RecordKind::WorkAction, m_changes.work_actions));
    m_merged.chat_threads = TRY(merge(RecordKind::ChatThread, m_changes.chat_threads));
    m_merged.chat_messages = TRY(merge(RecordKind::ChatMessage, m_changes.chat_messages));
    m_merged.kg_entities = TRY(merge(RecordKind::KgEntity, m_changes.kg_entities));
    m_merged.kg_relations = TRY(merge(RecordKind::KgRelation, m_changes.kg_relations));
    m_merged.decisions = TRY(merge(RecordKind::Decision, std::move(carried.decisions)));
    TRY(merge(RecordKind::SemanticFact, std::move(carried.facts)));
    TRY(merge(RecordKind::ProceduralMemory, std::move(carried.playbooks)));
    for (MeetingDetailPayload& meeting : meetings)
        TRY(merge(std::move(meeting)));
    m_merged.passages = TRY(merge(RecordKind::Passage, m_changes.document_chunks));
    TRY(erase_what_tells_of_deleted());
    return m_merged;
}

// Takes them out of the decisions that they travel among.
std::vector<MeetingDetailPayload> unpack_meetings(std::vector<DecisionOrNote>& decisions)
{
    std::vector<MeetingDetailPayload> meetings;
    std::erase_if(decisions, [&](DecisionOrNote const& decision) {
        if (decision.category != CARRIED_MEETING)
            return false;
        if (auto detail = deserialize<MeetingDetailPayload>(decision.content))
            meetings.push_back(std::move(*detail));
        else
            log::warn(
                "vembra_sync", "Failed to deserialize meeting carrier: {} id={}", detail.error().message, decision.id);
        return true;
    });
    return meetings;
}

} // namespace

MergedChanges& MergedChanges::operator+=(MergedChanges const& more)
{
    using M = MergedChanges;
    for (uint64_t M::*const count :
        {&M::sessions, &M::focus_blocks, &M::tombstones, &M::documents, &M::work_actions, &M::chat_threads,
            &M::chat_messages, &M::kg_entities, &M::kg_relations, &M::passages, &M::decisions, &M::waiting})
        this->*count += more.*count;
    return *this;
}

Result<MergedChanges> merge_changes(Storage& storage, VaultId const& vault, VbzPayload const& changes, Missing missing,
    std::function<Result<void>(Connection&)> const& also, storage::sync::NamesHere* names)
{
    auto sessions = TRY(decode_columnar_sessions(changes.sessions, changes.dictionary, vault.text()));
    UnpackedDecisions carried = apply_memory_carriers(changes.decisions_and_notes);
    std::vector<MeetingDetailPayload> meetings = unpack_meetings(carried.decisions);
    for (MeetingDetailPayload& meeting : meetings)
        storage::redact_meeting(storage, vault, meeting);
    storage.hlc().pass(changes.end_hlc); // what is stamped here from now on is newer
    SecretBytes const audit_key = TRY(storage.audit_key(vault));
    storage::sync::NamesHere own_names;
    storage::sync::NamesHere& known = names ? *names : own_names;
    std::vector<SyncTombstoneRecord> tombstones = changes.tombstones;
    TRY(storage.read(vault, [&](Connection& db) { return known.put_into(db, tombstones); })); // nobody waits for this
    for (KgEntity const& entity : changes.kg_entities)
        known.add(RecordKind::KgEntity, entity.entity_id);
    for (KgRelation const& relation : changes.kg_relations)
        known.add(RecordKind::KgRelation, relation.relation_id);
    for (DocumentArtifact const& document : changes.document_artifacts)
        known.add(RecordKind::Document, document.artifact_id);
    for (DocumentChunkV2 const& passage : changes.document_chunks)
        known.add(RecordKind::Passage, passage.chunk_id);
    return storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<MergedChanges> {
        if (also)
            TRY(also(db));
        return Merging(storage, db, cipher, audit_key, changes, std::move(tombstones), missing)
            .run(std::move(sessions), std::move(carried), std::move(meetings));
    });
}

} // namespace vembra::sync
