#include "llm/answer/wanted_words.h"

#include "base/text.h"
#include "rag/query/terms.h"

#include <algorithm>
#include <cmath>

namespace vembra::llm {

namespace {
struct SpokenWords {
    rag::TokenSet tokens;
    rag::TokenSet stems;

    explicit SpokenWords(std::string_view text)
        : tokens(rag::evidence_token_set(text))
        , stems(rag::stems_of(tokens))
    {
    }
    bool has(std::string_view word) const { return rag::term_present(word, tokens, stems); }
};
} // namespace

WantedWords::WantedWords(std::string_view question, Citations const& passages)
{
    std::vector<SpokenWords> spoken;
    for (records::ChatCitation const* passage : passages)
        spoken.emplace_back(passage->title + " " + passage->snippet);
    for (std::string& word : rag::query_content_terms(text::folded(question))) {
        auto const count = double(std::ranges::count_if(spoken, [&](SpokenWords const& one) { return one.has(word); }));
        double const weight = std::log1p((double(spoken.size()) + 0.5) / (count + 0.5));
        m_words.push_back({std::move(word), weight});
        m_weight += weight;
    }
}

WantedWords::Match WantedWords::in(std::string_view text) const
{
    Match match;
    if (m_words.empty())
        return match;
    SpokenWords const spoken(text);
    for (Word const& word : m_words) {
        if (!spoken.has(word.text))
            continue;
        ++match.words;
        match.share += word.weight / m_weight;
    }
    return match;
}

} // namespace vembra::llm
