#include "rag/query/phrases.h"

#include "base/text.h"

#include <algorithm>

namespace vembra::rag {

bool is_word_char(char32_t c)
{
    return c == '_' || text::is_letter_or_number(c);
}

bool is_hyphenated_word_char(char32_t c)
{
    return c == '-' || is_word_char(c);
}

bool has_inner_capital(std::string_view word)
{
    return std::ranges::adjacent_find(word, [](char a, char b) {
        return text::is_ascii_lower(a) && text::is_ascii_upper(b);
    }) != word.end();
}

bool contains_phrase_bounded(std::string_view text, std::string_view phrase)
{
    phrase = text::trim(phrase);
    if (phrase.empty())
        return false;
    bool const word_first = is_word_char(text::character_at(phrase, 0).value);
    bool const word_last = is_word_char(text::character_before(phrase, phrase.size()).value);
    for (size_t at = 0; (at = text::find_ignoring_ascii_case(text, phrase, at)) != text.npos; ++at) {
        size_t const end = at + phrase.size();
        bool const free_before = at == 0 || !word_first || !is_word_char(text::character_before(text, at).value);
        bool const free_after = end == text.size() || !word_last || !is_word_char(text::character_at(text, end).value);
        if (free_before && free_after)
            return true;
    }
    return false;
}

bool contains_any_phrase_bounded(std::string_view text, Phrases phrases)
{
    return std::any_of(
        phrases.begin(), phrases.end(), [&](std::string_view phrase) { return contains_phrase_bounded(text, phrase); });
}

bool says_versus(std::string_view text)
{
    constexpr std::string_view VERSUS = " vs ";
    for (size_t at = 0; (at = text::find_ignoring_ascii_case(text, VERSUS, at)) != text.npos; ++at) {
        if (!text::starts_with_ignoring_ascii_case(text.substr(at + VERSUS.size()), "code"))
            return true;
    }
    return text::contains_ignoring_ascii_case(text, " vs. ");
}

} // namespace vembra::rag
