#include "commands/meeting_commands.h"

#include "base/lists.h"
#include "base/text.h"
#include "commands/registry.h"
#include "daemon/meetings/meetings.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/erasure/purge.h"
#include "storage/meetings/meetings.h"

#include <fmt/format.h>

namespace vembra::commands {

using collector::DetectedCallPayload;
using records::MeetingDetailPayload;
using records::MeetingRecord;
using storage::MeetingSummary;

namespace {
Result<MeetingRecord> start_meeting_capture(
    Context const& context, std::optional<std::string> title, std::optional<std::string> calendar_event_uid)
{
    return context.daemon.meetings().start(title.value_or(""), calendar_event_uid);
}

Result<MeetingDetailPayload> stop_and_synthesize_meeting(
    Context const& context, std::string meeting_id, std::optional<std::string> user_bullets_md)
{
    return context.daemon.meetings().stop(meeting_id, user_bullets_md);
}

Result<void> save_meeting_bullets(
    Context const& context, std::string meeting_id, std::optional<std::string> title, std::string user_bullets_md)
{
    return context.daemon.meetings().save_notes(meeting_id, user_bullets_md, title);
}

Result<std::optional<daemon::RunningMeeting>> get_running_meeting(Context const& context)
{
    return context.daemon.meetings().running();
}

Result<std::vector<MeetingSummary>> list_meetings(Context const& context, std::optional<uint64_t> limit)
{
    constexpr uint64_t USUAL = 25, FOR_NONE = 50, MOST = 200;
    uint64_t const wanted = limit.value_or(USUAL);
    return context.daemon.storage().read(
        context.daemon.active_vault_id(), [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
            return storage::list_meetings(db, cipher, wanted ? std::min(wanted, MOST) : FOR_NONE);
        });
}

Result<MeetingDetailPayload> get_meeting_detail(Context const& context, std::string meeting_id)
{
    auto detail = TRY(storage::read_meeting_detail(
        context.daemon.storage(), context.daemon.meetings().vault_of(meeting_id), meeting_id));
    if (!detail)
        return fail(ErrorCode::NotFound, fmt::format("Meeting '{}' not found", meeting_id));
    return std::move(*detail);
}

Result<uint64_t> rename_meeting_speaker(
    Context const& context, std::string meeting_id, std::string speaker_id, std::string new_label)
{
    return context.daemon.meetings().rename_speaker(meeting_id, speaker_id, new_label);
}

Result<void> update_action_item_status(Context const& context, std::string action_item_id, std::string status)
{
    status = text::ascii_lower(text::trim(status));
    if (!is_one_of(status, {"open", "done", "dismissed"}))
        return fail(ErrorCode::Invalid, fmt::format("Invalid meeting action item status '{}'", status));
    bool const is_known = TRY(storage::set_action_item_status(
        context.daemon.storage(), context.daemon.active_vault_id(), action_item_id, status));
    return is_known ? Result<void>() : fail(ErrorCode::NotFound, "This open end isn’t there any more");
}

Result<void> delete_meeting(Context const& context, std::string meeting_id)
{
    return storage::forget_meeting(context.daemon.storage(), context.daemon.active_vault_id(), meeting_id);
}

Result<storage::ErasurePreview> preview_delete_meeting(Context const& context, std::string meeting_id)
{
    storage::ErasurePreview preview;
    TRY(storage::forget_meeting(context.daemon.storage(), context.daemon.active_vault_id(), meeting_id, &preview));
    return preview;
}

Result<std::optional<DetectedCallPayload>> get_active_call_detection(Context const& context)
{
    daemon::MeetingRuntimeState& meetings = context.daemon.meetings();
    auto known = meetings.last_call();
    return known ? known : meetings.detect_call();
}
} // namespace

void add_meeting_commands(CommandRegistry& commands)
{
    commands.add(
        "start_meeting_capture", "Start meeting capture", {"title", "calendarEventUid"}, start_meeting_capture);
    commands.add("stop_and_synthesize_meeting", "Stop meeting synthesis", {"meetingId", "userBulletsMd"},
        stop_and_synthesize_meeting);
    commands.add(
        "save_meeting_bullets", "Save meeting bullets", {"meetingId", "title", "userBulletsMd"}, save_meeting_bullets);
    commands.add("get_running_meeting", "Get running meeting", {}, get_running_meeting);
    commands.add("list_meetings", "List meetings", {"limit"}, list_meetings);
    commands.add("get_meeting_detail", "Get meeting detail", {"meetingId"}, get_meeting_detail);
    commands.add("rename_meeting_speaker", "Rename meeting speaker", {"meetingId", "speakerId", "newLabel"},
        rename_meeting_speaker);
    commands.add(
        "update_action_item_status", "Update action item", {"actionItemId", "status"}, update_action_item_status);
    commands.add("delete_meeting", "Delete meeting", {"meetingId"}, delete_meeting);
    commands.add("preview_delete_meeting", "Preview delete meeting", {"meetingId"}, preview_delete_meeting);
    commands.add("get_active_call_detection", "Get active call detection", {}, get_active_call_detection);
}

} // namespace vembra::commands
