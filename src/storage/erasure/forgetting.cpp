#include "storage/erasure/forgetting.h"

#include "base/text.h"
#include "crypto/labels.h"
#include "protocol/hlc.h"
#include "records/chat.h"
#include "records/record.h"
#include "storage/databases/care.h"
#include "storage/databases/record_rows.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::storage {

using records::ChatMessage;

records::RecordTable const& ErasurePreview::record()
{
    using P = ErasurePreview;
    using records::field;
    static records::RecordTable const table("ErasurePreview", "",
        {
            field(&P::sessions, "sessions"),
            field(&P::seconds, "seconds"),
            field(&P::documents, "documents"),
            field(&P::answers, "answers"),
            field(&P::decisions, "decisions"),
            field(&P::meetings, "meetings"),
        });
    return table;
}

ErasurePreview& ErasurePreview::operator+=(ErasurePreview const& other)
{
    sessions += other.sessions;
    seconds += other.seconds;
    documents.insert(documents.end(), other.documents.begin(), other.documents.end());
    answers += other.answers;
    decisions += other.decisions;
    meetings += other.meetings;
    edits += other.edits;
    return *this;
}

Result<Erased> Forgetting::erase(RecordKind kind, std::vector<std::string> const& identifiers)
{
    return TRY(m_erasure.choose(identifiers)) ? erase_chosen(kind) : Result<Erased>();
}

Result<Erased> Forgetting::erase_chosen(RecordKind kind)
{
    TRY(look_at_chosen(kind));
    Erased const erased = TRY(m_erasure.erase(kind));
    if (erased.records > 0)
        TRY(note_traces(m_db));
    return erased;
}

Result<void> Forgetting::look_at_chosen(RecordKind kind)
{
    auto const note_times = [&](std::string_view rows) {
        return m_db.each(rows, [&](Row const& row) { m_times.insert(row.get<int64_t>(0)); });
    };
    auto const note_ends = [&](std::string_view relations) {
        return m_db.each(fmt::format("SELECT source_id, target_id FROM kg_relations WHERE {} IN doomed", relations),
            [&](Row const& row) {
                m_entities.emplace(row.text(0));
                m_entities.emplace(row.text(1));
            });
    };
    auto const note_projects = [&](std::string_view records) {
        return m_db.each(
            fmt::format("SELECT DISTINCT vault_id, project_name FROM {} IN doomed AND project_name <> ''", records),
            [&](Row const& row) {
                m_projects.insert({row.get<std::string>(0), row.get<std::string>(1)});
            });
    };
    switch (kind) {
    case RecordKind::Session:
        TRY(note_ends("origin_session_id"));
        TRY(note_projects("activity_sessions WHERE id"));
        return m_db.each(
            "SELECT start_time, duration_seconds FROM activity_sessions WHERE id IN doomed", [&](Row const& row) {
                m_times.insert(row.get<int64_t>(0));
                m_preview.seconds += row.get<int64_t>(1);
                ++m_preview.sessions;
            });
    case RecordKind::Document:
        TRY(note_ends("origin_artifact_id"));
        TRY(note_projects("document_artifacts WHERE artifact_id"));
        TRY(m_db.each("SELECT entity_id FROM kg_entities WHERE entity_id IN (SELECT 'doc:' || id FROM doomed)",
            [&](Row const& row) { m_summaries.emplace_back(row.text(0)); }));
        TRY(m_db.each("SELECT artifact_id, title, file_path_or_url FROM document_artifacts WHERE artifact_id IN doomed "
                      "ORDER BY last_accessed_ms DESC",
            [&](Row const& row) {
                m_documents.emplace(row.text(0));
                m_preview.documents.emplace_back(row.text(1));
                m_logged.push_back({row.get<std::string>(1), {row.get<std::string>(0), row.get<std::string>(2)}});
            }));
        return m_db.each("SELECT title, path FROM document_places WHERE artifact_id IN doomed", [&](Row const& row) {
            m_logged.push_back({row.get<std::string>(0), {row.get<std::string>(1)}});
        });
    case RecordKind::FocusBlock:
        TRY(note_projects("focus_blocks WHERE id"));
        return note_times("SELECT start_time FROM focus_blocks WHERE id IN doomed");
    case RecordKind::WorkAction:
        m_preview.edits += uint64_t(TRY(m_db.one<int64_t>("SELECT COUNT(*) FROM temp.doomed")));
        return note_times("SELECT timestamp_ms FROM work_actions WHERE action_id IN doomed");
    case RecordKind::Decision:
        m_preview.decisions += uint64_t(TRY(m_db.one<int64_t>("SELECT COUNT(*) FROM temp.doomed")));
        TRY(note_projects("decisions_and_notes WHERE id"));
        return note_times("SELECT created_at FROM decisions_and_notes WHERE id IN doomed");
    case RecordKind::Meeting:
        m_preview.meetings += uint64_t(TRY(m_db.one<int64_t>("SELECT COUNT(*) FROM temp.doomed")));
        TRY(note_projects("(SELECT m.id, m.vault_id, p.name AS project_name FROM meetings m "
                          "JOIN projects p ON p.id = m.project_id) WHERE id"));
        return note_times("SELECT started_at_ms FROM meetings WHERE id IN doomed");
    case RecordKind::KgRelation:
        return note_ends("relation_id");
    case RecordKind::KgEntity: // they go with it
        TRY(note_ends("source_id"));
        return note_ends("target_id");
    case RecordKind::ChatThread:
        m_preview.answers += uint64_t(TRY(
            m_db.one<int64_t>("SELECT COUNT(*) FROM chat_messages WHERE role = 'assistant' AND thread_id IN doomed")));
        return {};
    case RecordKind::ChatMessage:
        return m_db.each(
            "SELECT thread_id, role = 'assistant', created_at_ms = (SELECT MIN(created_at_ms) "
            "FROM chat_messages f WHERE f.thread_id = m.thread_id) FROM chat_messages m WHERE id IN doomed",
            [&](Row const& row) {
                m_preview.answers += row.get<uint64_t>(1);
                if (row.get<bool>(2))
                    m_threads.emplace(row.text(0));
            });
    default:
        return {};
    }
}

Result<void> Forgetting::erase_what_tells_of_it()
{
    if (m_cipher)
        TRY(erase_answers());
    TRY(erase(RecordKind::KgEntity, m_summaries));
    m_projects.insert(m_unwanted_projects.begin(), m_unwanted_projects.end());
    for (Project const& project : m_projects)
        TRY(erase_overview(project));
    return erase_lonely_entities();
}

Result<void> Forgetting::scrub_log(SecretBytes const& audit_key, VaultId const& vault)
{
    TRY(scrub_things_from_audit_log(m_db, audit_key, vault, m_logged));
    return {};
}

Result<bool> has_anything_of(Connection& db, VaultId const& vault, std::string_view project)
{
    return db.one<bool>("SELECT EXISTS(SELECT 1 FROM activity_sessions WHERE vault_id = ?1 AND project_name = ?2) "
                        "OR EXISTS(SELECT 1 FROM focus_blocks WHERE vault_id = ?1 AND project_name = ?2) "
                        "OR EXISTS(SELECT 1 FROM document_artifacts WHERE vault_id = ?1 AND project_name = ?2) "
                        "OR EXISTS(SELECT 1 FROM decisions_and_notes WHERE vault_id = ?1 AND project_name = ?2) "
                        "OR EXISTS(SELECT 1 FROM meetings WHERE vault_id = ?1 AND project_id IN "
                        "(SELECT id FROM projects WHERE vault_id = ?1 AND name = ?2))",
        vault.text(), project);
}

Result<void> erase_what_was_found_out(Connection& db, VaultId const& vault, std::string_view project)
{
    constexpr std::string_view OVERVIEW = "FROM project_intelligence WHERE vault_id = ?1 AND project_name = ?2";
    TRY(db.run(fmt::format("DELETE FROM sync_oplog WHERE vault_id = ?1 AND entity_kind = 'project_intelligence' "
                           "AND entity_id IN (SELECT project_id {})",
                   OVERVIEW),
        vault.text(), project));
    TRY(db.run(fmt::format("DELETE {}", OVERVIEW), vault.text(), project));
    TRY(db.run(
        "UPDATE projects SET neural_metadata_json = NULL WHERE vault_id = ?1 AND name = ?2", vault.text(), project));
    return {};
}

Result<void> erase_project(Connection& db, VaultId const& vault, std::string_view project)
{
    TRY(erase_what_was_found_out(db, vault, project));
    TRY(db.run("DELETE FROM projects WHERE vault_id = ?1 AND name = ?2", vault.text(), project));
    return {};
}

// What was written about a project tells of all that belonged to it. It is written anew from what is left.
Result<void> Forgetting::erase_overview(Project const& project)
{
    auto const& [vault, name] = project;
    TRY(m_erasure.erase(RecordKind::Document,
        "SELECT artifact_id FROM document_artifacts WHERE vault_id = ?1 AND artifact_id = 'project#' || ?2", vault,
        name));
    bool const is_whole = m_unwanted_projects.contains(project) || !TRY(has_anything_of(m_db, VaultId(vault), name));
    TRY(is_whole ? erase_project(m_db, VaultId(vault), name) : erase_what_was_found_out(m_db, VaultId(vault), name));
    if (is_whole)
        m_logged.push_back({name});
    return m_cipher && m_cipher->vault().text() == vault ? erase_from_graph(name, is_whole) : Result<void>();
}

// Decisions and meetings are linked to their project for themselves, and all the rest was found out about it.
Result<void> Forgetting::erase_from_graph(std::string const& project, bool is_whole)
{
    auto const entity = TRY(m_db.first<std::string>("SELECT entity_id FROM kg_entities WHERE vault_id = ?1 AND "
                                                    "entity_type = 'Project' AND canonical_name_hmac = ?2",
        m_cipher->vault().text(), m_cipher->lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, project)));
    if (!entity)
        return {};
    TRY(erase(RecordKind::KgRelation,
        "SELECT r.relation_id FROM kg_relations r JOIN kg_entities t ON t.entity_id = r.target_id "
        "WHERE COALESCE(r.origin_artifact_id, r.origin_session_id) IS NULL "
        "AND t.entity_type NOT IN ('Decision', 'Meeting') AND (r.source_id = ?1 OR r.source_id IN "
        "(SELECT m.entity_id FROM kg_relations o JOIN kg_entities m ON m.entity_id = o.target_id "
        "WHERE o.source_id = ?1 AND m.entity_type = 'Module'))",
        *entity));
    if (is_whole) {
        TRY(erase(RecordKind::KgRelation, "SELECT relation_id FROM kg_relations WHERE source_id = ?1 OR target_id = ?1",
            *entity));
        TRY(erase(RecordKind::KgEntity, {*entity}));
    }
    return {};
}

Result<void> Forgetting::erase_answers()
{
    auto const rests_on_it = [&](records::ChatCitation const& citation) {
        return citation.artifact_id ? m_documents.contains(*citation.artifact_id)
                                    : m_times.contains(citation.timestamp_ms);
    };
    if (!m_documents.empty() || !m_times.empty()) {
        std::vector<std::string> doomed;
        std::string question; // that the next answer belongs to
        for (ChatMessage const& message : TRY(load<ChatMessage>(m_db, m_cipher,
                 "WHERE vault_id = ?1 ORDER BY thread_id, created_at_ms, rowid", m_cipher->vault().text()))) {
            if (message.role == "user") {
                question = message.id;
            } else if (std::ranges::any_of(message.citations, rests_on_it)) {
                doomed.push_back(question);
                doomed.push_back(message.id);
            }
        }
        TRY(erase(RecordKind::ChatMessage, doomed));
    }
    for (std::string const& thread : m_threads)
        TRY(name_thread_anew(thread));
    return {};
}

// It goes by its first question, and nothing is left of it without one.
Result<void> Forgetting::name_thread_anew(std::string const& thread)
{
    constexpr size_t MOST_CHARACTERS = 80;
    auto const first = TRY(
        load_first<ChatMessage>(m_db, m_cipher, "WHERE thread_id = ?1 ORDER BY created_at_ms, rowid LIMIT 1", thread));
    if (!first) {
        TRY(m_erasure.erase(RecordKind::ChatThread, "VALUES (?1)", thread));
        return {};
    }
    TRY(m_db.run("UPDATE chat_threads SET title = ?2, hlc_timestamp = ?3 WHERE id = ?1", thread,
        text::first_chars(first->content, MOST_CHARACTERS), TRY(m_db.stamp())));
    return {};
}

// Those that are known from elsewhere, too, may have been described after what is gone. What an earlier version of a
// document named is known from nothing any more; but what another computer has told may still wait for its relations.
// Records have entities of their own.
Result<void> Forgetting::erase_lonely_entities()
{
    constexpr std::string_view IS_LONELY = "entity_type <> 'Project' "
                                           "AND NOT EXISTS (SELECT 1 FROM kg_relations WHERE source_id = entity_id) "
                                           "AND NOT EXISTS (SELECT 1 FROM kg_relations WHERE target_id = entity_id)";
    constexpr std::string_view IS_RECORD = "entity_type IN ('Document', 'Decision', 'Meeting')";
    TRY(m_erasure.choose(std::vector<std::string>(m_entities.begin(), m_entities.end())));
    // Other computers have the same description, and entities are compared by their time.
    std::string const stamp = TRY(m_db.stamp());
    auto const now = protocol::parse_hlc(stamp).value_or(protocol::HlcTimestamp());
    TRY(m_db.run(fmt::format("UPDATE kg_entities SET summary = NULL, embedding_int8 = NULL, "
                             "updated_at_ms = MAX(updated_at_ms + 1, ?1), updated_at_hlc = ?2 "
                             "WHERE entity_id IN doomed AND summary IS NOT NULL AND NOT {} AND NOT ({})",
                     IS_RECORD, IS_LONELY),
        int64_t(now.physical_ms), stamp));
    TRY(m_db.run(fmt::format("DELETE FROM temp.doomed WHERE id NOT IN "
                             "(SELECT entity_id FROM kg_entities WHERE entity_id IN doomed AND {})",
        IS_LONELY)));
    if (m_cipher)
        TRY(m_db.run(fmt::format("INSERT OR IGNORE INTO temp.doomed SELECT entity_id FROM kg_entities "
                                 "WHERE vault_id = ?1 AND substr(updated_at_hlc, 19) = ?2 AND NOT {} AND {}",
                         IS_RECORD, IS_LONELY),
            m_cipher->vault().text(), stamp.substr(18)));
    TRY(m_erasure.erase(RecordKind::KgEntity));
    return {};
}

Result<void> write_or_try(Storage& storage, VaultId const& vault, ErasurePreview const* preview,
    std::function<Result<void>(Connection&)> const& write)
{
    bool is_done = false;
    auto const written = storage.write(vault, [&](Connection& db) -> Result<void> {
        TRY(write(db));
        is_done = true;
        return preview ? fail(ErrorCode::Cancelled, "It was only tried out") : Result<void>();
    });
    return preview && is_done ? Result<void>() : written;
}

} // namespace vembra::storage
