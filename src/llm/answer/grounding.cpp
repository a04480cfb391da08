#include "llm/answer/grounding.h"

#include "base/text.h"
#include "llm/answer/citation_verifier.h"

#include <algorithm>
#include <cmath>

namespace vembra::llm {

// The layout of an answer claims nothing: headings, the names of sources, rules.
static std::string without_layout(std::string_view answer)
{
    constexpr std::string_view BEGINNINGS[] = {"#", "---"};
    std::vector<std::string_view> lines = text::lines(answer);
    std::erase_if(lines, [&](std::string_view line) { return text::starts_with_any(text::trim(line), BEGINNINGS); });
    return text::join(lines, "\n");
}

Grounding measure_grounding(
    std::string_view answer, std::span<records::ChatCitation const> citations, rag::EmbedText const& embed)
{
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
    double const share = claims.empty() ? 0 : double(grounded) / double(claims.size());
    return {uint64_t(grounded), claims.size(), uint8_t(std::lround(share * 100))};
}

} // namespace vembra::llm
