#include "support/one_of_each.h"

#include "base/lists.h"
#include "base/text.h"
#include "records/activity.h"
#include "records/chat.h"
#include "records/graph.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "records/projects.h"
#include "storage/activity/project_intelligence.h"
#include "storage/activity/projects.h"
#include "storage/activity/sessions.h"
#include "storage/databases/record_rows.h"
#include "storage/documents/documents.h"
#include "storage/documents/embeddings.h"
#include "storage/meetings/meetings.h"
#include "support/documents.h"

#include <gtest/gtest.h>

namespace vembra::test {

using namespace records;
using namespace storage;

// Belongs to a vault and holds nothing that its user did, said or wrote, or only what other tables have, too.
static std::vector<std::string> const OTHERS {"auth_accounts", "compliance_audit_log", "connector_sync_state",
    "consent_records", "document_chunks", "local_legal_holds", "session_embeddings_int8", "sync_cursors", "sync_oplog",
    "sync_outbound_cursors", "sync_segment_quarantine", "sync_tombstones", "vault_profiles", "wrapped_vault_keys"};

static std::string text_for(std::string_view word, std::string_view table)
{
    std::string text(word);
    std::ranges::copy_if(table, std::back_inserter(text), [](char c) { return c != '_'; });
    return text;
}

template <typename T> static Result<void> write(Connection& db, ColumnCipher const& cipher, T record)
{
    record.vault_id = cipher.vault().text();
    TRY(upsert(db, cipher, record));
    return {};
}

void store_one_of_each(Storage& storage, VaultId const& vault, Subject const& subject)
{
    auto const& [id, word, project, time] = subject;
    auto const text = [&](std::string_view table) { return text_for(word, table); };
    SCOPED_TRACE(id);

    DocumentArtifact document = artifact("doc_" + id, text("document_artifacts"));
    document.vault_id = vault.text();
    document.file_path_or_url = "/home/ann/" + text("document_places");
    document.project_name = project;
    document.first_seen_ms = document.last_accessed_ms = time;
    DocumentChunkV2 passage = chunk(document.artifact_id, 0, "The " + text("document_chunks_v2") + " lived here");
    passage.vault_id = vault.text();
    ASSERT_TRUE(save_document(storage, document, {passage},
        {{.chunk_id = passage.chunk_id,
            .artifact_id = document.artifact_id,
            .vault_id = vault.text(),
            .text_content = text("document_chunks")}}));
    ASSERT_TRUE(save_activity_session(storage,
        {.id = "s_" + id,
            .vault_id = vault.text(),
            .focus_block_id = "f_" + id,
            .app_name = "Editor",
            .window_title = "About the " + text("activity_sessions"),
            .project_name = project,
            .file_path = document.file_path_or_url,
            .start_time = time,
            .end_time = time}));
    ASSERT_TRUE(store_project_intelligence(storage, vault,
        {.project_id = "i_" + id,
            .project_name = project,
            .executive_summary = text("project_intelligence"),
            .updated_at_ms = time}));

    auto const written = storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
        std::string const folder = "/home/ann/" + text("projects");
        std::string const project_id =
            TRY(upsert_project_by_name(db, vault, {.name = project, .root_path = folder, .time_ms = time}));
        TRY(write(db, cipher,
            FocusBlock {.id = "f_" + id,
                .project_name = project,
                .window_titles = {text("focus_blocks")},
                .start_time = time,
                .end_time = time,
                .summary_text = text("focus_blocks")}));
        TRY(write(db, cipher,
            WorkAction {.action_id = "a_" + id,
                .session_id = "s_" + id,
                .summary = text("work_actions"),
                .timestamp_ms = time}));
        TRY(write(db, cipher,
            ChatThread {.id = "t_" + id,
                .title = "Where did " + project + " go, " + text("chat_threads") + "?",
                .updated_at_ms = time}));
        TRY(write(db, cipher,
            ChatMessage {.id = "m_" + id,
                .thread_id = "t_" + id,
                .role = "user",
                .content = text("chat_messages"),
                .created_at_ms = time}));
        TRY(write(db, cipher,
            DecisionOrNote {.id = "d_" + id,
                .project_name = project,
                .title = text("decisions_and_notes"),
                .summary = "",
                .created_at = time}));
        TRY(write(db, cipher,
            KgEntity {.entity_id = "e_" + id,
                .canonical_name = project,
                .entity_type = "Project",
                .summary = text("kg_entities"),
                .created_at_ms = time,
                .updated_at_ms = time}));
        TRY(write(db, cipher,
            KgRelation {.relation_id = "link_" + id,
                .source_id = "e_" + id,
                .target_id = "e_" + id,
                .relation_type = text("kg_relations"),
                .valid_from = time,
                .origin_artifact_id = "doc_" + id}));
        TRY(write(db, cipher,
            SemanticFactRecord {.fact_id = "fact_" + id,
                .subject = project,
                .fact_text = text("semantic_facts"),
                .updated_at_ms = time}));
        TRY(write(db, cipher,
            ProceduralMemoryRecord {.proc_id = "p_" + id,
                .trigger_pattern = project,
                .steps = {text("procedural_memories")},
                .updated_at_ms = time}));
        TRY(write_meeting(db, cipher,
            {.meeting = {.id = "meet_" + id,
                 .project_id = project_id,
                 .title = text("meetings"),
                 .started_at_ms = time,
                 .ended_at_ms = time,
                 .capture_mode = "pipewire"},
                .utterances = {{.id = "u_" + id, .channel = "mic", .text = text("meeting_utterances")}},
                .action_items = {{.id = "item_" + id,
                    .description = text("meeting_action_items"),
                    .status = "open",
                    .created_at_ms = time}}}));
        return {};
    });
    ASSERT_TRUE(written) << written.error().message;

    using enum EmbeddingTargetKind;
    for (auto const& [target, kind] :
        std::vector<std::pair<std::string, EmbeddingTargetKind>> {{passage.chunk_id, DocumentChunk},
            {"s_" + id, Session}, {"f_" + id, FocusBlock}, {"d_" + id, Decision}, {"meet_" + id, Meeting}}) {
        vector::Int8Embedding const embedding = vector::quantize_int8(std::vector<float> {1, 2}).value();
        std::string const summary = text("session_embeddings_int8");
        Int8EmbeddingRow const row {.target_id = target,
            .target_kind = kind,
            .vault = vault,
            .model_name = "m",
            .embedding = embedding,
            .summary_text = summary};
        ASSERT_TRUE(upsert_int8_embeddings(storage, {&row, 1}));
    }
}

std::set<std::string> texts_of_each(Storage& storage, std::string_view word)
{
    std::set<std::string> texts;
    EXPECT_TRUE(storage.read({}, [&](Connection& db) {
        return db.each("SELECT t.name FROM sqlite_master t JOIN pragma_table_info(t.name) c ON c.name = 'vault_id' "
                       "WHERE t.type = 'table' AND t.sql NOT LIKE 'CREATE VIRTUAL%'",
            [&](Row const& row) {
                if (!is_one_of(row.text(0), OTHERS))
                    texts.insert(text_for(word, row.text(0)));
            });
    }));
    return texts;
}

std::set<std::string> texts_in(std::string_view text, std::string_view word)
{
    std::set<std::string> found;
    for (size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
        size_t end = at;
        while (end < text.size() && text::is_ascii_letter_or_digit(text[end]))
            ++end;
        found.emplace(text.substr(at, end - at));
    }
    return found;
}

std::set<std::string> texts_in_vault(
    Storage& storage, VaultId const& vault, std::string_view word, std::map<std::string, std::string>* seals)
{
    constexpr size_t ENOUGH = 40; // to tell one seal from all others
    std::set<std::string> found;
    auto const read = storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
        std::vector<std::string> tables;
        TRY(db.each("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE '%fts%'",
            [&](Row const& row) { tables.emplace_back(row.text(0)); }));
        for (std::string const& table : tables) {
            int const columns = TRY(db.one<int>("SELECT COUNT(*) FROM pragma_table_info(?1)", table));
            TRY(db.each("SELECT * FROM " + table, [&](Row const& row) {
                for (int i = 0; i < columns; ++i) {
                    std::string const text(row.text(i));
                    auto const opened = cipher.open(row.text(0), text);
                    std::set<std::string> const texts = texts_in(opened.value_or(text), word);
                    found.insert(texts.begin(), texts.end());
                    if (seals && opened && !texts.empty())
                        seals->emplace(text.substr(0, ENOUGH), *texts.begin());
                }
            }));
        }
        return {};
    });
    EXPECT_TRUE(read) << read.error().message;
    return found;
}

} // namespace vembra::test
