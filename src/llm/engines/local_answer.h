#pragma once

#include "llm/engines/model_request.h"

namespace vembra::llm {

// An answer on its way from a model to its reader. Small models repeat themselves, run on, and claim to know nothing
// although passages are there. This ends all three, and an answer that begins with such a claim is never seen.
class LocalAnswer {
public:
    struct Limits {
        std::optional<uint32_t> token_cap;
        bool is_grounded = false; // passages are there, so it has something to say
    };
    LocalAnswer(EmitText emit, Limits limits)
        : m_emit(std::move(emit))
        , m_limits(limits)
        , m_watches_beginning(limits.is_grounded)
    {
    }

    // False when the answer is complete.
    Result<bool> take(std::string_view delta);
    Result<void> finish(); // releases what is still held back

    bool is_refusal() const { return m_is_refusal; } // what was seen of it should be taken back
    std::string const& text() const { return m_text; } // without what was repeated

private:
    Result<void> release(std::string_view delta);
    Result<void> show_beginning();

    EmitText m_emit;
    Limits m_limits;
    std::string m_text;
    std::string m_beginning;
    size_t m_shown = 0; // of the beginning
    bool m_watches_beginning;
    bool m_is_refusal = false;
};

// Where the second occurrence of an ending begins that occurs three times.
std::optional<size_t> repetition_cut(std::string_view text);
bool exceeds_token_cap(std::string_view text, uint32_t token_cap);
bool is_false_refusal(std::string_view text); // it claims to have no access, and cites nothing
bool has_citation_marker(std::string_view text); // "[1]" to "[20]"

} // namespace vembra::llm
