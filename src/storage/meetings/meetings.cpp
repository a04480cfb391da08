#include "storage/meetings/meetings.h"

#include "base/identifiers.h"
#include "base/lists.h"
#include "base/text.h"
#include "base/time.h"
#include "records/compliance_mode.h"
#include "records/knowledge.h"
#include "rules/meeting_notes.h"
#include "rules/personal_data.h"
#include "storage/databases/save_records.h"
#include "storage/documents/embeddings.h"
#include "storage/program/device_id.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>

namespace vembra::storage {

std::string_view normalize_capture_mode(std::string_view name)
{
    struct Mode {
        std::string_view stored;
        std::vector<std::string_view> also;
    };
    static std::vector<Mode> const MODES = {
        {"wasapi_loopback", {"wasapi_loopback_and_mic"}},
        {"coreaudio_tap", {"macos_catap_loopback"}},
        {"screencapturekit", {"macos_sck_loopback"}},
        {"pipewire", {"pipewire_loopback", "pulseaudio_loopback"}},
    };
    std::string const plain = text::ascii_lower(text::trim(name));
    for (Mode const& mode : MODES) {
        if (plain == mode.stored || is_one_of(plain, mode.also))
            return mode.stored;
    }
    return "mic_only";
}

static bool is_strict(Storage& storage, VaultId const& vault)
{
    return keeps_personal_data_strictly(vault_profile_in_force(storage, vault).compliance_mode);
}

static Result<std::vector<MeetingActionItemRecord>> list_action_items(
    Connection& db, ColumnCipher const& cipher, std::string_view meeting_id)
{
    return load<MeetingActionItemRecord>(db, &cipher,
        "WHERE meeting_id = ?1 AND +vault_id = ?2 ORDER BY created_at_ms ASC, rowid ASC", meeting_id,
        cipher.vault().text());
}

Result<std::optional<std::string>> project_of_meeting(Connection& db, VaultId const& vault, std::string_view meeting_id)
{
    return db.first<std::string>("SELECT p.name FROM meetings m JOIN projects p ON p.id = m.project_id AND "
                                 "p.vault_id = m.vault_id WHERE m.id = ?1 AND m.vault_id = ?2",
        meeting_id, vault.text());
}

Result<MeetingDetailPayload> with_details(Connection& db, ColumnCipher const& cipher, MeetingRecord meeting)
{
    MeetingDetailPayload detail {.meeting = std::move(meeting)};
    detail.utterances = TRY(list_meeting_utterances(db, cipher, detail.meeting.id));
    detail.action_items = TRY(list_action_items(db, cipher, detail.meeting.id));
    detail.project_name = TRY(project_of_meeting(db, cipher.vault(), detail.meeting.id));
    return detail;
}

Result<std::optional<MeetingDetailPayload>> read_meeting_detail(
    Storage& storage, VaultId const& vault, std::string_view meeting_id)
{
    using Detail = std::optional<MeetingDetailPayload>;
    return storage.read(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<Detail> {
        auto meeting = TRY(get_meeting(db, cipher, meeting_id));
        return meeting ? Detail(TRY(with_details(db, cipher, std::move(*meeting)))) : Detail();
    });
}

Result<void> write_utterance_text(Connection& db, VaultId const& vault, MeetingUtteranceRecord const& utterance)
{
    TRY(db.run("INSERT INTO meeting_utterances_fts (utterance_id, meeting_id, vault_id, speaker_label, text) "
               "VALUES (?1, ?2, ?3, ?4, ?5)",
        utterance.id, utterance.meeting_id, vault.text(), utterance.speaker_label, utterance.text));
    return {};
}

Result<void> write_notes_text(Connection& db, VaultId const& vault, MeetingRecord const& meeting)
{
    TRY(db.run("DELETE FROM meeting_notes_fts WHERE meeting_id = ?1", meeting.id));
    TRY(db.run("INSERT INTO meeting_notes_fts (meeting_id, vault_id, title, notes) VALUES (?1, ?2, ?3, ?4)", meeting.id,
        vault.text(), meeting.title, meeting.user_bullets_md));
    return {};
}

static Result<int64_t> write_utterance(
    Connection& db, ColumnCipher const& cipher, MeetingUtteranceRecord const& utterance)
{
    // Looking for an earlier text of it reads the whole index, so that is left out for all that is new.
    if (TRY(vault_of(db, utterance)))
        TRY(db.run("DELETE FROM meeting_utterances_fts WHERE utterance_id = ?1", utterance.id));
    TRY(write_utterance_text(db, cipher.vault(), utterance));
    return upsert(db, cipher, utterance);
}

// What others said is noticed. A name was typed.
static void redact_utterance(MeetingUtteranceRecord& utterance, bool strict)
{
    utterance.text = rules::redact_secrets_and_phi(utterance.text, strict);
    utterance.speaker_label = rules::redact_own_text(utterance.speaker_label, strict);
}

Result<MeetingUtteranceRecord> store_utterance(Storage& storage, MeetingUtteranceRecord utterance)
{
    bool const strict = is_strict(storage, VaultId(utterance.vault_id));
    redact_utterance(utterance, strict);
    TRY(save_records(storage, std::span<MeetingUtteranceRecord const>(&utterance, 1), write_utterance));
    return utterance;
}

static Result<void> write_action_item(Connection& db, ColumnCipher const& cipher, MeetingActionItemRecord const& item)
{
    if (TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM meeting_action_items WHERE id = ?1)", item.id)))
        return fail(ErrorCode::Invalid, fmt::format("The action item '{}' belongs to another meeting", item.id));
    TRY(upsert(db, cipher, item));
    return {};
}

Result<void> replace_meeting_action_items(
    Storage& storage, VaultId const& vault, std::string_view meeting_id, std::vector<MeetingActionItemRecord> items)
{
    bool const strict = is_strict(storage, vault);
    for (MeetingActionItemRecord& item : items) {
        item.meeting_id = meeting_id;
        item.description = rules::redact_own_text(item.description, strict);
        std::string const owner(text::trim(item.owner_label.value_or("")));
        item.owner_label = owner.empty() ? std::nullopt : std::optional(owner);
    }
    return storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
        TRY(db.run(
            "DELETE FROM meeting_action_items WHERE meeting_id = ?1 AND vault_id = ?2", meeting_id, vault.text()));
        for (MeetingActionItemRecord const& item : items)
            TRY(write_action_item(db, cipher, item));
        return {};
    });
}

Result<void> create_meeting(Storage& storage, MeetingRecord meeting)
{
    if (meeting.raw_audio_persisted != 0)
        return fail(ErrorCode::Invalid, "HARD INVARIANT VIOLATION: raw_audio_persisted must always be 0");
    bool const strict = is_strict(storage, VaultId(meeting.vault_id));
    for (std::string* text : {&meeting.title, &meeting.user_bullets_md, &meeting.blended_summary_md})
        *text = rules::redact_own_text(*text, strict);
    meeting.capture_mode = normalize_capture_mode(meeting.capture_mode);
    std::string const device = get_or_create_device_id(storage).value_or("local");
    return save_records(storage, std::span<MeetingRecord const>(&meeting, 1),
        [&](Connection& db, ColumnCipher const& cipher, MeetingRecord const& record) {
            return insert_meeting(db, cipher, record, device);
        });
}

Result<int64_t> insert_meeting(
    Connection& db, ColumnCipher const& cipher, MeetingRecord const& meeting, std::string_view origin_device_id)
{
    TRY(write_notes_text(db, cipher.vault(), meeting));
    int64_t const row = TRY(upsert(db, cipher, meeting));
    TRY(db.run("INSERT INTO sync_oplog (op_id, hlc_timestamp, origin_device_id, vault_id, entity_kind, entity_id, "
               "op_kind, synced, created_at_ms) "
               "SELECT ?2, hlc_timestamp, ?3, vault_id, 'meeting', id, 'UPSERT', 0, ?4 FROM meetings WHERE rowid = ?1",
        row, random_uuid(), origin_device_id, now_ms()));
    return row;
}

static bool reads_alike(MeetingRecord const& a, MeetingRecord const& b)
{
    return a.title == b.title && a.user_bullets_md == b.user_bullets_md && a.blended_summary_md == b.blended_summary_md;
}

// `change(db, cipher, meeting)` within the write.
template <typename Change>
static Result<void> change_meeting(
    Storage& storage, VaultId const& vault, std::string_view meeting_id, Change const& change)
{
    std::string const device = get_or_create_device_id(storage).value_or("local");
    return storage.write(vault, [&](Connection& db, ColumnCipher const& cipher) -> Result<void> {
        auto meeting = TRY(get_meeting(db, cipher, meeting_id));
        if (!meeting)
            return fail(ErrorCode::NotFound, fmt::format("Meeting '{}' not found", meeting_id));
        MeetingRecord const before = *meeting;
        TRY(change(db, cipher, *meeting));
        if (!reads_alike(before, *meeting))
            TRY(forget_vectors(db, records::EmbeddingTargetKind::Meeting, meeting->id));
        meeting->hlc_timestamp.clear();
        TRY(insert_meeting(db, cipher, *meeting, device));
        return {};
    });
}

Result<void> update_meeting_notes(Storage& storage, VaultId const& vault, std::string_view meeting_id,
    std::string notes, std::optional<std::string> title)
{
    bool const strict = is_strict(storage, vault);
    notes = rules::redact_own_text(notes, strict);
    if (title)
        title = rules::redact_own_text(*title, strict);
    return change_meeting(
        storage, vault, meeting_id, [&](Connection&, ColumnCipher const&, MeetingRecord& meeting) -> Result<void> {
            meeting.user_bullets_md = notes;
            meeting.title = title.value_or(meeting.title);
            return {};
        });
}

static Result<std::vector<std::string>> speaker_labels(Connection& db, VaultId const& vault,
    std::string_view meeting_id, std::optional<std::string_view> speaker_id = std::nullopt)
{
    std::vector<std::string> labels;
    TRY(db.each(
        "SELECT DISTINCT speaker_label FROM meeting_utterances WHERE meeting_id = ?1 AND vault_id = ?2 "
        "AND (?3 IS NULL OR speaker_id = ?3) ORDER BY speaker_label",
        [&](Row const& row) { labels.emplace_back(row.text(0)); }, meeting_id, vault.text(), speaker_id));
    return labels;
}

// The finished note, its decisions and open ends name speakers, too.
static Result<void> rename_in_outcome(
    Connection& db, ColumnCipher const& cipher, MeetingRecord& meeting, std::string_view from, std::string_view to)
{
    auto const rename = [&](std::string& text) { text = rules::with_speaker_renamed(std::move(text), from, to); };
    rename(meeting.blended_summary_md);
    for (MeetingActionItemRecord& item : TRY(list_action_items(db, cipher, meeting.id))) {
        MeetingActionItemRecord const before = item;
        rename(item.description);
        if (item.owner_label == from)
            item.owner_label = to;
        if (item != before)
            TRY(upsert(db, cipher, item));
    }
    for (records::DecisionOrNote& decision :
        TRY(load<records::DecisionOrNote>(db, &cipher, "WHERE substr(id, 1, length(?1)) = ?1 AND vault_id = ?2",
            decision_prefix(meeting.id), cipher.vault().text()))) {
        records::DecisionOrNote const before = decision;
        rename(decision.title);
        rename(decision.content);
        if (decision.summary)
            rename(*decision.summary);
        if (decision == before)
            continue;
        decision.updated_at_hlc.reset();
        TRY(upsert(db, cipher, decision));
        TRY(forget_vectors(db, records::EmbeddingTargetKind::Decision, decision.id));
    }
    return {};
}

Result<uint64_t> rename_speaker_label(Storage& storage, VaultId const& vault, std::string_view meeting_id,
    std::string_view speaker_id, std::string_view label)
{
    std::string const kept = rules::redact_own_text(label, is_strict(storage, vault));
    int64_t count = 0;
    TRY(change_meeting(storage, vault, meeting_id,
        [&](Connection& db, ColumnCipher const& cipher, MeetingRecord& meeting) -> Result<void> {
            constexpr std::string_view THEIRS = "meeting_id = ?2 AND vault_id = ?3 AND speaker_id = ?4";
            auto const everybody = TRY(speaker_labels(db, vault, meeting_id));
            auto const before = TRY(speaker_labels(db, vault, meeting_id, speaker_id));
            count = TRY(db.run(fmt::format("UPDATE meeting_utterances SET speaker_label = ?1 WHERE {}", THEIRS), kept,
                meeting_id, vault.text(), speaker_id));
            TRY(db.run(fmt::format("UPDATE meeting_utterances_fts SET speaker_label = ?1 WHERE utterance_id IN "
                                   "(SELECT id FROM meeting_utterances WHERE {})",
                           THEIRS),
                kept, meeting_id, vault.text(), speaker_id));
            auto const now = TRY(speaker_labels(db, vault, meeting_id));
            meeting.blended_summary_md = text::replace_all(meeting.blended_summary_md,
                fmt::format(": {})", text::join(everybody, ", ")), fmt::format(": {})", text::join(now, ", ")));
            for (std::string const& earlier : before) {
                if (!is_one_of(earlier, now)) // otherwise another speaker is called so, too
                    TRY(rename_in_outcome(db, cipher, meeting, earlier, kept));
            }
            meeting.attendees_json = records::serialize(now);
            return {};
        }));
    return uint64_t(count);
}

Result<bool> set_action_item_status(
    Storage& storage, VaultId const& vault, std::string_view action_item_id, std::string_view status)
{
    auto const meeting_id = TRY(storage.read(vault, [&](Connection& db) {
        return db.first<std::string>("SELECT meeting_id FROM meeting_action_items WHERE id = ?1 AND vault_id = ?2",
            action_item_id, vault.text());
    }));
    if (!meeting_id)
        return false;
    // Items travel with their meeting, so that it is what has changed.
    TRY(change_meeting(
        storage, vault, *meeting_id, [&](Connection& db, ColumnCipher const&, MeetingRecord&) -> Result<void> {
            TRY(db.run("UPDATE meeting_action_items SET status = ?1 WHERE id = ?2 AND vault_id = ?3", status,
                action_item_id, vault.text()));
            return {};
        }));
    return true;
}

Result<void> finish_meeting(Storage& storage, VaultId const& vault, std::string_view meeting_id, MeetingOutcome outcome)
{
    bool const strict = is_strict(storage, vault);
    for (std::string* text : {&outcome.notes, &outcome.summary})
        *text = rules::redact_own_text(*text, strict);
    return change_meeting(
        storage, vault, meeting_id, [&](Connection&, ColumnCipher const&, MeetingRecord& meeting) -> Result<void> {
            meeting.ended_at_ms = outcome.ended_at_ms;
            if (outcome.project_id)
                meeting.project_id = outcome.project_id;
            meeting.user_bullets_md = outcome.notes;
            meeting.blended_summary_md = outcome.summary;
            meeting.attendees_json = records::serialize(outcome.attendees);
            return {};
        });
}

std::string decision_prefix(std::string_view meeting_id)
{
    return fmt::format("dec_{}_", meeting_id);
}

void redact_meeting(Storage& storage, VaultId const& vault, MeetingDetailPayload& detail)
{
    MeetingRecord& meeting = detail.meeting;
    bool const strict = is_strict(storage, vault);
    std::vector<std::string*> texts {&meeting.title, &meeting.user_bullets_md, &meeting.blended_summary_md};
    for (MeetingActionItemRecord& item : detail.action_items)
        texts.push_back(&item.description);
    for (std::string* text : texts)
        *text = rules::redact_own_text(*text, strict);
    for (MeetingUtteranceRecord& utterance : detail.utterances)
        redact_utterance(utterance, strict);
}

Result<void> write_meeting(Connection& db, ColumnCipher const& cipher, MeetingDetailPayload detail)
{
    std::string const& id = detail.meeting.id;
    TRY(write_notes_text(db, cipher.vault(), detail.meeting));
    TRY(upsert(db, cipher, detail.meeting));
    TRY(db.run("DELETE FROM meeting_utterances_fts WHERE meeting_id = ?1", id));
    TRY(db.run("DELETE FROM meeting_utterances WHERE meeting_id = ?1", id));
    for (MeetingUtteranceRecord& utterance : detail.utterances) {
        utterance.meeting_id = id;
        TRY(write_utterance(db, cipher, utterance));
    }
    TRY(db.run("DELETE FROM meeting_action_items WHERE meeting_id = ?1", id));
    for (MeetingActionItemRecord& item : detail.action_items) {
        item.meeting_id = id;
        TRY(write_action_item(db, cipher, item));
    }
    return {};
}

records::RecordTable const& MeetingSummary::record()
{
    using M = MeetingSummary;
    using records::field;
    static records::RecordTable const table("MeetingSummary", "",
        {
            field(&M::id, "id"),
            field(&M::vault_id, "vault_id"),
            field(&M::title, "title"),
            field(&M::started_at_ms, "started_at_ms"),
            field(&M::ended_at_ms, "ended_at_ms"),
            field(&M::duration_seconds, "duration_seconds"),
            field(&M::participant_count, "participant_count"),
            field(&M::summary_snippet, "summary_snippet"),
            field(&M::project_id, "project_id"),
            field(&M::capture_mode, "capture_mode"),
            field(&M::action_item_count, "action_item_count"),
            field(&M::open_action_item_count, "open_action_item_count"),
        });
    return table;
}

// Without its headings.
static std::optional<std::string> first_line(std::string_view markdown)
{
    constexpr size_t MOST_CHARACTERS = 180;
    for (std::string_view line : text::lines(markdown)) {
        line = text::trim(line);
        if (!line.empty() && !line.starts_with('#'))
            return std::string(text::first_chars(line, MOST_CHARACTERS));
    }
    return std::nullopt;
}

static MeetingSummary summary_of(MeetingRecord const& meeting)
{
    MeetingSummary summary {.id = meeting.id,
        .vault_id = meeting.vault_id,
        .title = meeting.title,
        .started_at_ms = meeting.started_at_ms,
        .ended_at_ms = meeting.ended_at_ms,
        .summary_snippet = first_line(meeting.blended_summary_md),
        .project_id = meeting.project_id,
        .capture_mode = meeting.capture_mode};
    int64_t const length = meeting.ended_at_ms.value_or(meeting.started_at_ms) - meeting.started_at_ms;
    summary.duration_seconds = uint64_t(std::max<int64_t>(length, 0) / SECOND_MS);
    if (auto const attendees = records::deserialize<std::vector<std::string>>(meeting.attendees_json))
        summary.participant_count = std::max<uint64_t>(attendees->size(), 1);
    return summary;
}

Result<std::vector<MeetingSummary>> list_meetings(Connection& db, ColumnCipher const& cipher, size_t limit)
{
    std::vector<MeetingSummary> summaries;
    for (MeetingRecord const& meeting : TRY(load<MeetingRecord>(db, &cipher,
             "WHERE vault_id = ?1 AND deleted_at_ms IS NULL ORDER BY started_at_ms DESC LIMIT ?2",
             cipher.vault().text(), limit))) {
        MeetingSummary& summary = summaries.emplace_back(summary_of(meeting));
        TRY(db.each(
            "SELECT COUNT(*), COALESCE(SUM(status = 'open'), 0) FROM meeting_action_items WHERE meeting_id = ?1",
            [&](Row const& row) {
                summary.action_item_count = uint64_t(row.integer(0));
                summary.open_action_item_count = uint64_t(row.integer(1));
            },
            meeting.id));
    }
    return summaries;
}

Result<std::optional<MeetingRecord>> get_meeting(
    Connection& db, ColumnCipher const& cipher, std::string_view meeting_id)
{
    return load_first<MeetingRecord>(
        db, &cipher, "WHERE id = ?1 AND vault_id = ?2 AND deleted_at_ms IS NULL", meeting_id, cipher.vault().text());
}

Result<std::vector<MeetingUtteranceRecord>> list_meeting_utterances(
    Connection& db, ColumnCipher const& cipher, std::string_view meeting_id)
{
    return load<MeetingUtteranceRecord>(db, &cipher,
        "WHERE meeting_id = ?1 AND +vault_id = ?2 ORDER BY start_offset_ms ASC, rowid ASC", meeting_id,
        cipher.vault().text());
}

Result<std::vector<MeetingActionItemRecord>> list_open_action_items(
    Connection& db, ColumnCipher const& cipher, size_t limit)
{
    return load<MeetingActionItemRecord>(db, &cipher,
        "WHERE vault_id = ?1 AND status = 'open' ORDER BY created_at_ms DESC, rowid DESC LIMIT ?2",
        cipher.vault().text(), limit);
}

} // namespace vembra::storage
