#include "rag/heads/records.h"
#include "base/lists.h"
#include "base/text.h"
#include "rag/heads/activity.h"
#include "rag/heads/heads.h"
#include "rag/heads/ranking.h"
#include "rag/query/intents.h"
#include "rag/query/phrases.h"
#include "rag/scope_checks.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "records/projects.h"
#include "rules/meeting_notes.h"
#include "storage/activity/projects.h"
#include "storage/search/readable_rows.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>
#include <map>

namespace vembra::rag::heads {

static std::string link(Search const& search, std::string_view kind, std::string_view id)
{
    return fmt::format("vembra://vault/{}/{}/{}", search.vault.vault().text(), kind, id);
}

RetrievalCandidate record_candidate(Search const& search, records::DecisionOrNote const& one)
{
    bool const is_note = text::equals_ignoring_ascii_case(one.category, "note");
    return {.item_id = text::ascii_lower("decision:" + one.id),
        .source_kind = "Decision",
        .title = (is_note ? "Note: " : "Decision: ") + one.title,
        .file_path_or_url = link(search, "decisions", one.id),
        .snippet = fmt::format("**{}**: {}", one.title, one.content),
        .locator_label = "Category: " + one.category,
        .project_name = one.project_name,
        .timestamp_ms = epoch_ms(one.created_at)};
}

RetrievalCandidate record_candidate(Search const& search, records::MeetingRecord const& one)
{
    return {.item_id = text::ascii_lower("meeting:" + one.id),
        .source_kind = "Meeting",
        .title = "Meeting: " + one.title,
        .file_path_or_url = link(search, "meetings", one.id),
        .snippet = one.blended_summary_md,
        .timestamp_ms = epoch_ms(one.started_at_ms)};
}

namespace {
using Candidates = std::vector<RetrievalCandidate>;

// Sealed texts can't be searched by the engine, so that many are opened and looked through.
constexpr size_t MOST_READ = 500;

template <typename Record, typename... Args>
std::vector<Record> read(Search& search, std::string_view conditions, Args const&... args)
{
    return search.vault.read_rows([&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::load_readable<Record>(db, cipher, conditions, cipher.vault().text(), args...);
    });
}

Candidates decisions(Search& search)
{
    Candidates found;
    for (records::DecisionOrNote const& one :
        read<records::DecisionOrNote>(search, "WHERE vault_id = ?1 ORDER BY created_at DESC LIMIT ?2", MOST_READ))
        found.push_back(record_candidate(search, one));
    return found;
}

RetrievalCandidate of_meeting(Search const& search, records::MeetingRecord const& meeting, std::string id,
    std::string_view speaker, std::string_view text, std::optional<int64_t> offset_ms)
{
    return {.item_id = std::move(id),
        .source_kind = "Meeting",
        .title = "Meeting: " + meeting.title,
        .file_path_or_url = link(search, "meetings", meeting.id),
        .snippet = fmt::format("{}: {}", speaker, text),
        .locator_label = offset_ms
            ? std::optional(fmt::format("{} @ {}", speaker, rules::minutes_and_seconds(*offset_ms)))
            : std::nullopt,
        .timestamp_ms = epoch_ms(meeting.started_at_ms)};
}

// What the user wrote down in meetings.
Candidates meeting_notes(Search& search)
{
    std::string const expression = any_word_expression(search.question.words);
    if (expression.empty())
        return {};
    Candidates found;
    for (records::MeetingRecord const& meeting :
        read<records::MeetingRecord>(search,
            "WHERE vault_id = ?1 AND deleted_at_ms IS NULL AND id IN (SELECT meeting_id FROM meeting_notes_fts "
            "WHERE meeting_notes_fts MATCH ?2 AND vault_id = ?1 ORDER BY bm25(meeting_notes_fts), rowid DESC LIMIT ?3) "
            "ORDER BY started_at_ms DESC",
            expression, 3 * search.top_k)) {
        auto const notes = rules::key_notes(meeting.user_bullets_md);
        for (size_t i = 0; i < notes.size(); ++i)
            found.push_back(of_meeting(search, meeting, fmt::format("meeting_note:{}:{}", meeting.id, i), "You",
                notes[i].text, notes[i].offset_ms));
    }
    return found;
}

Candidates utterances(Search& search)
{
    std::string const expression = any_word_expression(search.question.words);
    if (expression.empty())
        return {};
    auto const said = read<records::MeetingUtteranceRecord>(search,
        "WHERE vault_id = ?1 AND id IN (SELECT utterance_id FROM meeting_utterances_fts "
        "WHERE meeting_utterances_fts MATCH ?2 AND vault_id = ?1 ORDER BY bm25(meeting_utterances_fts) LIMIT ?3)",
        expression, 3 * search.top_k);
    std::vector<std::string> ids;
    for (records::MeetingUtteranceRecord const& one : said)
        add_new(ids, one.meeting_id);
    std::map<std::string, records::MeetingRecord> meetings;
    for (records::MeetingRecord& meeting : read<records::MeetingRecord>(search,
             "WHERE vault_id = ?1 AND deleted_at_ms IS NULL AND id IN (" + storage::placeholders(2, ids.size()) + ")",
             ids))
        meetings.emplace(meeting.id, std::move(meeting));
    Candidates found;
    for (records::MeetingUtteranceRecord const& one : said) {
        auto const meeting = meetings.find(one.meeting_id);
        if (meeting == meetings.end())
            continue;
        found.push_back(of_meeting(
            search, meeting->second, "meeting_utt:" + one.id, one.speaker_label, one.text, one.start_offset_ms));
    }
    return found;
}

// Those that hold now, or held at the end of the time that the question speaks of.
Candidates facts(Search& search)
{
    Candidates found;
    for (records::SemanticFactRecord const& one : read<records::SemanticFactRecord>(search,
             "WHERE vault_id = ?1 AND valid_from_ms <= ?2 AND (valid_to_ms IS NULL OR valid_to_ms > ?2) "
             "ORDER BY confidence DESC, updated_at_ms DESC LIMIT ?3",
             search.question.scope.end_ms.value_or(search.question.now_ms), MOST_READ))
        found.push_back({.item_id = text::ascii_lower("semantic_fact:" + one.fact_id),
            .source_kind = "SemanticFact",
            .title = fmt::format("Memory Fact: {} {}", one.subject, one.predicate),
            .file_path_or_url = "vembra://memory/fact/" + one.fact_id,
            .snippet = one.fact_text,
            .locator_label = fmt::format("conf {:.0f}%", one.confidence * 100),
            .timestamp_ms = epoch_ms(one.valid_from_ms)});
    return found;
}

Candidates playbooks(Search& search)
{
    Candidates found;
    for (records::ProceduralMemoryRecord const& one : read<records::ProceduralMemoryRecord>(
             search, "WHERE vault_id = ?1 ORDER BY evidence_count DESC, last_observed_ms DESC LIMIT ?2", MOST_READ))
        found.push_back({.item_id = text::ascii_lower("procedural_memory:" + one.proc_id),
            .source_kind = "ProceduralMemory",
            .title = one.playbook_title,
            .file_path_or_url = "vembra://memory/playbook/" + one.proc_id,
            .snippet = fmt::format("{}\nSteps: {}\nCommands: {}", one.playbook_title, text::join(one.steps, "; "),
                text::join(one.commands, ", ")),
            .locator_label = fmt::format("{}x observed", one.evidence_count),
            .timestamp_ms = epoch_ms(one.last_observed_ms)});
    return found;
}

Candidates projects(Search& search)
{
    Candidates found;
    for (records::ProjectIntelligenceRecord const& one : read<records::ProjectIntelligenceRecord>(
             search, "WHERE vault_id = ?1 ORDER BY updated_at_ms DESC LIMIT ?2", MOST_READ))
        found.push_back({.item_id = text::ascii_lower("projectintel:" + one.project_name),
            .source_kind = "ProjectIntel",
            .title = "Project Architecture: " + one.project_name,
            .file_path_or_url = fmt::format("vembra://project/{}/architecture", one.project_name),
            .snippet = fmt::format("Project: {}\nSummary: {}\nArchitecture: {}\nTech Stack: {}\nModules: {}",
                one.project_name, one.executive_summary, one.architecture_summary.value_or(""),
                one.technologies_json.value_or(one.tech_stack_json),
                one.key_modules_json.value_or(one.components_json)),
            .locator_label = "Architecture & Stack",
            .project_name = one.project_name,
            .timestamp_ms = epoch_ms(one.updated_at_ms)});
    return found;
}

// Of the program's own files.
Candidates schema_versions(Search& search)
{
    std::vector<std::string> versions;
    std::string latest;
    search.vault.read([&](storage::Storage& storage) -> Result<bool> {
        return storage.read_system([&](storage::Connection& db) -> Result<bool> {
            TRY(db.each(
                "SELECT version, description FROM schema_migrations ORDER BY version", [&](storage::Row const& row) {
                    latest = std::to_string(row.integer(0));
                    versions.push_back(fmt::format("• Version {}: {}", latest, row.text(1)));
                }));
            return true;
        });
    });
    if (versions.empty())
        return {};
    return {{.item_id = "schema:migrations:sqlite",
        .source_kind = "DatabaseMigration",
        .title = "SQLite Database Schema Migrations",
        .file_path_or_url = "vembra://schema/migrations",
        .snippet = "Local SQLite storage engine migrations, applied schema versions in active vault:\n"
            + text::join(versions, "\n"),
        .locator_label = "v1–v" + latest,
        .project_name = "Vembra",
        .timestamp_ms = search.question.now_ms}};
}

bool wants_decisions(Question const& question)
{
    constexpr std::string_view CUES[] = {
        "decide", "decided", "agree", "agreed", "note", "notes", "noted", "did we choose", "we chose"};
    return question.scope.decisions_only || is_decision_listing_query(question.text) || is_handoff_query(question.text)
        || contains_any_phrase_bounded(question.text, CUES);
}

bool wants_anything(Question const&)
{
    return true;
}

bool wants_meetings(Question const& question)
{
    ScopeDirectives const& scope = question.scope;
    return !scope.activity_only && !scope.docs_only && !scope.code_only;
}

bool wants_knowledge(Question const& question)
{
    return !question.is_about_own_work && !restricts_documents(question);
}

bool wants_projects(Question const& question)
{
    return is_architecture_query(question.text) || !question.scope.project_scopes.empty()
        || !question.scope.workspace_scopes.empty()
        || contains_any_phrase_bounded(question.text, std::array<std::string_view, 2> {"architecture", "tech stack"});
}

bool wants_tracked_projects(Question const& question)
{
    constexpr std::string_view CUES[] = {"projects", "repositories", "repos"};
    return !restricts_documents(question) && contains_any_phrase_bounded(question.text, CUES);
}

bool wants_schema(Question const& question)
{
    constexpr std::string_view CUES[] = {"migration", "migrations", "schema", "schemas"};
    return contains_any_phrase_bounded(question.text, CUES);
}

// The folders and repositories that the user works in.
Candidates tracked_projects(Search& search)
{
    Candidates found;
    for (records::ProjectRecord const &one :
        search.vault.read_rows([](storage::Connection&db, storage::ColumnCipher const&cipher) {
            return storage::list_projects(db, cipher);
        })) {
        bool const is_repository = one.last_branch || one.git_remote;
        std::vector<std::string> lines = {one.name};
        for (std::optional<std::string> const& line : {one.root_path, one.git_remote}) {
            if (line)
                lines.push_back(*line);
        }
        found.push_back({.item_id = text::ascii_lower("project:" + one.id),
            .source_kind = "Project",
            .title = "Project: " + one.name,
            .file_path_or_url = one.root_path.value_or(fmt::format("vembra://project/{}", one.name)),
            .snippet = text::join(lines, "\n"),
            .locator_label =
                is_repository ? fmt::format("Repository, branch {}", one.last_branch.value_or("unknown")) : "Folder",
            .project_name = one.name});
    }
    return found;
}

// What the user or the program wrote down in short records.
struct RecordKind {
    bool (*is_wanted)(Question const&);
    Candidates (*load)(Search&);
    double least_share; // of what the question's words weigh
    size_t most;
};
// Those that a question asks for go before what only has its words.
constexpr RecordKind ASKED_FOR[] = {
    {wants_decisions, decisions, 0.3, 8},
    {wants_projects, projects, 0.3, 4},
    {wants_tracked_projects, tracked_projects, 0.3, 12},
};
constexpr RecordKind OTHERS[] = {
    {wants_anything, decisions, ANY_WORD, 8},
    {wants_anything, sessions_about, ANY_WORD, 8},
    {wants_meetings, utterances, 0.5, 4},
    {wants_meetings, meeting_notes, 0.5, 4},
    {wants_knowledge, facts, 0.5, 3},
    {wants_knowledge, playbooks, 0.5, 2},
    {wants_schema, schema_versions, 0.5, 1},
};

Candidates load_best(Search& search, RecordKind const& kind, double least_share)
{
    Candidates found = kind.load(search);
    search.passages_searched += found.size();
    return best_of(search.question, std::move(found), least_share, kind.most);
}
} // namespace

void find_records(Search& search)
{
    for (RecordKind const& kind : ASKED_FOR) {
        if (!kind.is_wanted(search.question))
            continue;
        Candidates found = load_best(search, kind, search.question.lists ? 0 : kind.least_share);
        search.has_list |= search.question.lists && !found.empty();
        search.add(std::move(found));
    }
}

std::vector<RetrievalCandidate> records_about(Search& search)
{
    Candidates found;
    for (RecordKind const& kind : OTHERS) {
        if (kind.is_wanted(search.question))
            std::ranges::move(load_best(search, kind, kind.least_share), std::back_inserter(found));
    }
    return found;
}

void find_project_of_that_name(Search& search)
{
    if (wants_knowledge(search.question) && search.candidates.empty())
        search.add(best_of(search.question, tracked_projects(search), 0.5, 2));
}

} // namespace vembra::rag::heads
