#include "records/meetings.h"

#include "records/record.h"

namespace vembra::records {

RecordTable const& MeetingRecord::record()
{
    using M = MeetingRecord;
    static RecordTable const table("MeetingRecord", "meetings",
        {
            field(&M::id, "id"),
            field(&M::vault_id, "vault_id").on_update(Update::Keep),
            field(&M::project_id, "project_id"),
            field(&M::calendar_event_id, "calendar_event_id"),
            field(&M::title, "title").encrypted(),
            field(&M::started_at_ms, "started_at_ms").on_update(Update::Keep),
            field(&M::ended_at_ms, "ended_at_ms"),
            field(&M::capture_mode, "capture_mode").on_update(Update::Keep),
            field(&M::asr_model, "asr_model").on_update(Update::Keep),
            field(&M::user_bullets_md, "user_bullets_md").encrypted(),
            field(&M::blended_summary_md, "blended_summary_md").encrypted(),
            field(&M::attendees_json, "attendees_json"),
            field(&M::raw_audio_persisted, "raw_audio_persisted").on_update(Update::Keep),
            field(&M::hlc_timestamp, "hlc_timestamp").as_stamp(),
            field(&M::deleted_at_ms, "deleted_at_ms"),
        },
        ArrayForm::Whole);
    return table;
}

RecordTable const& MeetingUtteranceRecord::record()
{
    using U = MeetingUtteranceRecord;
    static RecordTable const table("MeetingUtteranceRecord", "meeting_utterances",
        {
            field(&U::id, "id"),
            field(&U::meeting_id, "meeting_id"),
            field(&U::vault_id, "vault_id"),
            field(&U::speaker_id, "speaker_id"),
            field(&U::speaker_label, "speaker_label"),
            field(&U::channel, "channel"),
            field(&U::start_offset_ms, "start_offset_ms"),
            field(&U::end_offset_ms, "end_offset_ms"),
            field(&U::text, "text").encrypted(),
            field(&U::confidence, "confidence"),
        });
    return table;
}

RecordTable const& MeetingActionItemRecord::record()
{
    using A = MeetingActionItemRecord;
    static RecordTable const table("Helper", "meeting_action_items",
        {
            field(&A::id, "id"),
            field(&A::meeting_id, "meeting_id"),
            field(&A::vault_id, "vault_id"),
            field(&A::description, "description").encrypted().or_default(),
            field(&A::description, "text").as_second_spelling().outside_arrays(),
            field(&A::owner_label, "owner_label").encrypted(),
            field(&A::due_at_ms, "due_at_ms"),
            field(&A::status, "status"),
            field(&A::external_ref, "external_ref"),
            field(&A::created_at_ms, "created_at_ms"),
        });
    return table;
}

RecordTable const& MeetingDetailPayload::record()
{
    using P = MeetingDetailPayload;
    static RecordTable const table("MeetingDetailPayload", "",
        {
            field(&P::meeting, "meeting"),
            field(&P::utterances, "utterances"),
            field(&P::action_items, "action_items"),
            field(&P::project_name, "project_name"),
        },
        ArrayForm::Whole);
    return table;
}

} // namespace vembra::records
