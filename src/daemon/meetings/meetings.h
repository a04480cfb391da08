#pragma once

#include "base/result.h"
#include "collector/call.h"
#include "records/meetings.h"
#include "records/vault_id.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vembra::daemon {

class DaemonRuntimeState;

// The meeting that is written down now, as the window shows it.
struct RunningMeeting {
    std::string id;
    std::string title;
    int64_t started_at_ms = 0;
    std::string capture_mode;

    static records::RecordTable const& record();
};

// The user's meetings while they go on: at most one is written down at a time. It stays in the vault where it began,
// whatever vault the user works in meanwhile.
class MeetingRuntimeState {
public:
    explicit MeetingRuntimeState(DaemonRuntimeState& daemon)
        : m_daemon(daemon)
    {
    }

    // One that goes on already stops being written down; its note is written at the next start.
    Result<records::MeetingRecord> start(
        std::string_view title, std::optional<std::string> const& calendar_event_id = std::nullopt);
    // Ends a meeting and writes its note; without an identifier the one that goes on. Without notes those that were
    // saved count.
    Result<records::MeetingDetailPayload> stop(
        std::string const& meeting_id = "", std::optional<std::string> const& notes = std::nullopt);
    Result<void> save_notes(
        std::string const& meeting_id, std::string const& notes, std::optional<std::string> const& title);
    Result<uint64_t> rename_speaker(
        std::string const& meeting_id, std::string const& speaker_id, std::string_view label);
    std::optional<RunningMeeting> running() const;

    // Looks for a call, and tells the window of a new one. Nothing while a meeting is written down, or while nothing
    // may be noted.
    std::optional<collector::DetectedCallPayload> detect_call();
    std::optional<collector::DetectedCallPayload> last_call() const;

    // Now and then: notes that the running meeting goes on, and ends those that a program left open when it was killed.
    void look_after();

private:
    struct Active {
        VaultId vault;
        RunningMeeting meeting;
    };
    VaultId vault_of(std::string const& meeting_id) const;
    void tell() const;
    Result<records::MeetingDetailPayload> finish(
        VaultId const&, std::string const& meeting_id, std::optional<std::string> const& notes, int64_t ended_at_ms);

    DaemonRuntimeState& m_daemon;
    mutable std::mutex m_mutex;
    std::optional<Active> m_active;
    std::optional<collector::DetectedCallPayload> m_last_call;
    std::atomic<bool> m_has_finished_earlier = false;
};

} // namespace vembra::daemon
