#include "rag/rank/excerpt.h"

#include "base/text.h"

#include <algorithm>

namespace vembra::rag {

namespace {
using records::DocumentChunkV2;
using storage::documents::QuestionWord;
using storage::documents::WordPlace;

constexpr size_t LONGEST = 1200; // characters
constexpr size_t LEAST_OWN = 200; // bytes of the passage itself
constexpr size_t LONGEST_LINE_BEFORE = 200; // bytes: an excerpt begins with a line where it can
constexpr double SATURATION = 1.2;

// What a part of the text says about the question, for parts that begin ever later.
class MovingPart {
public:
    MovingPart(std::vector<WordPlace> const& places, std::vector<QuestionWord> const& words)
        : m_places(places)
        , m_words(words)
        , m_counts(words.size())
    {
    }

    double weight_from(size_t begin)
    {
        for (; m_end < m_places.size() && m_places[m_end].at < begin + LONGEST; ++m_end)
            ++m_counts[m_places[m_end].word];
        for (; m_begin < m_end && m_places[m_begin].at < begin; ++m_begin)
            --m_counts[m_places[m_begin].word];
        double weight = 0;
        for (size_t i = 0; i < m_words.size(); ++i)
            weight += m_words[i].weight * m_counts[i] / (m_counts[i] + SATURATION);
        return weight;
    }

private:
    std::vector<WordPlace> const& m_places;
    std::vector<QuestionWord> const& m_words;
    std::vector<double> m_counts;
    size_t m_begin = 0;
    size_t m_end = 0;
};

size_t best_beginning(std::string_view text, size_t own_begin, size_t own_end, std::vector<QuestionWord> const& words)
{
    std::vector<WordPlace> const places = find_words(words, text);
    size_t const least = std::min(own_end - own_begin, LEAST_OWN);
    size_t best = own_begin;
    double most = MovingPart(places, words).weight_from(own_begin);
    MovingPart part(places, words);
    for (WordPlace const& place : places) {
        size_t const earliest = place.at - std::min(place.at, LONGEST_LINE_BEFORE);
        size_t const line_end = text.substr(earliest, place.at - earliest).rfind('\n');
        size_t const begin = line_end == text.npos ? text::char_boundary(text, earliest) : earliest + line_end + 1;
        if (begin + LONGEST < own_begin + least || begin + least > own_end)
            continue;
        if (double const weight = part.weight_from(begin); weight > most) {
            most = weight;
            best = begin;
        }
    }
    return best;
}
} // namespace

std::string excerpt_of(
    std::vector<DocumentChunkV2> const& around, DocumentChunkV2 const& found, VaultReader::Words const& words)
{
    std::string all;
    size_t own_begin = 0;
    size_t own_end = 0;
    for (DocumentChunkV2 const& passage : around) {
        std::string_view const text = text::trim(passage.raw_text);
        if (!all.empty() && !text.empty())
            all += "\n\n";
        if (passage.chunk_index == found.chunk_index) {
            own_begin = all.size();
            own_end = own_begin + text.size();
        }
        all += text;
    }
    if (own_end == 0) {
        all = text::trim(found.raw_text);
        own_end = all.size();
    }
    if (text::char_len(all) <= LONGEST)
        return all;
    std::string_view const text = all;
    size_t const begin = best_beginning(text, own_begin, own_end, words);
    std::string_view const part = text::first_chars(text.substr(begin), LONGEST);
    bool const begins_paragraph = begin == 0 || text.substr(0, begin).ends_with("\n\n");
    return (begins_paragraph ? "" : "...") + std::string(part) + (begin + part.size() < all.size() ? "..." : "");
}

} // namespace vembra::rag
