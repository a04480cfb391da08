#include "llm/answer/lexical_similarity.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <cmath>

namespace vembra::llm {

namespace {
constexpr std::string_view STOP_WORDS[] = {"a", "an", "the", "and", "or", "but", "in", "on", "at", "to", "for", "of",
    "with", "by", "from", "is", "are", "was", "were", "be", "been", "being", "have", "has", "had", "do", "does", "did",
    "will", "would", "could", "should", "can", "may", "might", "that", "this", "these", "those", "it", "its", "as",
    "into", "if", "not", "no"};
constexpr size_t LONG_PASSAGE = 200;
constexpr size_t WINDOW = 40;
constexpr size_t WINDOW_STEP = 10;

Tokens without_stop_words(Tokens const& tokens)
{
    Tokens kept;
    std::remove_copy_if(tokens.begin(), tokens.end(), std::back_inserter(kept), is_stop_word);
    return kept.empty() ? tokens : kept;
}

using Counts = std::unordered_map<std::string_view, double>;

Counts counts_of(TokenSpan tokens)
{
    Counts counts;
    for (std::string_view token : tokens)
        ++counts[token];
    return counts;
}

double norm(Counts const& counts)
{
    double square = 0;
    for (auto const& [token, count] : counts)
        square += count * count;
    return std::sqrt(square);
}

double term_frequency_cosine(TokenSpan a, TokenSpan b)
{
    Counts const in_a = counts_of(a);
    Counts const in_b = counts_of(b);
    double product = 0;
    for (auto const& [token, count] : in_a) {
        if (auto const other = in_b.find(token); other != in_b.end())
            product += count * other->second;
    }
    return product == 0 ? 0 : std::min(product / (norm(in_a) * norm(in_b)), 1.0);
}
} // namespace

Tokens content_tokens(std::string_view lowered)
{
    return text::alphanumeric_runs(lowered);
}

bool is_stop_word(std::string_view token)
{
    return is_one_of(token, STOP_WORDS);
}

ComparedPassage::ComparedPassage(Tokens const& tokens)
    : m_tokens(tokens)
{
    if (tokens.size() <= LONG_PASSAGE)
        return;
    Tokens const words = without_stop_words(tokens);
    for (size_t from = 0, end = 0; end < words.size(); from += WINDOW_STEP) {
        end = std::min(from + WINDOW, words.size());
        m_norms.push_back(norm(counts_of(TokenSpan(words).subspan(from, end - from))));
    }
    for (size_t at = 0; at < words.size(); ++at)
        m_places[words[at]].push_back(at);
}

double ComparedPassage::similarity(Tokens const& sentence) const
{
    if (sentence.empty() || m_tokens.empty())
        return 0;
    if (m_norms.empty())
        return term_frequency_cosine(sentence, m_tokens);
    Counts const wanted = counts_of(without_stop_words(sentence));
    std::vector<double> products(m_norms.size());
    for (auto const& [word, count] : wanted) {
        auto const places = m_places.find(word);
        if (places == m_places.end())
            continue;
        for (size_t const at : places->second) {
            size_t const first = at < WINDOW ? 0 : (at - WINDOW) / WINDOW_STEP + 1;
            size_t const last = std::min(at / WINDOW_STEP, products.size() - 1);
            for (size_t part = first; part <= last; ++part)
                products[part] += count;
        }
    }
    double const length = norm(wanted);
    double best = 0;
    for (size_t part = 0; part < products.size(); ++part)
        best = std::max(best, products[part] / (m_norms[part] * length));
    return std::min(best, 1.0);
}

} // namespace vembra::llm
