#pragma once

#include "base/time.h"
#include "records/meetings.h"
#include "rules/meeting_notes.h"

#include <span>

namespace vembra::meetings {

// What is known of a meeting when it ends, without secrets and personal data.
struct Conversation {
    std::string title;
    std::vector<rules::KeyNote> notes; // the user's own
    std::vector<records::MeetingUtteranceRecord> utterances; // in order
};

struct Decision {
    std::string text;
    std::string source; // "Ann @ 03:12"; empty when nobody knows
};
struct ActionItem {
    std::string text;
    std::optional<std::string> owner;
    std::optional<int64_t> due_at_ms;
};

// What a meeting came to.
struct Outcome {
    std::string summary; // in words of its own; empty when nobody wrote one
    std::vector<Decision> decisions;
    std::vector<ActionItem> action_items;
};

// By the words with which people decide and promise.
Outcome outcome_by_words(Conversation const&, int64_t now_ms, TimeZone const&);

// Completes what somebody else has written down of it: where each thing was said, and until when it is due. What nobody
// has said goes.
Outcome grounded(Outcome, Conversation const&, int64_t now_ms, TimeZone const&);

std::vector<std::string> speakers(std::span<records::MeetingUtteranceRecord const>); // each once, in order

// The note that is kept, in Markdown.
std::string write_note(Conversation const&, Outcome const&);

} // namespace vembra::meetings
