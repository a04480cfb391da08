#include "llm/answer/grounding.h"

#include "base/text.h"
#include "llm/answer/citation_verifier.h"
#include "rag/rank/judge.h"

#include <algorithm>

namespace vembra::llm {

// The layout of an answer claims nothing: headings, the names of sources, rules.
static std::string without_layout(std::string_view answer)
{
    constexpr std::string_view BEGINNINGS[] = {"#", "**[", "*Source file:", "*Grounded offline synthesis"};
    std::vector<std::string_view> lines = text::lines(answer);
    std::erase_if(lines, [&](std::string_view line) { return text::starts_with_any(text::trim(line), BEGINNINGS); });
    return text::join(lines, "\n");
}

Grounding measure_grounding(std::string_view answer, std::span<records::ChatCitation const> citations,
    float evidence_score, rag::EmbedText const& embed)
{
    if (citations.empty()) // fixed words, which claim nothing
        return {.confidence_percent = rag::confidence_percent(evidence_score)};
    std::vector<CitedPassage> passages;
    for (records::ChatCitation const& citation : citations)
        passages.push_back({.chunk_id = citation.chunk_id.value_or(""),
            .artifact_id = citation.artifact_id.value_or(""),
            .document_title = citation.title,
            .file_path = citation.file_path_or_url,
            .text = citation.snippet,
            .byte_start = citation.byte_start.value_or(0),
            .byte_end = citation.byte_end.value_or(0)});
    auto claims = verify_long_citations(without_layout(answer), passages, embed);
    std::erase_if(claims, [](AttributedSentence const& claim) { // rules, and the quotation mark behind a sentence
        return text::alphanumeric_runs(claim.sentence_text).empty();
    });
    auto const grounded = std::ranges::count_if(claims, &AttributedSentence::has_citation);
    // What leads over from one claim to the next has no source either, so the share counts for half only.
    float const share = claims.empty() ? 1 : float(grounded) / float(claims.size());
    return {uint64_t(grounded), claims.size(), rag::confidence_percent(evidence_score * (1 + share) / 2)};
}

} // namespace vembra::llm
