#include "storage/erasure/purge.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "base/named_in.h"
#include "base/text.h"
#include "crypto/labels.h"
#include "records/activity.h"
#include "records/chat.h"
#include "records/record.h"
#include "storage/databases/care.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/put_aside.h"
#include "storage/erasure/forgotten_projects.h"
#include "storage/program/audit_log.h"
#include "storage/program/legal_holds.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::storage {

void wipe_traces(Storage& storage, VaultId const& vault)
{
    auto const wiped = wipe_noted_traces(storage, vault);
    erase_from_copies(storage, vault);
    if (!wiped)
        log::warn("vembra_storage", "Traces of erased records may stay in vault '{}' for a while: {}", vault.text(),
            wiped.error().message);
}

} // namespace vembra::storage

namespace vembra::storage {

records::RecordTable const& GdprPurgeReceipt::record()
{
    using R = GdprPurgeReceipt;
    static records::RecordTable const table("GdprPurgeReceipt", "",
        {
            records::field(&R::vault_id, "vault_id"),
            records::field(&R::purged_sessions, "purged_sessions"),
            records::field(&R::purged_focus_blocks, "purged_focus_blocks"),
            records::field(&R::purged_embeddings, "purged_embeddings"),
            records::field(&R::tombstones_emitted, "tombstones_emitted"),
            records::field(&R::crypto_shredded, "crypto_shredded"),
            records::field(&R::new_key_generation, "new_key_generation"),
            records::field(&R::elapsed_ms, "elapsed_ms"),
            records::field(&R::audit_entry_hash, "audit_entry_hash"),
        });
    return table;
}

namespace {

struct Selection {
    RecordKind kind;
    std::string identifiers;
};

// In these ?1 is the vault, ?2 the time since when, ?3 the project (whose name the vault may
// spell in several ways) and ?5 the time until when. Where a time or a
// project is missing, it selects all. ?4 lists the documents of a time that has an end.
std::string within(std::string_view time)
{
    return fmt::format("(?2 IS NULL OR {0} >= ?2) AND (?5 IS NULL OR {0} < ?5)", time);
}
std::string const WENT_ON = "(?2 IS NULL OR start_time >= ?2 OR (?5 IS NOT NULL AND end_time > ?2)) "
                            "AND (?5 IS NULL OR start_time < ?5)";
std::string const SESSIONS = "SELECT id FROM activity_sessions WHERE vault_id = ?1 "
                             "AND (?3 IS NULL OR project_name IN (SELECT name FROM temp.spellings)) AND "
    + WENT_ON;
std::string const DOCUMENTS =
    "SELECT artifact_id FROM document_artifacts WHERE vault_id = ?1 "
    "AND CASE WHEN ?5 IS NULL THEN ?2 IS NULL OR first_seen_ms >= ?2 OR last_accessed_ms >= ?2 "
    "ELSE artifact_id IN (SELECT value FROM json_each(?4)) END "
    "AND (?3 IS NULL OR project_name IN (SELECT name FROM temp.spellings))";
std::string const OF_PROJECT =
    "(?3 IS NULL OR project_id IN "
    "(SELECT id FROM projects WHERE vault_id = ?1 AND name IN (SELECT name FROM temp.spellings)))";

// One that goes on lasts as long as somebody has spoken.
std::string const MEETINGS = "SELECT id FROM meetings WHERE vault_id = ?1 AND " + OF_PROJECT
    + " AND (?2 IS NULL OR started_at_ms >= ?2 OR COALESCE(ended_at_ms, started_at_ms + (SELECT MAX(end_offset_ms) "
      "FROM meeting_utterances u WHERE u.meeting_id = meetings.id), 0) > ?2) AND (?5 IS NULL OR started_at_ms < ?5)";

std::vector<Selection> const BY_TIME_AND_PROJECT {
    // What hangs from sessions and documents goes before them, so that it gets tombstones of its own.
    {RecordKind::WorkAction,
        fmt::format(
            "SELECT action_id FROM work_actions WHERE session_id IN ({}) OR artifact_id IN ({})", SESSIONS, DOCUMENTS)},
    {RecordKind::KgRelation,
        fmt::format("SELECT relation_id FROM kg_relations WHERE origin_session_id IN ({}) "
                    "OR origin_artifact_id IN ({})",
            SESSIONS, DOCUMENTS)},
    {RecordKind::Session, SESSIONS},
    {RecordKind::FocusBlock,
        "SELECT id FROM focus_blocks WHERE vault_id = ?1 AND (?3 IS NULL OR project_name IN (SELECT name FROM "
        "temp.spellings)) AND "
            + WENT_ON},
    {RecordKind::Document, DOCUMENTS},
    // Of a conversation that went on before or after, only what was said then goes.
    {RecordKind::ChatThread,
        "SELECT id FROM chat_threads WHERE vault_id = ?1 AND ?5 IS NULL AND (?2 IS NULL OR updated_at_ms >= ?2) "
        "AND ?3 IS NULL"},
    // What was decided in a meeting is called after it.
    {RecordKind::Decision,
        "SELECT d.id FROM meetings m JOIN decisions_and_notes d ON substr(d.id, 1, length(m.id) + 5) = "
        "'dec_' || m.id || '_' WHERE m.id IN ("
            + MEETINGS + ")"},
    {RecordKind::Meeting, MEETINGS},
    {RecordKind::Decision,
        "SELECT id FROM decisions_and_notes WHERE vault_id = ?1 AND (project_name IN (SELECT name FROM temp.spellings) "
        "OR "
            + OF_PROJECT + ") AND " + within("created_at")},
};

// What belongs to no project by name, or only in sealed text.
std::vector<Selection> const BY_TIME {
    {RecordKind::ChatMessage, "SELECT id FROM chat_messages WHERE vault_id = ?1 AND " + within("created_at_ms")},
    {RecordKind::WorkAction, "SELECT action_id FROM work_actions WHERE vault_id = ?1 AND " + within("timestamp_ms")},
    {RecordKind::KgRelation,
        "SELECT relation_id FROM kg_relations WHERE vault_id = ?1 AND (?5 IS NULL OR origin_artifact_id IS NULL) AND "
            + within("valid_from")},
    {RecordKind::KgEntity,
        "SELECT entity_id FROM kg_entities WHERE vault_id = ?1 "
        "AND entity_id NOT IN (SELECT source_id FROM kg_relations UNION SELECT target_id FROM kg_relations) AND "
            + within("created_at_ms")},
    {RecordKind::SemanticFact,
        fmt::format("SELECT fact_id FROM semantic_facts WHERE vault_id = ?1 AND (({}) OR ({}))",
            within("created_at_ms"), within("updated_at_ms"))},
    {RecordKind::ProceduralMemory,
        fmt::format("SELECT proc_id FROM procedural_memories WHERE vault_id = ?1 AND (({}) OR ({}))",
            within("created_at_ms"), within("updated_at_ms"))},
};

// Rows whose sealed texts are searched for the name of a project: the identifier, then the texts.
struct SealedTexts {
    RecordKind kind;
    int texts;
    std::string_view rows;
};
constexpr SealedTexts FACTS_AND_PROCEDURES[] = {
    {RecordKind::SemanticFact, 3,
        "SELECT fact_id, subject, object_value, fact_text FROM semantic_facts WHERE vault_id = ?1 "
        "AND (?2 IS NULL OR updated_at_ms >= ?2)"},
    {RecordKind::ProceduralMemory, 4,
        "SELECT proc_id, trigger_pattern, playbook_title, steps_json, commands_json FROM procedural_memories "
        "WHERE vault_id = ?1 AND (?2 IS NULL OR updated_at_ms >= ?2)"},
};

// What can't be opened names nothing.
std::string opened(ColumnCipher const& cipher, Row const& row, int column)
{
    return row.is_null(column) ? std::string() : cipher.open(row.text(0), row.text(column)).value_or("");
}

class Purge {
public:
    Purge(Connection& db, GdprPurgeRequest const& request)
        : m_db(db)
        , m_request(request)
        , m_vault(request.vault.text())
        , m_forgetting(db, request.cipher, request.deletion)
    {
    }
    Result<GdprPurgeReceipt> run();
    ErasurePreview& preview() { return m_forgetting.preview(); }

private:
    Result<void> find_spellings();
    Result<void> find_documents_of_that_time();
    Result<Erased> erase(Selection const&);
    Result<void> hide_openings();
    Result<void> erase_chats(ColumnCipher const&);
    Result<void> erase_what_names(ColumnCipher const&);
    Result<void> erase_lonely_entities(ColumnCipher const&);
    Result<void> erase_projects();
    Result<void> replace_operations();
    Result<void> write_audit_entry();

    Connection& m_db;
    GdprPurgeRequest const& m_request;
    std::string const& m_vault;
    Forgetting m_forgetting;
    std::string m_documents = "[]"; // of a time that has an end
    std::vector<std::string> m_spellings;
    GdprPurgeReceipt m_receipt;
};

Result<GdprPurgeReceipt> Purge::run()
{
    m_receipt.vault_id = m_vault;
    TRY(find_spellings());
    if (!m_request.since_ms && !m_request.project)
        m_receipt.purged_embeddings =
            uint64_t(TRY(m_db.run("DELETE FROM session_embeddings_int8 WHERE vault_id = ?1", m_vault)));
    if (m_request.until_ms)
        TRY(find_documents_of_that_time());
    for (Selection const& selection : BY_TIME_AND_PROJECT) {
        Erased const erased = TRY(erase(selection));
        if (selection.kind == RecordKind::Session)
            m_receipt.purged_sessions = uint64_t(erased.records);
        else if (selection.kind == RecordKind::FocusBlock)
            m_receipt.purged_focus_blocks = uint64_t(erased.records);
        else if (selection.kind != RecordKind::Document)
            continue;
        m_receipt.purged_embeddings += uint64_t(erased.embeddings);
    }
    if (!m_request.project) {
        for (Selection const& selection : BY_TIME)
            TRY(erase(selection));
    } else if (m_request.cipher) {
        TRY(erase_what_names(*m_request.cipher));
    }
    if (m_request.until_ms)
        TRY(hide_openings());
    TRY(m_forgetting.erase_what_tells_of_it());
    TRY(erase_projects());
    TRY(replace_operations());
    TRY(write_audit_entry());
    TRY(note_traces(m_db)); // the log had names in it, whatever else was there
    if (m_request.project && !m_request.since_ms && !m_request.until_ms)
        TRY(note_forgotten_project(m_db, m_request.vault, *m_request.project, m_request.deletion));
    return std::move(m_receipt);
}

// The database's own comparison knows the two cases of ASCII letters only.
Result<void> Purge::find_spellings()
{
    TRY(m_db.execute("CREATE TEMP TABLE IF NOT EXISTS spellings (name TEXT PRIMARY KEY); DELETE FROM temp.spellings"));
    if (!m_request.project)
        return {};
    std::string const wanted = text::lower(*m_request.project);
    TRY(m_db.each(
        "SELECT name FROM projects WHERE vault_id = ?1 UNION SELECT project_name FROM project_intelligence "
        "WHERE vault_id = ?1 UNION SELECT project_name FROM activity_sessions WHERE vault_id = ?1 "
        "UNION SELECT project_name FROM focus_blocks WHERE vault_id = ?1 UNION SELECT project_name "
        "FROM document_artifacts WHERE vault_id = ?1 UNION SELECT project_name FROM decisions_and_notes "
        "WHERE vault_id = ?1",
        [&](Row const& row) {
            if (text::lower(row.text(0)) == wanted)
                m_spellings.emplace_back(row.text(0));
        },
        m_vault));
    if (m_spellings.empty())
        m_spellings = {*m_request.project};
    for (std::string const& name : m_spellings)
        TRY(m_db.run("INSERT OR IGNORE INTO temp.spellings VALUES (?1)", name));
    return {};
}

// A conversation belongs to a project that it was begun for or is named after. Of others, what was answered from the
// project's sources goes, with its question.
Result<void> Purge::erase_chats(ColumnCipher const& cipher)
{
    std::vector<std::string> threads;
    TRY(m_db.each(
        "SELECT id, title, active_scope_json FROM chat_threads WHERE vault_id = ?1 "
        "AND (?2 IS NULL OR updated_at_ms >= ?2)",
        [&](Row const& row) {
            if (text::names_any(row.text(1), m_spellings) || text::names_any(row.text(2), m_spellings))
                threads.emplace_back(row.text(0));
        },
        m_vault, m_request.since_ms));
    TRY(m_forgetting.erase(RecordKind::ChatThread, threads));

    std::vector<std::string> messages;
    std::string question;
    TRY(m_db.each(
        "SELECT id, role, citations_json FROM chat_messages WHERE vault_id = ?1 "
        "AND (?2 IS NULL OR created_at_ms >= ?2) ORDER BY thread_id, created_at_ms, rowid",
        [&](Row const& row) {
            std::string const json = opened(cipher, row, 2);
            json::Reader reader = json::Reader::of_single_value(json);
            std::vector<records::ChatCitation> sources;
            bool const is_of_project = records::read_value(reader, sources)
                && std::ranges::any_of(sources, [&](records::ChatCitation const& source) {
                       return source.project_name && std::ranges::count(m_spellings, *source.project_name) > 0;
                   });
            if (is_of_project) {
                messages.emplace_back(row.text(0));
                if (!question.empty())
                    messages.push_back(question);
            }
            question = row.text(1) == "user" ? row.text(0) : "";
        },
        m_vault, m_request.since_ms));
    TRY(m_forgetting.erase(RecordKind::ChatMessage, messages));
    return {};
}

Result<Erased> Purge::erase(Selection const& selection)
{
    return m_forgetting.erase(selection.kind, selection.identifiers, m_vault, m_request.since_ms, m_request.project,
        m_documents, m_request.until_ms);
}

// Those that were met then in a window, and neither before nor after. Who adds a folder by hand wants to keep it.
Result<void> Purge::find_documents_of_that_time()
{
    std::unordered_set<std::string> places;
    if (m_request.cipher) {
        for (records::ActivitySession& session :
            TRY(load<records::ActivitySession>(m_db, m_request.cipher, "WHERE id IN (" + SESSIONS + ")", m_vault,
                m_request.since_ms, m_request.project, m_documents, m_request.until_ms))) {
            places.insert(std::move(session.file_path).value_or(""));
        }
    }
    std::vector<std::string> found;
    TRY(m_db.each(
        "SELECT artifact_id, file_path_or_url, source_kind = 'uiaViewport' FROM document_artifacts WHERE vault_id = ?1 "
        "AND (source_kind = 'uiaViewport' OR ?2 IS NULL OR first_seen_ms >= ?2) "
        "AND (?2 IS NULL OR last_accessed_ms >= ?2) AND last_accessed_ms < ?3",
        [&](Row const& row) {
            if (row.get<bool>(2) || places.contains(std::string(row.text(1))))
                found.emplace_back(row.text(0));
        },
        m_vault, m_request.since_ms, m_request.until_ms));
    m_documents = records::serialize(found);
    return {};
}

// What stays doesn't tell that it was opened then.
Result<void> Purge::hide_openings()
{
    TRY(m_db.run("UPDATE document_artifacts SET last_accessed_ms = first_seen_ms WHERE vault_id = ?1 "
                 "AND (?2 IS NULL OR last_accessed_ms >= ?2) AND last_accessed_ms < ?3",
        m_vault, m_request.since_ms, m_request.until_ms));
    return {};
}

Result<void> Purge::erase_what_names(ColumnCipher const& cipher)
{
    TRY(erase_chats(cipher));
    for (std::string const& name : m_spellings)
        TRY(m_forgetting.erase(RecordKind::KgEntity,
            "SELECT entity_id FROM kg_entities WHERE vault_id = ?1 AND (?2 IS NULL OR updated_at_ms >= ?2) "
            "AND canonical_name_hmac = ?3",
            m_vault, m_request.since_ms, cipher.lookup_hmac(crypto::labels::LOOKUP_ENTITY_NAME, name)));
    if (!m_request.since_ms)
        TRY(erase_lonely_entities(cipher));
    return purge_project_facts_and_procedures(m_db, m_forgetting.erasure(), cipher, m_spellings, m_request.since_ms);
}

Result<void> Purge::erase_lonely_entities(ColumnCipher const& cipher)
{
    std::vector<std::string> found;
    TRY(m_db.each(
        "SELECT entity_id, canonical_name, summary FROM kg_entities WHERE vault_id = ?1 "
        "AND entity_id NOT IN (SELECT source_id FROM kg_relations UNION SELECT target_id FROM kg_relations)",
        [&](Row const& row) {
            if (std::ranges::count(m_spellings, opened(cipher, row, 1))
                || text::names_any(opened(cipher, row, 2), m_spellings))
                found.emplace_back(row.text(0));
        },
        m_vault));
    TRY(m_forgetting.erase(RecordKind::KgEntity, found));
    return {};
}

// Other devices learn of projects through what belongs to them.
Result<void> Purge::erase_projects()
{
    constexpr std::string_view INTELLIGENCE = "FROM project_intelligence WHERE vault_id = ?1 "
                                              "AND (?2 IS NULL OR updated_at_ms >= ?2) "
                                              "AND (?3 IS NULL OR project_name IN (SELECT name FROM temp.spellings))";
    TRY(m_db.run(fmt::format("DELETE FROM sync_oplog WHERE vault_id = ?1 AND entity_kind = 'project_intelligence' "
                             "AND entity_id IN (SELECT project_id {})",
                     INTELLIGENCE),
        m_vault, m_request.since_ms, m_request.project));
    TRY(m_db.run(fmt::format("DELETE {}", INTELLIGENCE), m_vault, m_request.since_ms, m_request.project));
    if (m_request.since_ms)
        return m_request.project ? Result<void>()
                                 : erase_projects_without_work(m_db, m_vault, m_request.since_ms, m_request.until_ms);
    TRY(m_db.run(
        "DELETE FROM projects WHERE vault_id = ?1 AND (?2 IS NULL OR name IN (SELECT name FROM temp.spellings))",
        m_vault, m_request.project));
    return {};
}

// The log holds what was written to the erased records, and is to hold that they are gone.
Result<void> Purge::replace_operations()
{
    std::string const& stamp = m_request.deletion.hlc_timestamp;
    TRY(m_db.run("DELETE FROM sync_oplog WHERE vault_id = ?1 AND op_kind <> 'TOMBSTONE' "
                 "AND id_in_tombstone(entity_kind, entity_id) IN "
                 "(SELECT entity_id FROM sync_tombstones WHERE vault_id = ?1 AND hlc_timestamp = ?2)",
        m_vault, stamp));
    // What files said before is unwanted now, too: no backup brings it back.
    if (!m_request.project)
        TRY(m_db.run("UPDATE sync_tombstones SET reason = ?4 WHERE vault_id = ?1 AND reason = ?5 "
                     "AND (?2 IS NULL OR purged_at_ms >= ?2) AND (?3 IS NULL OR purged_at_ms < ?3)",
            m_vault, m_request.since_ms, m_request.until_ms, m_request.deletion.reason, REPLACED));
    if (!m_request.project)
        TRY(m_db.run("DELETE FROM sync_oplog WHERE vault_id = ?1 AND op_kind <> 'TOMBSTONE' "
                     "AND (?2 IS NULL OR created_at_ms >= ?2) AND (?3 IS NULL OR created_at_ms < ?3)",
            m_vault, m_request.since_ms, m_request.until_ms));

    std::vector<std::pair<std::string, std::string>> erased;
    TRY(m_db.each(
        "SELECT entity_kind, entity_id FROM sync_tombstones WHERE vault_id = ?1 AND hlc_timestamp = ?2",
        [&](Row const& row) { erased.emplace_back(row.text(0), row.text(1)); }, m_vault, stamp));
    for (auto const& [kind, id] : erased) {
        TRY(m_db.run("INSERT INTO sync_oplog (op_id, hlc_timestamp, origin_device_id, vault_id, entity_kind, "
                     "entity_id, op_kind, synced, created_at_ms) VALUES (?1, ?2, ?3, ?4, ?5, ?6, 'TOMBSTONE', 0, ?7)",
            random_uuid(), stamp, m_request.deletion.device_id, m_vault, kind, id, m_request.deletion.time_ms));
    }
    return {};
}

Result<void> Purge::write_audit_entry()
{
    TRY(scrub_audit_log_queries(m_db, m_request.audit_key, m_request.vault, m_request.since_ms, m_request.until_ms));
    TRY(m_forgetting.scrub_log(m_request.audit_key, m_request.vault)); // later questions may tell of it, too
    m_receipt.tombstones_emitted = m_receipt.purged_sessions + m_receipt.purged_focus_blocks;
    AuditEntry const entry =
        TRY(append_audit_entry(m_db, m_request.audit_key, m_request.vault, "GDPR_ART17_CASCADING_PURGE",
            fmt::format("GDPR Art. 17 cascading purge ({}): sessions={}, focus_blocks={}, embeddings={}, tombstones={}",
                m_request.deletion.reason, m_receipt.purged_sessions, m_receipt.purged_focus_blocks,
                m_receipt.purged_embeddings, m_receipt.tombstones_emitted),
            m_request.deletion.time_ms));
    m_receipt.audit_entry_hash = entry.entry_hash;
    return {};
}

} // namespace

namespace {
struct PurgeChoice {
    std::optional<int64_t> since_ms;
    std::optional<int64_t> until_ms;
    std::string_view project;
    std::string_view reason;
};
} // namespace

static Result<void> look_for_legal_hold(Storage& storage, VaultId const& vault)
{
    if (TRY(storage.read_system([&](Connection& system) { return is_legal_hold_active(system, vault); })))
        return fail(ErrorCode::Invalid,
            fmt::format("LEGAL_HOLD_ACTIVE: Cannot execute gdpr_cascading_purge on vault '{}' while an active legal "
                        "hold is enforced.",
                vault.text()));
    return {};
}

// With a preview it is only tried out, so that what is told is what would go.
static Result<GdprPurgeReceipt> purge(
    Storage& storage, VaultId const& vault, PurgeChoice const& chosen, ErasurePreview* preview = nullptr)
{
    TRY(look_for_legal_hold(storage, vault));
    GdprPurgeReceipt receipt {.vault_id = vault.text()};
    if (!TRY(storage.has_database(vault)))
        return receipt;

    std::string_view const project = text::trim(chosen.project);
    auto const cipher = storage.cipher(vault);
    if (!cipher && !project.empty())
        return fail(cipher.error());
    SecretBytes const audit_key = TRY(storage.audit_key(vault));
    std::string_view const reason = text::trim(chosen.reason);
    std::string told(reason.empty() ? "User-initiated GDPR Art. 17 right-to-erasure purge" : reason);
    TRY(write_or_try(storage, vault, preview, [&](Connection& db) -> Result<void> {
        receipt = TRY(gdpr_cascading_purge(db,
            {.vault = vault,
                .since_ms = chosen.since_ms,
                .until_ms = chosen.until_ms,
                .project = project.empty() ? std::nullopt : std::optional<std::string>(project),
                .deletion = TRY(deletion_now(storage, db, std::move(told))),
                .cipher = cipher ? &*cipher : nullptr,
                .audit_key = audit_key},
            preview));
        return {};
    }));
    return receipt;
}

// Whoever forgets a time of their own forgets that, too.
static Result<bool> is_any_put_aside(Storage& storage)
{
    return storage.read(put_aside(), [](Connection& db) {
        return db.one<bool>("SELECT EXISTS(SELECT 1 FROM activity_sessions WHERE vault_id = ?1) "
                            "OR EXISTS(SELECT 1 FROM document_artifacts WHERE vault_id = ?1)",
            put_aside().text());
    });
}

Result<GdprPurgeReceipt> gdpr_purge(Storage& storage, VaultId const& vault, std::optional<int64_t> since_ms,
    std::string_view project, std::string_view reason, std::optional<int64_t> until_ms)
{
    int64_t const started_ns = storage.clock().monotonic_ns();
    PurgeChoice const chosen {since_ms, until_ms, project, reason};
    TRY(look_for_legal_hold(storage, vault)); // or what was put aside would go alone
    bool const takes_more = vault.is_personal() && TRY(is_any_put_aside(storage));
    GdprPurgeReceipt const aside = takes_more ? TRY(purge(storage, put_aside(), chosen)) : GdprPurgeReceipt();
    GdprPurgeReceipt receipt = TRY(purge(storage, vault, chosen));
    receipt.purged_sessions += aside.purged_sessions;
    receipt.purged_focus_blocks += aside.purged_focus_blocks;
    receipt.purged_embeddings += aside.purged_embeddings;
    wipe_traces(storage, vault);
    receipt.elapsed_ms = uint64_t((storage.clock().monotonic_ns() - started_ns) / 1'000'000);
    return receipt;
}

// All of a vault is counted: to try it out would write its whole file anew, and a full disk has no room for that.
static Result<ErasurePreview> preview_everything(Storage& storage, VaultId const& vault)
{
    TRY(look_for_legal_hold(storage, vault));
    return storage.read(vault, [&](Connection& db) -> Result<ErasurePreview> {
        ErasurePreview all;
        TRY(db.each(
            "SELECT (SELECT COUNT(*) FROM activity_sessions WHERE vault_id = ?1), "
            "(SELECT COALESCE(SUM(duration_seconds), 0) FROM activity_sessions WHERE vault_id = ?1), "
            "(SELECT COUNT(*) FROM chat_messages WHERE vault_id = ?1 AND role = 'assistant'), "
            "(SELECT COUNT(*) FROM decisions_and_notes WHERE vault_id = ?1), "
            "(SELECT COUNT(*) FROM meetings WHERE vault_id = ?1)",
            [&](Row const& row) {
                all.sessions = row.get<uint64_t>(0);
                all.seconds = row.get<int64_t>(1);
                all.answers = row.get<uint64_t>(2);
                all.decisions = row.get<uint64_t>(3);
                all.meetings = row.get<uint64_t>(4);
            },
            vault.text()));
        TRY(db.each(
            "SELECT title FROM document_artifacts WHERE vault_id = ?1 ORDER BY last_accessed_ms DESC",
            [&](Row const& row) { all.documents.emplace_back(row.text(0)); }, vault.text()));
        return all;
    });
}

static Result<ErasurePreview> preview_purge(Storage& storage, VaultId const& vault, PurgeChoice const& chosen)
{
    if (!chosen.since_ms && !chosen.until_ms && text::trim(chosen.project).empty())
        return preview_everything(storage, vault);
    ErasurePreview preview;
    TRY(purge(storage, vault, chosen, &preview));
    return preview;
}

Result<ErasurePreview> preview_purge(Storage& storage, VaultId const& vault, std::optional<int64_t> since_ms,
    std::string_view project, std::optional<int64_t> until_ms)
{
    PurgeChoice const chosen {since_ms, until_ms, project, ""};
    ErasurePreview preview = TRY(preview_purge(storage, vault, chosen));
    if (vault.is_personal() && TRY(is_any_put_aside(storage)))
        preview += TRY(preview_purge(storage, put_aside(), chosen));
    return preview;
}

Result<GdprPurgeReceipt> gdpr_cascading_purge(Connection& db, GdprPurgeRequest const& request, ErasurePreview* told)
{
    Purge purge(db, request);
    auto receipt = purge.run();
    if (told)
        *told = std::move(purge.preview());
    return receipt;
}

Result<void> erase_projects_without_work(
    Connection& db, std::string_view vault, std::optional<int64_t> since_ms, std::optional<int64_t> until_ms)
{
    TRY(db.run("DELETE FROM projects WHERE vault_id = ?1 AND (?2 IS NULL OR created_at >= ?2) "
               "AND (?3 IS NULL OR updated_at < ?3) "
               "AND id NOT IN (SELECT project_id FROM meetings WHERE vault_id = ?1 AND project_id IS NOT NULL) "
               "AND name NOT IN (SELECT project_name FROM activity_sessions WHERE vault_id = ?1 AND project_name <> '' "
               "UNION SELECT project_name FROM focus_blocks WHERE vault_id = ?1 AND project_name <> '' "
               "UNION SELECT project_name FROM document_artifacts WHERE vault_id = ?1 AND project_name <> '' "
               "UNION SELECT project_name FROM decisions_and_notes WHERE vault_id = ?1 AND project_name <> '' "
               "UNION SELECT project_name FROM project_intelligence WHERE vault_id = ?1)",
        vault, since_ms, until_ms));
    return {};
}

Result<void> purge_project_facts_and_procedures(Connection& db, Erasure& erasure, ColumnCipher const& cipher,
    std::vector<std::string> const& spellings, std::optional<int64_t> since_ms)
{
    for (SealedTexts const& kind : FACTS_AND_PROCEDURES) {
        std::vector<std::string> found;
        TRY(db.each(
            kind.rows,
            [&](Row const& row) {
                for (int column = 1; column <= kind.texts; ++column) {
                    if (text::names_any(opened(cipher, row, column), spellings)) {
                        found.emplace_back(row.text(0));
                        return;
                    }
                }
            },
            cipher.vault().text(), since_ms));
        TRY(erasure.choose(found));
        TRY(erasure.erase(kind.kind));
    }
    return {};
}

} // namespace vembra::storage
