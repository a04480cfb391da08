#include "meetings/synthesizer.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "graph/entities.h"
#include "graph/graph_draft.h"
#include "ingestor/record_vectors.h"
#include "rag/query/phrases.h"
#include "records/compliance_mode.h"
#include "rules/personal_data.h"
#include "storage/activity/projects.h"
#include "storage/erasure/erasure.h"
#include "storage/knowledge/decisions.h"
#include "storage/meetings/meetings.h"
#include "storage/vaults/vault_profiles.h"
#include "vector/embedder.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::meetings {

using records::MeetingRecord;
using records::ProjectRecord;
using storage::ColumnCipher;
using storage::Connection;
using storage::Storage;

static constexpr std::string_view TARGET = "vembra_meetings";

// The one that was chosen, or the first that was spoken of.
static std::optional<ProjectRecord> project_of(
    Storage& storage, EndedMeeting const& meeting, Conversation const& conversation)
{
    constexpr size_t SHORTEST_NAME = 2;
    auto projects = storage.read(
        meeting.vault, [](Connection& db, ColumnCipher const& cipher) { return storage::list_projects(db, cipher); });
    if (!projects)
        return std::nullopt;
    std::string said = conversation.title;
    for (rules::KeyNote const& note : conversation.notes)
        said += " " + note.text;
    for (records::MeetingUtteranceRecord const& utterance : conversation.utterances)
        said += " " + utterance.text;
    said = text::lower(said);
    for (ProjectRecord& project : *projects) {
        std::string const name = text::lower(text::trim(project.name));
        bool const is_it = meeting.project_id
            ? project.id == *meeting.project_id
            : name.size() >= SHORTEST_NAME && rag::contains_phrase_bounded(said, name);
        if (is_it)
            return std::move(project);
    }
    return std::nullopt;
}

// They are called after their meeting, so that writing them again replaces them.
static Result<void> save_decisions(Storage& storage, EndedMeeting const& ended, MeetingRecord const& meeting,
    std::optional<ProjectRecord> const& project, std::vector<Decision> const& decisions)
{
    constexpr size_t MOST_OF_TITLE = 72;
    std::string const prefix = storage::decision_prefix(ended.id);
    for (size_t i = 0; i < decisions.size(); ++i) {
        auto const& [text, source] = decisions[i];
        storage::DecisionOrNote record = storage::new_decision_or_note(ended.vault.text(),
            project ? std::optional(project->name) : std::nullopt,
            fmt::format("{}: {}", meeting.title, text::first_chars(text, MOST_OF_TITLE)),
            source.empty() ? text : fmt::format("{}\n\nSource: {}", text, source), "decision", {"decision", "meeting"});
        record.id = fmt::format("{}{}", prefix, i + 1);
        record.project_id = project ? std::optional(project->id) : std::nullopt;
        record.created_at = record.updated_at = ended.ended_at_ms;
        record.context_json.clear();
        json::Writer context(record.context_json);
        context.begin_object();
        context.member("meetingId", meeting.id);
        context.member("meetingTitle", meeting.title);
        context.end_object();
        TRY(storage::save_decision_or_note(storage, record));
    }
    return storage.write(ended.vault, [&](Connection& db) -> Result<void> {
        storage::Erasure erasure(db, TRY(storage::deletion_now(storage, db, "The meeting's note was written anew")));
        TRY(erasure.erase(storage::RecordKind::Decision,
            "SELECT id FROM decisions_and_notes WHERE substr(id, 1, length(?1)) = ?1 AND vault_id = ?2 "
            "AND CAST(substr(id, length(?1) + 1) AS INTEGER) > ?3",
            prefix, ended.vault.text(), decisions.size()));
        return {};
    });
}

static Result<void> save_action_items(Storage& storage, EndedMeeting const& ended, std::vector<ActionItem> const& items)
{
    std::vector<records::MeetingActionItemRecord> records;
    for (ActionItem const& item : items)
        records.push_back({.id = "ai_mtg_" + random_uuid(),
            .meeting_id = ended.id,
            .vault_id = ended.vault.text(),
            .description = item.text,
            .owner_label = item.owner,
            .due_at_ms = item.due_at_ms,
            .status = "open",
            .external_ref = {},
            .created_at_ms = ended.ended_at_ms});
    return storage::replace_meeting_action_items(storage, ended.vault, ended.id, std::move(records));
}

// The meeting and what was decided in it are found by what they mean.
static void embed(Storage& storage, vector::Embedder& embedder, EndedMeeting const& ended, size_t decisions)
{
    using enum records::EmbeddingTargetKind;
    auto embedded = ingestor::embed_record(storage, embedder, ended.vault, Meeting, ended.id);
    for (size_t i = 1; i <= decisions && embedded; ++i)
        embedded = ingestor::embed_record(
            storage, embedder, ended.vault, Decision, fmt::format("{}{}", storage::decision_prefix(ended.id), i));
    if (!embedded)
        log::debug(TARGET, "Meeting '{}' isn't found by its meaning: {}", ended.id, embedded.error().message);
}

static Result<size_t> join_graph(Storage& storage, vector::Embedder& embedder, EndedMeeting const& ended,
    MeetingRecord const& meeting, std::optional<ProjectRecord> const& project)
{
    graph::GraphDraft draft({ended.vault, ended.ended_at_ms, ended.ended_at_ms, std::nullopt});
    std::string const id = "mtg:" + meeting.id;
    auto const entity = draft.add({id, meeting.id}, "Concept",
        graph::free_entity_name(storage, ended.vault, {id, "Concept", meeting.title, meeting.started_at_ms}),
        "Meeting note: " + meeting.title);
    if (project)
        draft.relate(entity, {"mtg_proj", "REFERENCES", 1.0f},
            draft.add("proj", "Project", project->name, "Project workspace: " + project->name));
    return graph::write_graph(storage, ended.vault, std::move(draft.entities), std::move(draft.relations), &embedder);
}

namespace {
struct Prepared {
    records::MeetingDetailPayload detail;
    std::string notes;
    Conversation conversation;
};
} // namespace

static Result<Prepared> prepare(Storage& storage, EndedMeeting const& ended)
{
    auto detail = TRY(storage::read_meeting_detail(storage, ended.vault, ended.id));
    if (!detail)
        return fail(ErrorCode::NotFound, fmt::format("Meeting '{}' not found", ended.id));
    bool const strict =
        keeps_personal_data_strictly(storage::vault_profile_in_force(storage, ended.vault).compliance_mode);
    std::string notes = rules::redact_own_text(ended.notes, strict);
    Conversation conversation {detail->meeting.title, rules::key_notes(notes), detail->utterances};
    return Prepared {std::move(*detail), std::move(notes), std::move(conversation)};
}

static Result<void> save(Storage& storage, vector::Embedder& embedder, EndedMeeting const& ended,
    Prepared const& prepared, Outcome const& outcome)
{
    auto const& [detail, notes, conversation] = prepared;
    MeetingRecord const& meeting = detail.meeting;
    std::string const note = write_note(conversation, outcome);
    auto const project = project_of(storage, ended, conversation);
    if (auto const saved = save_decisions(storage, ended, meeting, project, outcome.decisions); !saved)
        return fail(saved.error().prefixed("Failed saving meeting decision: "));
    bool const is_open = std::ranges::all_of(
        detail.action_items, [](records::MeetingActionItemRecord const& item) { return item.status == "open"; });
    if (is_open) {
        if (auto const saved = save_action_items(storage, ended, outcome.action_items); !saved)
            return fail(saved.error().prefixed("Failed saving meeting action items: "));
    }
    if (auto const finished = storage::finish_meeting(storage, ended.vault, ended.id,
            {ended.ended_at_ms, project ? std::optional(project->id) : std::nullopt, notes, note,
                speakers(detail.utterances)});
        !finished)
        return fail(finished.error().prefixed("Failed finalizing meeting summary: "));

    embed(storage, embedder, ended, outcome.decisions.size());
    if (auto const joined = join_graph(storage, embedder, ended, meeting, project); !joined)
        log::warn(TARGET, "Meeting '{}' isn't in the graph: {}", meeting.id, joined.error().message);
    return {};
}

Result<void> synthesize_meeting(
    Storage& storage, vector::Embedder& embedder, EndedMeeting const& ended, TimeZone const& zone)
{
    Prepared const prepared = TRY(prepare(storage, ended));
    return save(storage, embedder, ended, prepared, outcome_by_words(prepared.conversation, ended.ended_at_ms, zone));
}

Result<bool> read_again(Storage& storage, vector::Embedder& embedder, EndedMeeting const& ended, Reader const& reader)
{
    Prepared const prepared = TRY(prepare(storage, ended));
    auto const outcome = reader(prepared.conversation);
    if (!outcome)
        return false;
    auto const now = TRY(storage::read_meeting_detail(storage, ended.vault, ended.id));
    if (!now || now->meeting.hlc_timestamp != prepared.detail.meeting.hlc_timestamp)
        return fail(ErrorCode::Busy, "The meeting was changed while it was read");
    TRY(save(storage, embedder, ended, prepared, *outcome));
    return true;
}

} // namespace vembra::meetings
