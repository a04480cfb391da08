#include "llm/prompt/token_estimate.h"

#include "base/text.h"

#include <algorithm>

namespace vembra::llm {

static bool is_ascii_punctuation(char32_t c)
{
    return c > ' ' && c < 0x7f && !text::is_ascii_letter_or_digit(char(c));
}

size_t estimate_tokens(std::string_view text)
{
    size_t characters = 0, punctuation = 0, words = 0;
    bool in_word = false;
    for (auto const& [character, at, length] : text::characters(text)) {
        bool const is_space = text::is_white_space(character);
        words += !is_space && !in_word;
        in_word = !is_space;
        punctuation += is_ascii_punctuation(character);
        ++characters;
    }
    return std::max((characters + 2) / 3, (punctuation + 1) / 2 + words);
}

std::string truncate_snippet(std::string_view text, size_t most_characters)
{
    std::string_view kept = text::first_chars(text, most_characters);
    if (kept.size() == text.size())
        return std::string(text);
    size_t last_space = 0;
    for (auto const& [character, at, length] : text::characters(kept)) {
        if (text::is_white_space(character))
            last_space = at;
    }
    if (last_space > kept.size() / 2)
        kept = kept.substr(0, last_space);
    return std::string(text::trim_end(kept)) + "...";
}

} // namespace vembra::llm
