#include "llm/answer/exact_quote.h"

#include "base/text.h"

#include <algorithm>
#include <set>
#include <span>
#include <unordered_set>

namespace vembra::llm {

namespace {
constexpr size_t LONGEST_PHRASE = 8;
constexpr size_t SHORTEST_PHRASE = 3;
constexpr size_t SHORTEST_QUOTE = 24;
constexpr std::string_view SENTENCE_ENDS = "\n.!?";

struct Range {
    size_t begin;
    size_t end;
};

std::string phrase_of(Tokens const& tokens, size_t from, size_t length)
{
    return text::join(std::span(tokens).subspan(from, length), " ");
}

std::vector<Range> find_phrases(Tokens const& tokens, std::string_view lowered)
{
    std::vector<Range> found;
    std::unordered_set<std::string> known; // what repeats itself would be found again in as many places
    for (size_t length = std::min(tokens.size(), LONGEST_PHRASE); length >= SHORTEST_PHRASE && found.empty();
         --length) {
        for (size_t from = 0; from + length <= tokens.size(); ++from) {
            std::string const phrase = phrase_of(tokens, from, length);
            if (!known.insert(phrase).second)
                continue;
            for (size_t at = 0; (at = lowered.find(phrase, at)) != lowered.npos; ++at)
                found.push_back({at, at + phrase.size()});
        }
    }
    if (!found.empty())
        return found;
    for (size_t from = 0; from + 2 <= tokens.size(); ++from) {
        std::string const pair = phrase_of(tokens, from, 2);
        if (size_t const at = lowered.find(pair); at != lowered.npos)
            found.push_back({at, at + pair.size()});
    }
    return found;
}

std::vector<size_t> sentence_ends(std::string_view passage)
{
    std::vector<size_t> ends;
    for (size_t at = 0; (at = passage.find_first_of(SENTENCE_ENDS, at)) != passage.npos; ++at)
        ends.push_back(at);
    return ends;
}

Range widen_to_sentence(Range range, std::string_view passage, std::vector<size_t> const& ends)
{
    auto const before = std::ranges::lower_bound(ends, range.begin);
    auto const after = std::ranges::lower_bound(ends, range.end);
    range.begin = before == ends.begin() ? 0 : *std::prev(before) + 1;
    range.end = after == ends.end() ? passage.size() : *after + 1;
    size_t const length = text::trim(passage.substr(range.begin, range.end - range.begin)).size();
    if (length < SHORTEST_QUOTE) {
        range.end = text::next_char_boundary(passage, range.end + SHORTEST_QUOTE - length);
    }
    return range;
}

double jaccard(std::unordered_set<std::string_view> const& a, std::string_view lowered)
{
    Tokens const tokens = content_tokens(lowered);
    std::unordered_set<std::string_view> const b(tokens.begin(), tokens.end());
    auto const shared = std::count_if(a.begin(), a.end(), [&](std::string_view token) { return b.contains(token); });
    size_t const all = a.size() + b.size() - size_t(shared);
    return all == 0 ? 0 : double(shared) / double(all);
}
} // namespace

std::optional<ExactQuote> find_exact_quote(Tokens const& sentence, std::string_view passage, std::string_view lowered)
{
    if (sentence.empty() || passage.size() < SHORTEST_QUOTE)
        return std::nullopt;
    std::vector<Range> ranges = find_phrases(sentence, lowered);
    if (ranges.empty())
        ranges.push_back({0, passage.size()});

    std::unordered_set<std::string_view> const wanted(sentence.begin(), sentence.end());
    std::optional<ExactQuote> best;
    double best_score = -1;
    std::vector<size_t> const ends = sentence_ends(passage);
    std::set<size_t> seen; // many phrases stand in the same sentence
    for (Range found : ranges) {
        Range const range = widen_to_sentence(found, passage, ends);
        if (!seen.insert(range.begin).second)
            continue;
        size_t const length = range.end - range.begin;
        std::string_view const quote = text::trim(passage.substr(range.begin, length));
        double const score = jaccard(wanted, lowered.substr(range.begin, length));
        if (quote.size() < SHORTEST_QUOTE || score <= best_score)
            continue;
        best = {std::string(quote), range.begin, range.end};
        best_score = score;
    }
    if (best)
        return best;
    size_t const end = text::next_char_boundary(passage, SHORTEST_QUOTE);
    return ExactQuote {std::string(passage.substr(0, end)), 0, end};
}

} // namespace vembra::llm
