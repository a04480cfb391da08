#pragma once

#include "records/meetings.h"
#include "storage/storage.h"

namespace vembra::storage {

using records::MeetingActionItemRecord;
using records::MeetingDetailPayload;
using records::MeetingRecord;
using records::MeetingUtteranceRecord;

// One of the five names that are stored, whatever a capture path calls itself; "mic_only" for what isn't known.
std::string_view normalize_capture_mode(std::string_view);

// A meeting with all that belongs to it, as it is at one moment.
Result<std::optional<MeetingDetailPayload>> read_meeting_detail(Storage&, VaultId const&, std::string_view meeting_id);

Result<MeetingDetailPayload> with_details(Connection&, ColumnCipher const&, MeetingRecord);

// What a stored record is found by.
Result<void> write_utterance_text(Connection&, VaultId const&, MeetingUtteranceRecord const&);
Result<void> write_notes_text(Connection&, VaultId const&, MeetingRecord const&);

// These three store texts without the secrets in them. Personal data goes from what was said, and from all of it where
// the vault asks for that: an address in one's own notes is what one looks for.
Result<MeetingUtteranceRecord> store_utterance(
    Storage&, MeetingUtteranceRecord); // as it is stored; it is found at once
Result<void> replace_meeting_action_items(
    Storage&, VaultId const&, std::string_view meeting_id, std::vector<MeetingActionItemRecord>);

// Stores a new meeting or what has changed of one. A record that claims to have kept sound is refused.
Result<void> create_meeting(Storage&, MeetingRecord);
Result<int64_t> insert_meeting(
    Connection&, ColumnCipher const&, MeetingRecord const&, std::string_view origin_device_id);

// What changes of a stored meeting afterwards. Other devices learn of each change, and what reads differently then has
// no vector until it is embedded anew. A meeting that isn't there is the error NotFound, so that nobody believes that
// something was kept.
Result<void> update_meeting_notes(Storage&, VaultId const&, std::string_view meeting_id, std::string notes,
    std::optional<std::string> title = std::nullopt);
Result<uint64_t> rename_speaker_label(Storage&, VaultId const&, std::string_view meeting_id,
    std::string_view speaker_id, std::string_view label); // how many utterances that were
Result<bool> set_action_item_status(
    Storage&, VaultId const&, std::string_view action_item_id, std::string_view status); // false when there is none

struct MeetingOutcome {
    int64_t ended_at_ms = 0;
    std::optional<std::string> project_id; // without one the earlier choice stays
    std::string notes;
    std::string summary;
    std::vector<std::string> attendees;
};
Result<void> finish_meeting(Storage&, VaultId const&, std::string_view meeting_id, MeetingOutcome);

// How the identifiers of the decisions begin that were taken in a meeting.
std::string decision_prefix(std::string_view meeting_id);
// A meeting as another device or an archive tells of it takes the place of what is stored. Its texts are looked through
// before the write, which can't ask how strict the vault is.
void redact_meeting(Storage&, VaultId const&, MeetingDetailPayload&);
Result<void> write_meeting(Connection&, ColumnCipher const&, MeetingDetailPayload);

// A meeting in a list.
struct MeetingSummary {
    std::string id;
    std::string vault_id;
    std::string title;
    int64_t started_at_ms = 0;
    std::optional<int64_t> ended_at_ms;
    uint64_t duration_seconds = 0; // 0 while it goes on
    uint64_t participant_count = 1;
    std::optional<std::string> summary_snippet; // its first line of text
    std::optional<std::string> project_id;
    std::string capture_mode;
    uint64_t action_item_count = 0;
    uint64_t open_action_item_count = 0;

    static records::RecordTable const& record();
};
Result<std::vector<MeetingSummary>> list_meetings(Connection&, ColumnCipher const&, size_t limit); // newest first

// One meeting that isn't deleted, and what was said in it, in order.
Result<std::optional<MeetingRecord>> get_meeting(Connection&, ColumnCipher const&, std::string_view meeting_id);
Result<std::vector<MeetingUtteranceRecord>> list_meeting_utterances(
    Connection&, ColumnCipher const&, std::string_view meeting_id);
Result<std::optional<std::string>> project_of_meeting(Connection&, VaultId const&, std::string_view meeting_id);

Result<std::vector<MeetingActionItemRecord>> list_open_action_items(
    Connection&, ColumnCipher const&, size_t limit); // of all meetings, newest first

} // namespace vembra::storage
