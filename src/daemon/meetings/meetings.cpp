#include "daemon/meetings/meetings.h"

#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "base/work_pool.h"
#include "daemon/capture/tracker.h"
#include "daemon/meetings/transcript.h"
#include "daemon/meetings/unfinished.h"
#include "daemon/runtime/runtime_state.h"
#include "llm/documents/analysis.h"
#include "meetings/reader.h"
#include "meetings/synthesizer.h"
#include "platform/sound.h"
#include "records/record.h"
#include "rules/privacy.h"
#include "speech/pipeline.h"
#include "storage/meetings/meetings.h"
#include "storage/vaults/vault_profiles.h"

#include <chrono>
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
            field(&M::capture_mode, "capture_mode"), field(&M::is_heard, "is_heard"), field(&M::trouble, "trouble"),
            field(&M::has_call_ended, "has_call_ended")});
    return table;
}

MeetingRuntimeState::MeetingRuntimeState(DaemonRuntimeState& daemon)
    : m_daemon(daemon)
    , m_speech([] { return speech::PipelineOptions(); })
{
}

MeetingRuntimeState::~MeetingRuntimeState() = default;

static Result<MeetingDetailPayload> read_meeting(
    storage::Storage& storage, VaultId const& vault, std::string const& meeting_id)
{
    auto detail = TRY(storage::read_meeting_detail(storage, vault, meeting_id));
    if (!detail)
        return fail(ErrorCode::NotFound, fmt::format("Meeting '{}' not found", meeting_id));
    return std::move(*detail);
}

std::shared_ptr<speech::AsrPipeline> MeetingRuntimeState::listen(std::string const& meeting_id, int64_t started_at_ms,
    std::shared_ptr<Transcript> const& transcript, std::string& trouble)
{
    speech::PipelineOptions options = m_speech();
    options.started_at_ms = started_at_ms;
    options.may_hear = [this] { return m_rest == Rest::None; };
    options.on_utterance = [transcript](speech::LabeledUtterance said) { transcript->add(std::move(said)); };
    options.on_trouble = [this, meeting_id](std::string const& now) {
        {
            std::lock_guard const lock(m_mutex);
            if (!m_active || m_active->meeting.id != meeting_id)
                return;
            m_active->speech_trouble = now;
        }
        tell();
    };
    auto pipeline = speech::AsrPipeline::start(std::move(options));
    if (pipeline)
        return std::move(*pipeline);
    log::warn(
        TARGET, "Dual audio capture unavailable; continuing in local bullet-note mode: {}", pipeline.error().message);
    if (pipeline.error().code != ErrorCode::NotFound) // the window itself offers a model
        trouble = fmt::format("Nothing can be heard: {}. Your notes are kept.", pipeline.error().message);
    return nullptr;
}

Result<MeetingRecord> MeetingRuntimeState::start(
    std::string_view title, std::optional<std::string> const& calendar_event_id)
{
    storage::Storage& storage = m_daemon.storage();
    VaultId const vault = TRY(m_daemon.open_vault()).id;
    std::string const given(text::trim(title));
    MeetingRecord meeting {.id = "mtg_" + random_uuid(),
        .vault_id = vault.text(),
        .project_id = {},
        .calendar_event_id = calendar_event_id,
        .title = given.empty() ? "Untitled Meeting" : given,
        .started_at_ms = m_daemon.clock().now_ms(),
        .ended_at_ms = {},
        .asr_model = std::string(speech::text_of(m_speech().engine)),
        .user_bullets_md = {},
        .blended_summary_md = {},
        .hlc_timestamp = {},
        .deleted_at_ms = {}};
    Active active {.vault = vault,
        .transcript = std::make_shared<Transcript>(storage, m_daemon.events(), vault, meeting.id),
        .pipeline = {}};
    active.pipeline = listen(meeting.id, meeting.started_at_ms, active.transcript, active.speech_trouble);
    meeting.capture_mode = active.pipeline ? active.pipeline->capture_mode() : "mic_only";
    if (auto const created = storage::create_meeting(storage, meeting); !created)
        return fail(created.error().prefixed("Failed creating meeting record: "));
    TRY(note_unfinished(storage, {vault.text(), meeting.id, meeting.started_at_ms}));
    MeetingRecord stored = TRY(read_meeting(storage, vault, meeting.id)).meeting;
    active.meeting = {stored.id, stored.title, stored.started_at_ms, stored.capture_mode, active.pipeline != nullptr};
    if (active.pipeline)
        active.speech_trouble = active.pipeline->status().trouble;

    std::optional<Active> earlier(std::move(active));
    {
        std::lock_guard const lock(m_mutex);
        earlier->call = m_last_call;
        m_active.swap(earlier);
    }
    tell();
    if (earlier && !earlier->is_ending)
        end_replaced(std::move(*earlier));
    return stored;
}

void MeetingRuntimeState::end_replaced(Active replaced)
{
    m_ending.wait();
    m_ending.start([this, replaced = std::move(replaced), now = m_daemon.clock().now_ms()](std::stop_token const&) {
        if (replaced.pipeline)
            replaced.pipeline->stop();
        (void)replaced.transcript->store_waiting();
        if (auto const ended = finish(replaced.vault, replaced.meeting.id, std::nullopt, now); !ended)
            log::warn(TARGET, "The next start will end a meeting: {}", ended.error().message);
    });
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
    auto const active = running();
    bool const names_none = text::trim(meeting_id).empty();
    if (names_none && !active)
        return fail(ErrorCode::Invalid, "No active meeting to stop");
    if (names_none || (active && active->id == meeting_id))
        return stop_running(notes);

    auto finished = finish(m_daemon.active_vault_id(), meeting_id, notes, m_daemon.clock().now_ms());
    if (finished || finished.error().code != ErrorCode::NotFound)
        return finished;
    // Whoever wants an end of something that isn't there at least isn't listened to any longer.
    std::shared_ptr<speech::AsrPipeline> pipeline;
    {
        std::lock_guard const lock(m_mutex);
        if (m_active) {
            pipeline.swap(m_active->pipeline);
            m_active->meeting.is_heard = false;
        }
    }
    if (pipeline)
        pipeline->stop();
    tell();
    return finished;
}

Result<MeetingDetailPayload> MeetingRuntimeState::stop_running(std::optional<std::string> const& notes)
{
    Active active;
    {
        std::lock_guard const lock(m_mutex);
        if (!m_active || m_active->is_ending)
            return fail(ErrorCode::Busy, "The note of this meeting is being written.");
        m_active->is_ending = true;
        active = *m_active;
    }
    int64_t const ended_at_ms = m_daemon.clock().now_ms();
    if (active.pipeline)
        active.pipeline->stop();
    auto const finished = [&]() -> Result<MeetingDetailPayload> {
        TRY(active.transcript->store_waiting());
        return finish(active.vault, active.meeting.id, notes, ended_at_ms);
    }();
    {
        std::lock_guard const lock(m_mutex);
        bool const is_same = m_active && m_active->meeting.id == active.meeting.id;
        if (is_same && (finished || finished.error().code == ErrorCode::NotFound)) {
            m_active.reset();
        } else if (is_same) {
            m_active->is_ending = false;
            m_active->pipeline.reset();
            m_active->meeting.is_heard = false;
        }
    }
    tell();
    return finished;
}

Result<MeetingDetailPayload> MeetingRuntimeState::finish(
    VaultId const& vault, std::string const& meeting_id, std::optional<std::string> const& notes, int64_t ended_at_ms)
{
    storage::Storage& storage = m_daemon.storage();
    MeetingRecord const meeting = TRY(read_meeting(storage, vault, meeting_id)).meeting;
    ended_at_ms = meeting.ended_at_ms.value_or(ended_at_ms); // one that is over doesn't last longer
    TRY(meetings::synthesize_meeting(
        storage, m_daemon.embedder(), {vault, meeting_id, notes.value_or(meeting.user_bullets_md), {}, ended_at_ms}));
    if (auto const noted = note_finished(storage, meeting_id); !noted)
        log::warn(TARGET, "The next start will end a meeting once more: {}", noted.error().message);
    MeetingDetailPayload detail = TRY(read_meeting(storage, vault, meeting_id));
    m_daemon.events().emit("meeting-synthesized", records::serialize(detail));
    {
        std::lock_guard const lock(m_mutex);
        m_unread.push_back({vault, meeting_id, ended_at_ms});
    }
    read_waiting();
    return detail;
}

// Small models take minutes for a long meeting, and the note is there already.
void MeetingRuntimeState::read_waiting()
{
    m_reading.start([this](std::stop_token const& stop) {
        while (!stop.stop_requested()) {
            std::optional<Unread> next;
            {
                std::lock_guard const lock(m_mutex);
                if (m_unread.empty())
                    return;
                next = m_unread.front();
                m_unread.erase(m_unread.begin());
            }
            auto const done = read(*next, stop);
            if (!done && done.error().code == ErrorCode::Busy) {
                std::lock_guard const lock(m_mutex);
                m_unread.push_back(*next);
            } else if (!done && done.error().code != ErrorCode::Cancelled) {
                log::info(TARGET, "A meeting keeps its first note: {}", done.error().message);
            }
        }
    });
}

Result<void> MeetingRuntimeState::read(Unread const& meeting, std::stop_token const& stop)
{
    storage::Storage& storage = m_daemon.storage();
    auto const settings = TRY(llm::load_llm_settings(storage));
    auto const profile = storage::vault_profile_in_force(storage, meeting.vault);
    (void)m_daemon.llm().prewarm_local_llm(stop); // without a model nobody answers
    MeetingRecord const stored = TRY(read_meeting(storage, meeting.vault, meeting.meeting_id)).meeting;
    bool const was_read = TRY(meetings::read_again(storage, m_daemon.embedder(),
        {meeting.vault, meeting.meeting_id, stored.user_bullets_md, stored.project_id, meeting.ended_at_ms},
        [&](meetings::Conversation const& conversation) {
            return meetings::outcome_by_model(
                {m_daemon.llm(), m_daemon.clock(), settings, profile, llm::user_key(storage, settings)}, conversation,
                meeting.ended_at_ms, stop);
        }));
    if (was_read)
        m_daemon.events().emit(
            "meeting-synthesized", records::serialize(TRY(read_meeting(storage, meeting.vault, meeting.meeting_id))));
    return {};
}

Result<void> MeetingRuntimeState::save_notes(
    std::string const& meeting_id, std::string const& notes, std::optional<std::string> const& title)
{
    bool const has_title = title && !title->empty();
    auto const saved = storage::update_meeting_notes(
        m_daemon.storage(), vault_of(meeting_id), meeting_id, notes, has_title ? title : std::nullopt);
    if (!saved)
        return fail(saved.error().prefixed("Failed saving meeting bullets: "));
    bool is_running = false;
    {
        std::lock_guard const lock(m_mutex);
        is_running = m_active && m_active->meeting.id == meeting_id;
        if (is_running && has_title)
            m_active->meeting.title = *title;
    }
    if (!is_running)
        m_daemon.embed_missing_documents();
    tell();
    return {};
}

Result<uint64_t> MeetingRuntimeState::rename_speaker(
    std::string const& meeting_id, std::string const& speaker_id, std::string_view label)
{
    label = text::trim(label);
    if (label.empty())
        return fail(ErrorCode::Invalid, "Speaker label cannot be empty");
    std::shared_ptr<speech::AsrPipeline> pipeline;
    {
        std::lock_guard const lock(m_mutex);
        if (m_active && m_active->meeting.id == meeting_id)
            pipeline = m_active->pipeline;
    }
    if (pipeline)
        pipeline->rename_speaker(std::string(text::trim(speaker_id)), std::string(label));
    uint64_t const count =
        TRY(storage::rename_speaker_label(m_daemon.storage(), vault_of(meeting_id), meeting_id, speaker_id, label));
    m_daemon.embed_missing_documents();
    return count;
}

std::optional<RunningMeeting> MeetingRuntimeState::running() const
{
    std::lock_guard const lock(m_mutex);
    if (!m_active)
        return std::nullopt;
    RunningMeeting meeting = m_active->meeting;
    bool const was_heard = std::exchange(meeting.is_heard, meeting.is_heard && m_rest == Rest::None);
    meeting.trouble = m_active->transcript->trouble();
    if (meeting.trouble.empty() && was_heard && m_rest == Rest::Paused)
        meeting.trouble = "Vembra is paused. What is said now isn’t written down.";
    else if (meeting.trouble.empty() && was_heard && m_active->was_locked)
        meeting.trouble = "The screen was locked for a while. What was said then isn’t written down.";
    else if (meeting.trouble.empty())
        meeting.trouble = m_active->speech_trouble;
    return meeting;
}

bool MeetingRuntimeState::rest(Rest wanted)
{
    if (m_rest.exchange(wanted) == wanted)
        return false;
    std::lock_guard const lock(m_mutex);
    if (m_active && wanted == Rest::Locked)
        m_active->was_locked = true;
    return true;
}

void MeetingRuntimeState::tell()
{
    std::string const now = records::serialize(running());
    {
        std::lock_guard const lock(m_mutex);
        if (std::exchange(m_told, now) == now)
            return;
    }
    m_daemon.events().emit("running-meeting-changed", now);
}

void MeetingRuntimeState::look_after_running()
{
    constexpr int64_t BETWEEN_NOTES_MS = MINUTE_MS;
    storage::Storage& storage = m_daemon.storage();
    std::optional<Active> active;
    {
        std::lock_guard const lock(m_mutex);
        active = m_active;
    }
    if (!active || active->is_ending)
        return;
    if (active->pipeline)
        active->pipeline->rest(m_rest != Rest::None);
    (void)active->transcript->store_waiting(); // what fails is told below
    auto const stored = storage.read(active->vault, [&](storage::Connection& db, storage::ColumnCipher const& cipher) {
        return storage::get_meeting(db, cipher, active->meeting.id);
    });
    if (stored && !*stored) { // the user has forgotten it
        std::lock_guard const lock(m_mutex);
        if (m_active && m_active->meeting.id == active->meeting.id)
            m_active.reset();
    }
    notice_end_of_call(*active);
    int64_t const now = m_daemon.clock().now_ms();
    if (now - m_noted_at_ms >= BETWEEN_NOTES_MS) {
        m_noted_at_ms = now;
        if (auto const noted = note_unfinished(storage, {active->vault.text(), active->meeting.id, now}); !noted)
            log::warn(TARGET, "Failed to note that a meeting goes on: {}", noted.error().message);
    }
    tell();
}

// Who leaves a call may forget that somebody still listens.
void MeetingRuntimeState::notice_end_of_call(Active const& active)
{
    auto const sound = active.call && !active.meeting.has_call_ended ? platform::sound_use() : std::nullopt;
    if (!sound)
        return;
    auto const programs = collector::sounding_programs(*sound, m_daemon.activity().last_sample());
    if (collector::find_call(programs, active.call, m_daemon.clock().now_ms()))
        return;
    std::lock_guard const lock(m_mutex);
    m_last_call.reset();
    if (m_active && m_active->meeting.id == active.meeting.id)
        m_active->meeting.has_call_ended = true;
}

void MeetingRuntimeState::leave()
{
    constexpr std::chrono::seconds PATIENCE(5);
    std::optional<Active> active;
    {
        std::lock_guard const lock(m_mutex);
        active = m_active;
    }
    if (!active || active->is_ending)
        return;
    (void)note_unfinished(m_daemon.storage(), {active->vault.text(), active->meeting.id, m_daemon.clock().now_ms()});
    if (active->pipeline)
        WorkPool::shared().run([pipeline = active->pipeline] { pipeline->stop(); }).wait_for(PATIENCE);
}

void MeetingRuntimeState::finish_earlier()
{
    if (m_has_finished_earlier)
        return;
    storage::Storage& storage = m_daemon.storage();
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
        if (call && rules::is_privacy_blocked_window(call->app_name, call->suggested_title))
            call.reset();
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

} // namespace vembra::daemon
