#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::records {

class RecordTable;

// One recorded conversation. Only its words are kept, never its sound.
struct MeetingRecord {
    std::string id;
    std::string vault_id;
    std::optional<std::string> project_id;
    std::optional<std::string> calendar_event_id;
    std::string title;
    int64_t started_at_ms = 0;
    std::optional<int64_t> ended_at_ms; // none while it goes on
    std::string capture_mode; // one of the five that normalize_capture_mode() gives
    std::string asr_model;
    std::string user_bullets_md; // the user's own notes
    std::string blended_summary_md; // the notes made of them and of what was said
    std::string attendees_json = "[]";
    int64_t raw_audio_persisted = 0; // never anything else
    std::string hlc_timestamp;
    std::optional<int64_t> deleted_at_ms;

    static RecordTable const& record();
    bool operator==(MeetingRecord const&) const = default;
};

// What one speaker said without a pause.
struct MeetingUtteranceRecord {
    std::string id;
    std::string meeting_id;
    std::string vault_id;
    std::string speaker_id;
    std::string speaker_label;
    std::string channel; // "mic" or "loopback"
    int64_t start_offset_ms = 0; // from the meeting's start
    int64_t end_offset_ms = 0;
    std::string text;
    float confidence = 1;

    static RecordTable const& record();
    bool operator==(MeetingUtteranceRecord const&) const = default;
};

// Something that somebody promised to do.
struct MeetingActionItemRecord {
    std::string id;
    std::string meeting_id;
    std::string vault_id;
    std::string description;
    std::optional<std::string> owner_label;
    std::optional<int64_t> due_at_ms;
    std::string status; // "open", "done" or "dismissed"
    std::optional<std::string> external_ref; // in another program
    int64_t created_at_ms = 0;

    static RecordTable const& record();
    bool operator==(MeetingActionItemRecord const&) const = default;
};

// A meeting with all that belongs to it, as it is shown and as it travels between devices.
struct MeetingDetailPayload {
    MeetingRecord meeting;
    std::vector<MeetingUtteranceRecord> utterances;
    std::vector<MeetingActionItemRecord> action_items;
    std::optional<std::string> project_name;

    static RecordTable const& record();
    bool operator==(MeetingDetailPayload const&) const = default;
};

} // namespace vembra::records
