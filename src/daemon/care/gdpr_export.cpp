#include "daemon/care/gdpr_export.h"

#include "base/json/indented.h"
#include "base/log.h"
#include "base/path_text.h"
#include "base/text.h"
#include "records/record.h"
#include "rules/meeting_notes.h"
#include "storage/activity/projects.h"
#include "storage/conversations/chats.h"
#include "storage/databases/record_rows.h"
#include "storage/meetings/meetings.h"
#include "storage/storage.h"
#include "storage/vaults/vault_profiles.h"

#include <cmath>
#include <filesystem>
#include <fmt/format.h>
#include <iterator>
#include <set>

namespace vembra::daemon::compliance {

using storage::ColumnCipher;
using storage::Connection;

records::RecordTable const& ExportedPassage::record()
{
    using P = ExportedPassage;
    static records::RecordTable const table("ExportedPassage", "",
        {
            records::field(&P::artifact_id, "artifact_id"),
            records::field(&P::section_heading, "section_heading"),
            records::field(&P::page_number, "page_number"),
            records::field(&P::text, "text"),
        });
    return table;
}

records::RecordTable const& GdprExportArchive::record()
{
    using A = GdprExportArchive;
    static records::RecordTable const table("GdprExportArchive", "",
        {
            records::field(&A::exported_at_ms, "exported_at_ms"),
            records::field(&A::exported_at_iso, "exported_at_iso"),
            records::field(&A::vault_profile, "vault_profile"),
            records::field(&A::device_id, "device_id"),
            records::field(&A::total_sessions, "total_sessions"),
            records::field(&A::total_focus_blocks, "total_focus_blocks"),
            records::field(&A::total_documents, "total_documents"),
            records::field(&A::total_work_actions, "total_work_actions"),
            records::field(&A::total_chat_threads, "total_chat_threads"),
            records::field(&A::total_chat_messages, "total_chat_messages"),
            records::field(&A::total_meetings, "total_meetings"),
            records::field(&A::total_audit_entries, "total_audit_entries"),
            records::field(&A::sessions, "sessions"),
            records::field(&A::focus_blocks, "focus_blocks"),
            records::field(&A::document_artifacts, "document_artifacts"),
            records::field(&A::work_actions, "work_actions"),
            records::field(&A::chat_threads, "chat_threads"),
            records::field(&A::chat_messages, "chat_messages"),
            records::field(&A::meetings, "meetings"),
            records::field(&A::audit_log, "audit_log"),
            records::field(&A::decisions_and_notes, "decisions_and_notes"),
            records::field(&A::semantic_facts, "semantic_facts"),
            records::field(&A::procedural_memories, "procedural_memories"),
            records::field(&A::projects, "projects"),
            records::field(&A::project_intelligence, "project_intelligence"),
            records::field(&A::kg_entities, "kg_entities"),
            records::field(&A::kg_relations, "kg_relations"),
            records::field(&A::calendar_events, "calendar_events"),
            records::field(&A::document_passages, "document_passages"),
        });
    return table;
}

static std::string iso_time(int64_t ms)
{
    CivilTime const time = civil_from_utc_ms(ms);
    return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}{}+00:00", time.year, time.month, time.day, time.hour,
        time.minute, time.second, time.millisecond ? fmt::format(".{:03}", time.millisecond) : "");
}

static Result<void> gather_chats(Connection& db, ColumnCipher const& cipher, GdprExportArchive& archive)
{
    constexpr size_t ALL = INT64_MAX;
    archive.chat_threads = TRY(storage::list_chat_threads(db, cipher.vault(), ALL));
    for (records::ChatThread const& thread : archive.chat_threads) {
        auto messages = storage::list_chat_messages(db, cipher, thread.id);
        if (messages)
            std::ranges::move(*messages, std::back_inserter(archive.chat_messages));
        else
            log::warn(
                "vembra_compliance", "A conversation is exported without its messages: {}", messages.error().message);
    }
    return {};
}

// Their owner has the files that lie here. All other texts may exist nowhere else.
static Result<void> gather_passages(Connection& db, ColumnCipher const& cipher, GdprExportArchive& archive)
{
    std::set<std::string, std::less<>> files;
    for (records::DocumentArtifact const& document : archive.document_artifacts) {
        std::error_code ignored;
        if (document.file_path_or_url.starts_with('/')
            && std::filesystem::exists(path_of_text(document.file_path_or_url), ignored))
            files.insert(document.artifact_id);
    }
    return db.each(
        "SELECT chunk_id, artifact_id, section_heading, page_number, raw_text FROM document_chunks_v2 "
        "WHERE vault_id = ?1 ORDER BY artifact_id, chunk_index",
        [&](storage::Row const& row) -> Result<void> {
            if (!files.contains(row.text(1)))
                archive.document_passages.push_back({row.get<std::string>(1), row.get<std::optional<std::string>>(2),
                    row.get<std::optional<uint64_t>>(3), TRY(cipher.open(row.text(0), row.text(4)))});
            return {};
        },
        cipher.vault().text());
}

static Result<void> gather_knowledge(Connection& db, ColumnCipher const& cipher, GdprExportArchive& archive)
{
    auto const gather = [&]<typename T>(std::vector<T>& list, std::string_view order) -> Result<void> {
        list = TRY(storage::load<T>(
            db, &cipher, fmt::format("WHERE vault_id = ?1 ORDER BY {}", order), cipher.vault().text()));
        return {};
    };
    TRY(gather(archive.decisions_and_notes, "created_at DESC"));
    TRY(gather(archive.semantic_facts, "hlc_timestamp, fact_id"));
    TRY(gather(archive.procedural_memories, "hlc_timestamp, proc_id"));
    TRY(gather(archive.project_intelligence, "project_name"));
    TRY(gather(archive.kg_entities, "entity_id"));
    TRY(gather(archive.kg_relations, "hlc_timestamp, relation_id"));
    for (records::KgEntity& entity : archive.kg_entities)
        entity.embedding_int8.reset(); // numbers that only its model understands
    archive.projects = TRY(storage::list_projects(db, cipher));
    return {};
}

Result<GdprExportArchive> gather_gdpr_export(storage::Storage& storage, VaultId const& vault)
{
    records::VaultProfile const profile = TRY(storage::get_vault_profile(storage, vault));
    GdprExportArchive archive =
        TRY(storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<GdprExportArchive> {
            std::string const& id = vault.text();
            GdprExportArchive all;
            all.sessions = TRY(storage::load<records::ActivitySession>(
                db, &cipher, "WHERE vault_id = ?1 ORDER BY hlc_timestamp, id", id));
            all.focus_blocks = TRY(
                storage::load<records::FocusBlock>(db, &cipher, "WHERE vault_id = ?1 ORDER BY hlc_timestamp, id", id));
            all.document_artifacts = TRY(storage::load<records::DocumentArtifact>(
                db, &cipher, "WHERE vault_id = ?1 ORDER BY last_accessed_ms DESC", id));
            all.work_actions = TRY(
                storage::load<records::WorkAction>(db, &cipher, "WHERE vault_id = ?1 ORDER BY timestamp_ms DESC", id));
            TRY(gather_chats(db, cipher, all));
            for (records::MeetingRecord& meeting : TRY(storage::load<records::MeetingRecord>(
                     db, &cipher, "WHERE vault_id = ?1 AND deleted_at_ms IS NULL ORDER BY started_at_ms DESC", id)))
                all.meetings.push_back(TRY(storage::with_details(db, cipher, std::move(meeting))));
            TRY(gather_knowledge(db, cipher, all));
            TRY(gather_passages(db, cipher, all));
            all.audit_log = TRY(storage::read_audit_chain(db, vault));
            std::ranges::reverse(all.audit_log);
            return all;
        }));
    archive.calendar_events = TRY(connectors::calendar_events(storage, vault));
    archive.exported_at_ms = storage.clock().now_ms();
    archive.exported_at_iso = iso_time(archive.exported_at_ms);
    archive.vault_profile = profile;
    archive.device_id = storage.hlc().device_id();
    archive.total_sessions = archive.sessions.size();
    archive.total_focus_blocks = archive.focus_blocks.size();
    archive.total_documents = archive.document_artifacts.size();
    archive.total_work_actions = archive.work_actions.size();
    archive.total_chat_threads = archive.chat_threads.size();
    archive.total_chat_messages = archive.chat_messages.size();
    archive.total_meetings = archive.meetings.size();
    archive.total_audit_entries = archive.audit_log.size();
    return archive;
}

std::string build_gdpr_export_archive(GdprExportArchive const& archive)
{
    return json::indented(records::serialize(archive));
}

namespace {

// The report's own spelling of what JSON calls "hipaaStrict".
template <typename Enum> std::string word_for(Enum value)
{
    std::string word(texts_of(value).names[size_t(value)]);
    word[0] = text::ascii_upper(word[0]);
    return word;
}

int64_t minutes(int64_t seconds)
{
    return std::llround(double(seconds) / 60);
}

// One line or more for each of the first records of a list.
template <typename T, typename Write>
void write_first(std::string& report, std::vector<T> const& records, size_t most, Write const& write)
{
    for (size_t i = 0; i < std::min(most, records.size()); ++i)
        report += write(records[i]);
}

void write_header(std::string& report, GdprExportArchive const& archive)
{
    records::VaultProfile const& vault = archive.vault_profile;
    report += "# Vembra GDPR Article 20 Portable Data Archive\n\n";
    for (auto const& [name, value] : std::initializer_list<std::pair<std::string_view, std::string>> {
             {"Exported At", archive.exported_at_iso},
             {"Vault ID", vault.vault_id},
             {"Vault Kind", word_for(vault.kind)},
             {"Compliance Mode", word_for(vault.compliance_mode)},
             {"Device ID", fmt::format("`{}`", archive.device_id)},
             {"Total Sessions", std::to_string(archive.total_sessions)},
             {"Total Focus Blocks", std::to_string(archive.total_focus_blocks)},
             {"Total Documents", std::to_string(archive.total_documents)},
             {"Total Work Actions", std::to_string(archive.total_work_actions)},
             {"Total Meetings", std::to_string(archive.total_meetings)},
             {"Audit Entries", std::to_string(archive.total_audit_entries)},
         })
        report += fmt::format("- **{}:** {}\n", name, value);
}

void write_sessions(std::string& report, std::vector<records::ActivitySession> const& sessions)
{
    constexpr size_t MOST = 500;
    report += "\n## 1. Activity Sessions\n\n";
    if (sessions.empty())
        report += "_No activity sessions found in this vault._\n\n";
    write_first(report, sessions, MOST, [](records::ActivitySession const& session) {
        std::string line = fmt::format("- **{}** | `{}` | {} mins | Category: `{}`", session.app_name,
            session.window_title, minutes(session.duration_seconds), name_of(session.app_category));
        if (session.project_name)
            line += fmt::format(" | Project: `{}`", *session.project_name);
        if (session.file_path)
            line += fmt::format(" | File: `{}`", *session.file_path);
        return line + "\n";
    });
    if (sessions.size() > MOST)
        report += fmt::format("\n_... and {} more sessions in raw data._\n\n", sessions.size() - MOST);
}

void write_chats(std::string& report, GdprExportArchive const& archive)
{
    report += "\n## 6. AI Conversation History & Chat Studio Transcripts\n\n";
    if (archive.chat_threads.empty())
        report += "_No AI chat threads recorded in this vault._\n\n";
    auto message = archive.chat_messages.begin();
    for (records::ChatThread const& thread : archive.chat_threads) {
        report += fmt::format(
            "### Thread: {} (Model: {}, `{}`)\n\n", thread.title, word_for(thread.model_tier), thread.model_name);
        for (; message != archive.chat_messages.end() && message->thread_id == thread.id; ++message)
            report += fmt::format("**{}** ({})\n{}\n\n", message->role, message->created_at_ms, message->content);
    }
}

void write_meetings(std::string& report, std::vector<records::MeetingDetailPayload> const& meetings)
{
    report += "\n## 7. Meetings\n\n";
    if (meetings.empty())
        report += "_No meetings recorded in this vault._\n\n";
    for (records::MeetingDetailPayload const& meeting : meetings) {
        report +=
            fmt::format("### {} ({})\n\n{}\n\n{}\n\n", meeting.meeting.title, iso_time(meeting.meeting.started_at_ms),
                meeting.meeting.user_bullets_md, meeting.meeting.blended_summary_md);
        for (records::MeetingUtteranceRecord const& said : meeting.utterances)
            report += fmt::format(
                "- {} **{}**: {}\n", rules::minutes_and_seconds(said.start_offset_ms), said.speaker_label, said.text);
        for (records::MeetingActionItemRecord const& item : meeting.action_items)
            report += fmt::format("- To do ({}): {}\n", item.status, item.description);
    }
}

} // namespace

std::string build_gdpr_export_report(GdprExportArchive const& archive)
{
    constexpr size_t MOST = 200;
    constexpr size_t MOST_AUDIT_ENTRIES = 100;
    std::string report;
    write_header(report, archive);
    write_sessions(report, archive.sessions);
    report += "\n## 2. Deep Work Focus Blocks\n\n";
    write_first(report, archive.focus_blocks, MOST, [](records::FocusBlock const& block) {
        return fmt::format("- **Block {}** ({} mins) | Dominant App: `{}` | Project: `{}`\n  - Summary: {}\n", block.id,
            minutes(block.duration_seconds), block.dominant_app, block.project_name.value_or("Unassigned"),
            block.summary_text);
    });
    report += "\n## 3. Document Artifacts\n\n";
    write_first(report, archive.document_artifacts, MOST, [](records::DocumentArtifact const& document) {
        return fmt::format("- **{}** ({}) | Source: `{}` | Chunks: {} | BLAKE3: `{}`\n", document.title,
            document.file_path_or_url, word_for(document.source_kind), document.chunk_count, document.content_blake3);
    });
    report += "\n## 4. Work Actions & Code Diffs\n\n";
    write_first(report, archive.work_actions, MOST, [](records::WorkAction const& action) {
        return fmt::format("- **{}** | Lines +{}/-{} | Summary: {}\n", word_for(action.action_kind), action.lines_added,
            action.lines_removed, action.summary);
    });
    report += "\n## 5. Cryptographic Compliance Audit Trail\n\n";
    write_first(report, archive.audit_log, MOST_AUDIT_ENTRIES, [](storage::AuditEntry const& entry) {
        return fmt::format(
            "- Seq {}: `[{}]` {} | Hash: `{}`\n", entry.seq, entry.event_type, entry.summary, entry.entry_hash);
    });
    write_chats(report, archive);
    write_meetings(report, archive.meetings);
    report += "\n## 8. Decisions and Notes\n\n";
    write_first(report, archive.decisions_and_notes, MOST, [](records::DecisionOrNote const& decision) {
        return fmt::format("- **{}** ({}) {}\n", decision.title, iso_time(decision.created_at), decision.content);
    });
    report += "\n## 9. What Was Learned\n\n";
    write_first(report, archive.semantic_facts, MOST,
        [](records::SemanticFactRecord const& fact) { return fmt::format("- {}\n", fact.fact_text); });
    write_first(report, archive.procedural_memories, MOST, [](records::ProceduralMemoryRecord const& playbook) {
        return fmt::format("- **{}**: {}\n", playbook.playbook_title, fmt::join(playbook.steps, "; "));
    });
    report += "\n## 10. Projects\n\n";
    write_first(report, archive.project_intelligence, MOST, [](records::ProjectIntelligenceRecord const& project) {
        return fmt::format("- **{}**: {}\n", project.project_name, project.executive_summary);
    });
    return report;
}

} // namespace vembra::daemon::compliance
