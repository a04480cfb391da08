#include "storage/search/excerpts.h"

#include "base/text.h"

#include <algorithm>

namespace vembra::storage {

namespace {
constexpr double SATURATION = 1.2;
constexpr double SHOWN_SHARE = 0.8; // of a passage that needn't be shown again

// What a part of the text says about the question, for parts that begin and end ever later.
class MovingPart {
public:
    MovingPart(std::span<WordPlace const> places, std::span<QuestionWord const> words)
        : m_places(places)
        , m_words(words)
        , m_counts(words.size())
    {
    }
    double weight(size_t begin, size_t end)
    {
        for (; m_end < m_places.size() && m_places[m_end].at < end; ++m_end)
            ++m_counts[m_places[m_end].word];
        for (; m_begin < m_end && m_places[m_begin].at < begin; ++m_begin)
            --m_counts[m_places[m_begin].word];
        double weight = 0;
        for (size_t i = 0; i < m_words.size(); ++i)
            weight += m_words[i].weight * m_counts[i] / (m_counts[i] + SATURATION);
        return weight;
    }

private:
    std::span<WordPlace const> m_places;
    std::span<QuestionWord const> m_words;
    std::vector<double> m_counts;
    size_t m_begin = 0;
    size_t m_end = 0;
};

// Whether a line ends where its text does, and not where the page was full.
bool ends_there(std::string_view line)
{
    constexpr size_t SHORT = 50;
    return line.empty() || line.size() < SHORT || text::contains(".!?:;|{}>", line.back());
}

// Where a line or a sentence begins, or a word where those are long.
std::vector<size_t> beginnings(std::string_view text)
{
    constexpr size_t LONG = 400;
    std::vector<size_t> places {0};
    size_t line_begin = 0;
    for (size_t at = 1; at < text.size(); ++at) {
        bool const begins_sentence = at > 1 && text[at - 1] == ' ' && text::contains(".!?", text[at - 2]);
        bool const is_due = text[at - 1] <= ' ' && at - places.back() > LONG;
        bool const begins_line = text[at - 1] == '\n' && ends_there(text.substr(line_begin, at - 1 - line_begin));
        if (begins_line || begins_sentence || is_due)
            places.push_back(at);
        if (text[at - 1] == '\n')
            line_begin = at;
    }
    return places;
}

struct Span {
    size_t begin;
    size_t end;
};

size_t end_after(std::string_view text, size_t begin, size_t characters)
{
    return begin + text::first_chars(text.substr(begin), characters).size();
}

// The part that says most. Of equal ones it is the one in the middle, because an answer stands before the question's
// words or behind them. It holds the whole passage where there is room, or else lies within it.
Span best_part(std::string_view text, Span own, size_t characters, std::span<QuestionWord const> words)
{
    std::vector<WordPlace> const places = find_words(words, text);
    bool const fits = end_after(text, own.begin, characters) >= own.end;
    std::vector<Span> best; // one behind the other
    double most = 0;
    bool goes_on = false;
    MovingPart part(places, words);
    for (size_t const begin : beginnings(text)) {
        size_t const end = end_after(text, begin, characters);
        bool const is_possible = fits ? begin <= own.begin && end >= own.end : begin >= own.begin && begin < own.end;
        double const weight = is_possible ? part.weight(begin, end) : 0;
        if (weight > most) {
            most = weight;
            best.clear();
            goes_on = true;
        }
        goes_on = goes_on && weight == most;
        if (goes_on)
            best.push_back({begin, end});
    }
    return best.empty() ? Span {own.begin, end_after(text, own.begin, characters)} : best[best.size() / 2];
}

// Ends with a whole line or sentence where that costs little.
size_t tidy_end(std::string_view text, Span part, size_t own_end)
{
    if (part.end == text.size())
        return part.end;
    size_t const least = std::max(part.begin + (part.end - part.begin) * 2 / 3, std::min(own_end, part.end));
    for (size_t at = part.end; at > least; --at) {
        if (text[at - 1] == '\n' || (text::contains(".!?", text[at - 1]) && (at == text.size() || text[at] <= ' ')))
            return at;
    }
    return part.end;
}
} // namespace

bool Excerpts::was_shown(std::string_view passage) const
{
    size_t all = 0;
    size_t shown = 0;
    for (std::string_view line : text::lines(passage)) {
        line = text::trim(line);
        all += line.size();
        shown += text::contains(m_shown, line) ? line.size() : 0;
    }
    return all > 0 && double(shown) >= SHOWN_SHARE * double(all);
}

std::optional<std::string> Excerpts::next(
    std::string_view passage, uint64_t index, std::span<records::DocumentChunkV2 const> around)
{
    passage = text::trim(passage);
    if (was_shown(passage))
        return std::nullopt;
    if (std::ranges::find(around, index, &records::DocumentChunkV2::chunk_index) == around.end())
        around = {};
    std::string all;
    Span own {0, passage.size()};
    for (records::DocumentChunkV2 const& neighbour : around) {
        std::string_view const text = neighbour.chunk_index == index ? passage : text::trim(neighbour.raw_text);
        if (!all.empty() && !text.empty())
            all += "\n\n";
        if (neighbour.chunk_index == index)
            own = {all.size(), all.size() + text.size()};
        all += text;
    }
    if (around.empty())
        all = passage;
    Span part {0, all.size()};
    if (text::char_len(all) > m_characters)
        part = best_part(all, own, m_characters, m_words);
    part.end = tidy_end(all, part, own.end);
    std::string excerpt(text::trim(std::string_view(all).substr(part.begin, part.end - part.begin)));
    m_shown += excerpt + "\n";
    bool const begins_paragraph = part.begin == 0 || all[part.begin - 1] == '\n';
    return (begins_paragraph ? "" : "...") + excerpt + (part.end < own.end ? "..." : "");
}

std::string mark_words(std::span<QuestionWord const> words, std::string_view text)
{
    std::string marked;
    size_t written = 0;
    for (WordPlace const& place : find_words(words, text)) {
        if (place.at < written)
            continue;
        marked.append(text.substr(written, place.at - written)).append("<b>");
        marked.append(text.substr(place.at, place.length)).append("</b>");
        written = place.at + place.length;
    }
    return marked.append(text.substr(written));
}

} // namespace vembra::storage
