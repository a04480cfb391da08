#include "rag/rank/evidence.h"

#include "base/text.h"

#include <algorithm>
#include <array>

namespace vembra::rag {

PassageEvidence::PassageEvidence(records::ChatCitation const& citation)
    : text(text::folded(text::join(
        std::array<std::string_view, 5> {citation.title, text::file_name(citation.file_path_or_url),
            citation.project_name ? std::string_view(*citation.project_name) : std::string_view(),
            citation.locator_label ? std::string_view(*citation.locator_label) : std::string_view(), citation.snippet},
        " ")))
    , tokens(evidence_token_set(text))
    , stems(stems_of(tokens))
{
}

Evidence::Evidence(std::span<records::ChatCitation const> citations)
{
    for (records::ChatCitation const& citation : citations) {
        PassageEvidence const& passage = passages.emplace_back(citation);
        tokens.insert(passage.tokens.begin(), passage.tokens.end());
        stems.insert(passage.stems.begin(), passage.stems.end());
    }
}

bool Evidence::contains(std::string_view lowered) const
{
    return std::any_of(passages.begin(), passages.end(),
        [&](PassageEvidence const& passage) { return text::contains(passage.text, lowered); });
}

} // namespace vembra::rag
