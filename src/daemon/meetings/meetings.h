#pragma once

#include "base/background_job.h"
#include "base/result.h"
#include "collector/call.h"
#include "records/meetings.h"
#include "records/vault_id.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vembra::speech {
class AsrPipeline;
struct PipelineOptions;
} // namespace vembra::speech

namespace vembra::daemon {

class DaemonRuntimeState;
class Transcript;

// The meeting that is written down now, as the window shows it.
struct RunningMeeting {
    std::string id;
    std::string title;
    int64_t started_at_ms = 0;
    std::string capture_mode;
    bool is_heard = false; // otherwise only the user's notes are kept
    std::string trouble; // what the user should know; empty when all is well
    bool has_call_ended = false; // and the meeting goes on

    static records::RecordTable const& record();
};

// The user's meetings while they go on: at most one is written down at a time. It stays in the vault where it began,
// whatever vault the user works in meanwhile.
class MeetingRuntimeState {
public:
    explicit MeetingRuntimeState(DaemonRuntimeState&);
    ~MeetingRuntimeState();

    // One that goes on already ends, and gets its note soon. Without a model or without sound only the user's notes are
    // kept.
    Result<records::MeetingRecord> start(
        std::string_view title, std::optional<std::string> const& calendar_event_id = std::nullopt);
    // Ends a meeting and writes its note; without an identifier the one that goes on. Without notes those that were
    // saved count. When it fails, the meeting can be ended again.
    Result<records::MeetingDetailPayload> stop(
        std::string const& meeting_id = "", std::optional<std::string> const& notes = std::nullopt);
    Result<void> save_notes(
        std::string const& meeting_id, std::string const& notes, std::optional<std::string> const& title);
    Result<uint64_t> rename_speaker(
        std::string const& meeting_id, std::string const& speaker_id, std::string_view label);
    std::optional<RunningMeeting> running() const;
    // The vault that the user works in, unless it is the running meeting.
    VaultId vault_of(std::string const& meeting_id) const;

    // Looks for a call, and tells the window of a new one. Nothing while a meeting is written down, or while nothing
    // may be noted.
    std::optional<collector::DetectedCallPayload> detect_call();
    std::optional<collector::DetectedCallPayload> last_call() const;

    enum class Rest { None, Paused, Locked };
    // Nothing is heard of the running meeting while the user wants nothing noted or nobody sits at the machine. Gives
    // whether that is new; then look_after_running() frees the microphone or takes it again.
    bool rest(Rest);
    void look_after_running(); // every few seconds
    void leave(); // the program ends; the next start writes the note of the running one
    // Now and then: ends meetings that a program left open when it was killed.
    void finish_earlier();

    void
    wait_for_notes() // until all notes are written that nobody waits for, and a language model has read what it could
    {
        m_ending.wait();
        m_reading.wait();
    }

    // Where sound and models come from, when they aren't this machine's own.
    void use_speech(std::function<speech::PipelineOptions()> options) { m_speech = std::move(options); }

private:
    struct Active {
        VaultId vault;
        RunningMeeting meeting;
        std::shared_ptr<Transcript> transcript;
        std::shared_ptr<speech::AsrPipeline> pipeline; // none where only notes are kept
        std::string speech_trouble;
        std::optional<collector::DetectedCallPayload> call; // that it is about
        bool was_locked = false;
        bool is_ending = false;
    };
    struct Unread { // by a language model
        VaultId vault;
        std::string meeting_id;
        int64_t ended_at_ms = 0;
    };
    std::shared_ptr<speech::AsrPipeline> listen(
        std::string const& meeting_id, int64_t started_at_ms, std::shared_ptr<Transcript> const&, std::string& trouble);
    void end_replaced(Active);
    void tell();
    void notice_end_of_call(Active const&);
    Result<records::MeetingDetailPayload> stop_running(std::optional<std::string> const& notes);
    Result<records::MeetingDetailPayload> finish(
        VaultId const&, std::string const& meeting_id, std::optional<std::string> const& notes, int64_t ended_at_ms);
    Result<void> read(Unread const&, std::stop_token const&);
    void read_waiting();

    DaemonRuntimeState& m_daemon;
    std::function<speech::PipelineOptions()> m_speech;
    mutable std::mutex m_mutex;
    std::optional<Active> m_active;
    std::string m_told; // of the running one
    std::optional<collector::DetectedCallPayload> m_last_call;
    std::vector<Unread> m_unread;
    std::atomic<int64_t> m_noted_at_ms = 0; // that the running one goes on
    std::atomic<bool> m_has_finished_earlier = false;
    std::atomic<Rest> m_rest = Rest::None;
    BackgroundJob m_reading;
    BackgroundJob m_ending; // one that another took the place of
};

} // namespace vembra::daemon
