#pragma once

#include "base/events.h"
#include "base/result.h"
#include "records/meetings.h"
#include "records/vault_id.h"

#include <deque>
#include <mutex>

namespace vembra::speech {
struct LabeledUtterance;
}
namespace vembra::storage {
class Storage;
}

namespace vembra::daemon {

// Stores what is said in one meeting, and shows it. While the disk is full it waits in memory, so that nothing is lost
// that was said. Of what is said while the vault is locked nothing stays.
class Transcript {
public:
    Transcript(storage::Storage& storage, EventSink& events, VaultId vault, std::string meeting_id)
        : m_storage(storage)
        , m_events(events)
        , m_vault(std::move(vault))
        , m_meeting_id(std::move(meeting_id))
    {
    }

    void add(speech::LabeledUtterance);
    Result<void> store_waiting(); // an error while something can't be stored
    std::string trouble() const; // what the user should know of it; empty when all is well

private:
    Result<void> store(std::vector<records::MeetingUtteranceRecord>& stored);
    std::vector<records::MeetingUtteranceRecord> without_split_secrets(records::MeetingUtteranceRecord);

    storage::Storage& m_storage;
    EventSink& m_events;
    VaultId const m_vault;
    std::string const m_meeting_id;
    std::mutex m_storing; // so that all stays in order; also for what was stored last
    std::deque<records::MeetingUtteranceRecord> m_last;
    mutable std::mutex m_mutex; // for what follows
    std::deque<records::MeetingUtteranceRecord> m_waiting;
    bool m_was_locked = false;
    std::string m_trouble;
};

} // namespace vembra::daemon
