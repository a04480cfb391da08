#pragma once

#include "records/chat.h"

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace vembra::llm {

// What the reader of an answer is told while it is written: one JSON object {"type": …, "data": {…}} for each event, in
// the order in which they stand here. A second `started` of the same message means that its text begins anew, a second
// `retrievalComplete` replaces the sources of the first, and what `complete` says replaces all text before.
class AnswerEvents {
public:
    // Gives false when nobody listens any more. That only ends an answer whose text is still being written.
    using Send = std::function<bool(std::string_view json)>;
    explicit AnswerEvents(Send send)
        : m_send(std::move(send))
    {
    }

    bool started(std::string_view thread_id, std::string_view message_id) const;
    bool retrieval_complete(std::span<records::ChatCitation const>, uint64_t elapsed_ms) const;
    bool token_delta(std::string_view delta) const;
    bool complete(
        std::string_view full_text, uint64_t total_tokens, uint64_t total_ms, records::ChatRetrievalStats const*) const;
    bool error(std::string_view message) const; // nothing follows, and no message was stored

private:
    template <typename WriteMembers> bool send(std::string_view type, WriteMembers const&) const;
    Send m_send;
};

} // namespace vembra::llm
