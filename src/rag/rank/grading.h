#pragma once

#include "base/time.h"
#include "rag/candidate.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vembra::rag {

enum class CragVerdict : uint8_t { Correct, Ambiguous, Incorrect };
std::string_view name_of(CragVerdict); // "Correct"

// How far the passages found answer the question.
struct CragEvaluation {
    std::optional<std::string> note; // for whoever writes the answer
    double max_raw_score = 0;
    uint64_t distinct_sources = 0;
    float score = 0; // 0 to 1
    bool hard_fail = false;
    CragVerdict verdict = CragVerdict::Incorrect;
};
uint8_t confidence_percent(float score);

// Ranks alone don't tell: a list can rank well and never speak of the ticket, file or date asked for. Refuses at once
// when the question tries to override the assistant's instructions or asks for keys that were cut out. `scores` are
// those of the citations, in their order, or empty.
CragEvaluation evaluate_crag(std::string_view question, std::span<records::ChatCitation const> citations,
    std::span<TdRrfScoreDetail const> scores, int64_t now_ms, TimeZone const& zone);

// The reply when the evidence is too weak for an answer. `related` are names of files or projects to offer instead.
std::string compose_low_evidence_reply(
    std::string_view question, CragEvaluation const&, std::span<std::string const> related);

} // namespace vembra::rag
