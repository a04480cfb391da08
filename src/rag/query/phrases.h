#pragma once

#include <algorithm>
#include <iterator>
#include <string_view>

// Three ways of finding a phrase in a question. Lower-casing is always that of ASCII.
namespace vembra::rag {

bool is_word_char(char32_t); // a letter, a number or "_"

// Whether the phrase stands in the text as whole words, whatever its case.
bool contains_phrase_bounded(std::string_view text, std::string_view phrase);

template <size_t Size> bool contains_any_phrase_bounded(std::string_view text, std::string_view const (&phrases)[Size])
{
    return std::any_of(std::begin(phrases), std::end(phrases),
        [&](std::string_view phrase) { return contains_phrase_bounded(text, phrase); });
}

// Plain comparison: the caller has lower-cased the text, and a phrase may end in the middle of a word.
template <size_t Size> bool contains_any(std::string_view lowered, std::string_view const (&phrases)[Size])
{
    return std::any_of(std::begin(phrases), std::end(phrases),
        [&](std::string_view phrase) { return lowered.find(phrase) != lowered.npos; });
}

template <size_t Size> bool starts_with_any(std::string_view text, std::string_view const (&prefixes)[Size])
{
    return std::any_of(
        std::begin(prefixes), std::end(prefixes), [&](std::string_view prefix) { return text.starts_with(prefix); });
}

template <size_t Size> bool is_one_of(std::string_view word, std::string_view const (&words)[Size])
{
    return std::find(std::begin(words), std::end(words), word) != std::end(words);
}

} // namespace vembra::rag
