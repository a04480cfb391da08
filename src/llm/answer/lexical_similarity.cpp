#include "llm/answer/lexical_similarity.h"

#include "base/lists.h"
#include "base/text.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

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
} // namespace

Tokens content_tokens(std::string_view lowered)
{
    return text::alphanumeric_runs(lowered);
}

bool is_stop_word(std::string_view token)
{
    return is_one_of(token, STOP_WORDS);
}

double term_frequency_cosine(TokenSpan a, TokenSpan b)
{
    struct Count {
        double in_a = 0;
        double in_b = 0;
    };
    std::unordered_map<std::string_view, Count> counts;
    for (std::string_view token : a)
        ++counts[token].in_a;
    for (std::string_view token : b)
        ++counts[token].in_b;
    double dot = 0;
    double square_a = 0;
    double square_b = 0;
    for (auto const& [token, count] : counts) {
        dot += count.in_a * count.in_b;
        square_a += count.in_a * count.in_a;
        square_b += count.in_b * count.in_b;
    }
    double const norms = std::sqrt(square_a) * std::sqrt(square_b);
    return norms <= 1e-9 ? 0 : std::clamp(dot / norms, 0.0, 1.0);
}

double windowed_lexical_similarity(Tokens const& sentence, Tokens const& passage)
{
    if (sentence.empty() || passage.empty())
        return 0;
    if (passage.size() <= LONG_PASSAGE)
        return term_frequency_cosine(sentence, passage);
    Tokens const wanted = without_stop_words(sentence);
    Tokens const words = without_stop_words(passage);
    double best = 0;
    for (size_t from = 0;; from += WINDOW_STEP) {
        size_t const length = std::min(WINDOW, words.size() - from);
        best = std::max(best, term_frequency_cosine(wanted, TokenSpan(words).subspan(from, length)));
        if (from + length == words.size())
            return best;
    }
}

} // namespace vembra::llm
