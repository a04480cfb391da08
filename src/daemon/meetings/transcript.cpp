#include "daemon/meetings/transcript.h"

#include "base/log.h"
#include "base/time.h"
#include "records/compliance_mode.h"
#include "records/record.h"
#include "rules/personal_data.h"
#include "speech/pipeline.h"
#include "storage/databases/full_disk.h"
#include "storage/meetings/meetings.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>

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

// Whoever reads out a long number draws breath in it. What is a secret only together with what the same person said
// just before goes from all of it. Gives what is to be stored, the new utterance last.
std::vector<MeetingUtteranceRecord> Transcript::without_split_secrets(MeetingUtteranceRecord said)
{
    constexpr int64_t LONGEST_BREATH_MS = 10 * SECOND_MS;
    bool const strict =
        keeps_personal_data_strictly(storage::vault_profile_in_force(m_storage, m_vault).compliance_mode);
    said.text = rules::redact_secrets_and_phi(said.text, strict);
    std::vector<MeetingUtteranceRecord> together;
    for (MeetingUtteranceRecord const& one : m_last) {
        if (one.speaker_id == said.speaker_id && said.start_offset_ms - one.end_offset_ms <= LONGEST_BREATH_MS)
            together.push_back(one);
    }
    together.push_back(std::move(said));
    std::string all;
    for (MeetingUtteranceRecord const& one : together)
        all += one.text + " ";
    std::string const safe = rules::redact_secrets_and_phi(all, strict);
    if (safe == all)
        return {std::move(together.back())};

    auto const begin = size_t(std::ranges::mismatch(all, safe).in1 - all.begin());
    size_t same_end = 0;
    while (same_end < std::min(all.size(), safe.size()) - begin
        && all[all.size() - same_end - 1] == safe[safe.size() - same_end - 1])
        ++same_end;
    size_t const end = all.size() - same_end;
    std::string const placeholder = safe.substr(begin, safe.size() - same_end - begin);
    std::vector<MeetingUtteranceRecord> changed;
    size_t at = 0; // of this utterance in all of them
    for (MeetingUtteranceRecord& one : together) {
        size_t const next = at + one.text.size() + 1;
        bool const is_secret = begin < next - 1 && end > at;
        if (is_secret) {
            size_t const from = std::max(begin, at) - at;
            one.text.replace(from, std::min(end, next - 1) - at - from, placeholder);
        }
        if (is_secret || &one == &together.back())
            changed.push_back(std::move(one));
        at = next;
    }
    return changed;
}

Result<void> Transcript::store(std::vector<MeetingUtteranceRecord>& stored)
{
    constexpr size_t MOST_TOGETHER = 8;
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
        Result<void> kept;
        for (MeetingUtteranceRecord& one : without_split_secrets(std::move(*next))) {
            auto now = storage::store_utterance(m_storage, std::move(one));
            if (!now) {
                kept = fail(std::move(now).error());
                break;
            }
            std::erase_if(m_last, [&](MeetingUtteranceRecord const& earlier) { return earlier.id == now->id; });
            m_last.push_back(*now);
            stored.push_back(std::move(*now));
        }
        while (m_last.size() > MOST_TOGETHER)
            m_last.pop_front();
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
        m_was_locked |= !kept;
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
