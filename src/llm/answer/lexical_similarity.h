#pragma once

#include <span>
#include <string_view>
#include <vector>

// How much two texts share their words.
namespace vembra::llm {

using Tokens = std::vector<std::string_view>;
using TokenSpan = std::span<std::string_view const>;

// The words of a text that is in lower case already, with repeats.
Tokens content_tokens(std::string_view lowered);
bool is_stop_word(std::string_view token);

// Of how often each word occurs, from 0 to 1.
double term_frequency_cosine(TokenSpan, TokenSpan);

// The same with the part of a long passage that fits the sentence best.
double windowed_lexical_similarity(Tokens const& sentence, Tokens const& passage);

} // namespace vembra::llm
