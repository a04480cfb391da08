#pragma once

#include <span>
#include <string_view>

// Ways of finding phrases in a question. Lower-casing is always that of ASCII.
namespace vembra::rag {

using Phrases = std::span<std::string_view const>;

bool is_word_char(char32_t); // a letter, a number or "_"
bool is_hyphenated_word_char(char32_t); // "-" too
bool has_inner_capital(std::string_view word); // behind a small letter, as in "parseFile"

// Whether the phrase stands in the text as whole words, whatever its case.
bool contains_phrase_bounded(std::string_view text, std::string_view phrase);
bool contains_any_phrase_bounded(std::string_view text, Phrases phrases);

bool says_versus(std::string_view text); // "vim vs emacs", but not the editor "VS Code"

} // namespace vembra::rag
