#include "daemon/meetings/meetings.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "daemon/capture/tracker.h"
#include "daemon/meetings/unfinished.h"
#include "daemon/runtime/runtime_state.h"
#include "meetings/synthesizer.h"
#include "platform/sound.h"
#include "records/record.h"
#include "storage/meetings/meetings.h"

#include <fmt/format.h>

namespace vembra::daemon {

using collector::DetectedCallPayload;
using records::MeetingDetailPayload;
using records::MeetingRecord;

static constexpr std::string_view TARGET = "daemon_meetings";

records::RecordTable const& RunningMeeting::record()
{
    using M = RunningMeeting;
    using records::field;
    static records::RecordTable const table("RunningMeeting", "",
        {field(&M::id, "id"), field(&M::title, "title"), field(&M::started_at_ms, "started_at_ms"),
            field(&M::capture_mode, "capture_mode")});
    return table;
}

static Result<MeetingDetailPayload> read_meeting(
    storage::Storage& storage, VaultId const& vault, std::string const& meeting_id)
{
    auto detail = TRY(storage::read_meeting_detail(storage, vault, meeting_id));
    if (!detail)
        return fail(ErrorCode::NotFound, fmt::format("Meeting '{}' not found", meeting_id));
    return std::move(*detail);
}

Result<MeetingRecord> MeetingRuntimeState::start(
    std::string_view title, std::optional<std::string> const& calendar_event_id)
{
    VaultId const vault = TRY(m_daemon.open_vault()).id;
    std::string const given(text::trim(title));
    MeetingRecord const meeting {.id = "mtg_" + random_uuid(),
        .vault_id = vault.text(),
        .project_id = {},
        .calendar_event_id = calendar_event_id,
        .title = given.empty() ? "Untitled Meeting" : given,
        .started_at_ms = m_daemon.clock().now_ms(),
        .ended_at_ms = {},
        .capture_mode = "mic_only",
        .asr_model = "moonshine_v2",
        .user_bullets_md = {},
        .blended_summary_md = {},
        .hlc_timestamp = {},
        .deleted_at_ms = {}};
    if (auto const created = storage::create_meeting(m_daemon.storage(), meeting); !created)
        return fail(created.error().prefixed("Failed creating meeting record: "));
    TRY(note_unfinished(m_daemon.storage(), {vault.text(), meeting.id, meeting.started_at_ms}));
    MeetingRecord stored = TRY(read_meeting(m_daemon.storage(), vault, meeting.id)).meeting;
    {
        std::lock_guard const lock(m_mutex);
        m_active = {vault, {stored.id, stored.title, stored.started_at_ms, stored.capture_mode}};
    }
    tell();
    return stored;
}

VaultId MeetingRuntimeState::vault_of(std::string const& meeting_id) const
{
    {
        std::lock_guard const lock(m_mutex);
        if (m_active && m_active->meeting.id == meeting_id)
            return m_active->vault;
    }
    return m_daemon.active_vault_id();
}

Result<MeetingDetailPayload> MeetingRuntimeState::stop(
    std::string const& meeting_id, std::optional<std::string> const& notes)
{
    std::string id = meeting_id;
    if (text::trim(id).empty()) {
        auto const active = running();
        if (!active)
            return fail(ErrorCode::Invalid, "No active meeting to stop");
        id = active->id;
    }
    VaultId const vault = vault_of(id);
    bool was_active = false;
    {
        std::lock_guard const lock(m_mutex);
        was_active = m_active && m_active->meeting.id == id;
        if (was_active)
            m_active.reset();
    }
    if (was_active)
        tell();
    return finish(vault, id, notes, m_daemon.clock().now_ms());
}

Result<MeetingDetailPayload> MeetingRuntimeState::finish(
    VaultId const& vault, std::string const& meeting_id, std::optional<std::string> const& notes, int64_t ended_at_ms)
{
    storage::Storage& storage = m_daemon.storage();
    MeetingRecord const meeting = TRY(read_meeting(storage, vault, meeting_id)).meeting;
    TRY(meetings::synthesize_meeting(
        storage, m_daemon.embedder(), {vault, meeting_id, notes.value_or(meeting.user_bullets_md), {}, ended_at_ms}));
    if (auto const noted = note_finished(storage, meeting_id); !noted)
        log::warn(TARGET, "The next start will end a meeting once more: {}", noted.error().message);
    MeetingDetailPayload detail = TRY(read_meeting(storage, vault, meeting_id));
    m_daemon.events().emit("meeting-synthesized", records::serialize(detail));
    return detail;
}

Result<void> MeetingRuntimeState::save_notes(
    std::string const& meeting_id, std::string const& notes, std::optional<std::string> const& title)
{
    bool const has_title = title && !title->empty();
    auto const saved = storage::update_meeting_notes(
        m_daemon.storage(), vault_of(meeting_id), meeting_id, notes, has_title ? title : std::nullopt);
    if (!saved)
        return fail(saved.error().prefixed("Failed saving meeting bullets: "));
    if (has_title) {
        std::lock_guard const lock(m_mutex);
        if (m_active && m_active->meeting.id == meeting_id)
            m_active->meeting.title = *title;
    }
    return {};
}

Result<uint64_t> MeetingRuntimeState::rename_speaker(
    std::string const& meeting_id, std::string const& speaker_id, std::string_view label)
{
    label = text::trim(label);
    if (label.empty())
        return fail(ErrorCode::Invalid, "Speaker label cannot be empty");
    return storage::rename_speaker_label(m_daemon.storage(), vault_of(meeting_id), meeting_id, speaker_id, label);
}

std::optional<RunningMeeting> MeetingRuntimeState::running() const
{
    std::lock_guard const lock(m_mutex);
    return m_active ? std::optional(m_active->meeting) : std::nullopt;
}

void MeetingRuntimeState::tell() const
{
    m_daemon.events().emit("running-meeting-changed", records::serialize(running()));
}

std::optional<DetectedCallPayload> MeetingRuntimeState::last_call() const
{
    std::lock_guard const lock(m_mutex);
    return m_last_call;
}

std::optional<DetectedCallPayload> MeetingRuntimeState::detect_call()
{
    if (m_daemon.activity().is_paused() || !m_daemon.active_vault().key->holds_key() || running())
        return std::nullopt;
    auto const sound = platform::sound_use();
    if (!sound)
        return std::nullopt;
    auto const programs = collector::sounding_programs(*sound, m_daemon.activity().last_sample());
    std::optional<DetectedCallPayload> call;
    bool is_new = false;
    bool has_ended = false;
    {
        std::lock_guard const lock(m_mutex);
        call = collector::find_call(programs, m_last_call, m_daemon.clock().now_ms());
        is_new = call && !(m_last_call && m_last_call->is_same_call(*call));
        has_ended = m_last_call && !call;
        m_last_call = call;
    }
    if (has_ended)
        m_daemon.events().emit("meeting-call-ended", "true");
    if (is_new)
        m_daemon.events().emit("meeting-call-detected", records::serialize(*call));
    return call;
}

void MeetingRuntimeState::look_after()
{
    storage::Storage& storage = m_daemon.storage();
    auto const active = running();
    int64_t const now = m_daemon.clock().now_ms();
    if (active) {
        if (auto const noted = note_unfinished(storage, {vault_of(active->id).text(), active->id, now}); !noted)
            log::warn(TARGET, "Failed to note that a meeting goes on: {}", noted.error().message);
    }
    if (m_has_finished_earlier)
        return;
    auto const unfinished = unfinished_meetings(storage);
    bool is_done = unfinished.has_value();
    for (size_t i = 0; unfinished && i < unfinished->size(); ++i) {
        UnfinishedMeeting const& meeting = (*unfinished)[i];
        if (meeting.seen_at_ms >= m_daemon.started_at_ms())
            continue; // of this run
        auto const finished = finish(VaultId(meeting.vault_id), meeting.meeting_id, std::nullopt, meeting.seen_at_ms);
        if (!finished && finished.error().code == ErrorCode::NotFound)
            (void)note_finished(storage, meeting.meeting_id); // it was forgotten
        else if (!finished)
            is_done = false; // its vault may be locked
    }
    m_has_finished_earlier = is_done;
}

} // namespace vembra::daemon
