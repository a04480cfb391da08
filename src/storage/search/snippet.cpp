#include "storage/search/snippet.h"

#include "base/lists.h"
#include "base/text.h"
#include "storage/search/query_terms.h"
#include "storage/search/quoted_text.h"

#include <algorithm>

namespace vembra::storage::documents {

static constexpr size_t WINDOW_CHARACTERS = 420;
static constexpr size_t CHARACTERS_BEFORE_MATCH = 105;
static constexpr size_t MOST_MARKS = 16;

static void add_once(std::vector<std::string>& list, std::string text, size_t fewest_characters = 2)
{
    if (text::char_len(text) >= fewest_characters)
        add_new(list, std::move(text));
}

Highlighter::Highlighter(std::string_view question)
{
    QuotedText const quoted = split_quoted_phrases(question);
    for (std::string const& phrase : quoted.phrases) {
        if (m_phrases.size() < MOST_NAMES)
            add_once(m_phrases, text::ascii_lower(phrase));
    }
    m_needles = m_phrases;
    for (std::string_view word : text::words(quoted.rest)) {
        std::string_view const piece = text::trim_chars(word, "!\"'(),:;?[]{}");
        if (piece.find_first_of("_-.") != piece.npos && m_needles.size() < MOST_NAMES)
            add_once(m_needles, text::ascii_lower(piece));
    }
    m_keywords = query_keywords(quoted.rest);
    for (std::string const& keyword : m_keywords) {
        add_once(m_needles, keyword);
        if (std::string stem = stem_word(keyword); stem != keyword)
            add_once(m_stems, std::move(stem), 4);
    }
}

static size_t first_match(std::string_view text, std::vector<std::string> const& terms)
{
    size_t first = text.npos;
    for (std::string const& term : terms)
        first = std::min(first, text.substr(0, first).find(term));
    return first;
}

// The part of a long text that holds the match, with some text before it.
static std::string_view window_around(std::string_view text, size_t match)
{
    size_t const length = text::char_len(text);
    if (length <= WINDOW_CHARACTERS)
        return text;
    size_t const before = match == text.npos ? 0 : text::char_len(text.substr(0, match));
    size_t const start = std::min(length - WINDOW_CHARACTERS, before - std::min(before, CHARACTERS_BEFORE_MATCH));
    std::string_view window = text.substr(text::first_chars(text, start).size());
    window = text::first_chars(window, WINDOW_CHARACTERS);
    if (start == 0)
        return window;
    for (auto const& [value, at, size] : text::characters(window)) {
        if (at > 20)
            break;
        if (text::is_white_space(value))
            return window.substr(at + size); // begin with a whole word
    }
    return window;
}

std::vector<std::string> Highlighter::marked_terms(std::string_view lower_window) const
{
    std::vector<std::string> marked;
    auto const add = [&](std::vector<std::string> const& terms) {
        for (std::string const& term : terms) {
            if (term.size() >= 2 && text::contains(lower_window, term))
                add_once(marked, term, 0);
        }
    };
    add(m_keywords);
    add(m_phrases);
    if (marked.empty())
        add(m_needles);
    if (marked.empty())
        add(m_stems);
    return marked;
}

struct Mark {
    size_t start;
    size_t end;
};

static std::vector<Mark> find_marks(std::string_view lower_window, std::vector<std::string> const& terms)
{
    std::vector<Mark> marks;
    for (std::string const& term : terms) {
        for (size_t at = 0; (at = lower_window.find(term, at)) != lower_window.npos; ++at) {
            marks.push_back({at, at + term.size()});
            if (marks.size() >= MOST_MARKS)
                break;
        }
    }
    std::ranges::sort(
        marks, [](Mark const& a, Mark const& b) { return a.start != b.start ? a.start < b.start : a.end > b.end; });
    return marks;
}

std::string Highlighter::snippet(std::string_view passage) const
{
    std::string_view const text = text::trim(passage);
    std::string const lower = text::ascii_lower(text);
    size_t match = first_match(lower, m_needles);
    if (match == lower.npos)
        match = first_match(lower, m_stems);
    std::string_view const window = window_around(text, match);
    size_t const offset = size_t(window.data() - text.data());
    std::string_view const lower_window = std::string_view(lower).substr(offset, window.size());

    std::string result;
    result.reserve(window.size() + 32);
    if (offset > 0)
        result += "...";
    size_t written = 0;
    for (auto const& [start, end] : find_marks(lower_window, marked_terms(lower_window))) {
        if (start < written)
            continue;
        result.append(window.substr(written, start - written)).append("<b>");
        result.append(window.substr(start, end - start)).append("</b>");
        written = end;
    }
    result += window.substr(written);
    if (offset + window.size() < text.size())
        result += "...";
    return result;
}

std::string build_highlighted_snippet(std::string_view passage, std::string_view question)
{
    return Highlighter(question).snippet(passage);
}

} // namespace vembra::storage::documents
