#include "daemon/meetings/transcript.h"

#include "base/log.h"
#include "records/record.h"
#include "speech/pipeline.h"
#include "storage/databases/full_disk.h"
#include "storage/meetings/meetings.h"

namespace vembra::daemon {

using records::MeetingUtteranceRecord;

void Transcript::add(speech::LabeledUtterance said)
{
    {
        std::lock_guard const lock(m_mutex);
        m_waiting.push_back({.id = std::move(said.id),
            .meeting_id = m_meeting_id,
            .vault_id = m_vault.text(),
            .speaker_id = std::move(said.speaker_id),
            .speaker_label = std::move(said.speaker_label),
            .channel = std::move(said.channel),
            .start_offset_ms = said.start_ms,
            .end_offset_ms = said.end_ms,
            .text = std::move(said.text),
            .confidence = said.confidence});
    }
    (void)store_waiting(); // it is tried again
}

Result<void> Transcript::store_waiting()
{
    std::vector<MeetingUtteranceRecord> stored;
    auto const result = store(stored);
    for (MeetingUtteranceRecord const& one : stored)
        m_events.emit("meeting-utterance", records::serialize(one));
    return result;
}

Result<void> Transcript::store(std::vector<MeetingUtteranceRecord>& stored)
{
    std::lock_guard const storing(m_storing);
    while (true) {
        std::optional<MeetingUtteranceRecord> next;
        {
            std::lock_guard const lock(m_mutex);
            if (m_waiting.empty()) {
                m_trouble.clear();
                return {};
            }
            next = m_waiting.front();
        }
        auto kept = storage::store_utterance(m_storage, std::move(*next));
        std::lock_guard const lock(m_mutex);
        if (!kept && kept.error().code != ErrorCode::Locked) {
            if (m_trouble.empty())
                log::warn("daemon_meetings", "What is said waits in memory: {}", kept.error().message);
            m_trouble = storage::takes_no_more(kept.error().code)
                ? "The disk is full. What is said waits in memory until you make some room."
                : "What is said can’t be stored for now. It waits in memory.";
            return fail(std::move(kept).error());
        }
        m_waiting.pop_front();
        if (kept)
            stored.push_back(std::move(*kept));
        else
            m_was_locked = true;
    }
}

std::string Transcript::trouble() const
{
    std::lock_guard const lock(m_mutex);
    if (m_trouble.empty() && m_was_locked)
        return "Your memory was locked for a while. What was said then isn’t written down.";
    return m_trouble;
}

} // namespace vembra::daemon
