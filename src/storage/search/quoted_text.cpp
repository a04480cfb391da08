#include "storage/search/quoted_text.h"

#include "base/text.h"

#include <array>
#include <optional>

namespace vembra::storage {

static char32_t closing_quote(char32_t opening)
{
    switch (opening) {
    case U'\u2018':
        return U'\u2019';
    case U'\u201c':
        return U'\u201d';
    case U'"':
    case U'\'':
    case U'\u2019':
    case U'\u201d':
        return opening;
    default:
        return 0;
    }
}

static bool is_single_quote(char32_t character)
{
    return character == U'\'' || character == U'\u2018' || character == U'\u2019';
}

// An apostrophe stands behind a letter ("it's", "the users' files"): it can't open a phrase, nor close one inside a
// word.
static bool can_open(std::string_view text, text::Character const& mark)
{
    return closing_quote(mark.value)
        && !(is_single_quote(mark.value) && mark.at > 0
            && text::is_letter_or_number(text::character_before(text, mark.at).value));
}

static bool can_close(std::string_view text, text::Character const& mark)
{
    size_t const next = mark.at + mark.length;
    return !(is_single_quote(mark.value) && next < text.size()
        && text::is_letter_or_number(text::character_at(text, next).value));
}

static std::optional<text::Character> find_closing(std::string_view text, size_t from, char32_t closing)
{
    while (from < text.size()) {
        text::Character const character = text::character_at(text, from);
        if (character.value == closing && can_close(text, character))
            return character;
        from += character.length;
    }
    return std::nullopt;
}

QuotedText split_quoted_phrases(std::string_view text)
{
    QuotedText result;
    std::array<bool, 4> is_unclosed {}; // by mark: none follows, so the rest needn't be searched again
    for (size_t at = 0; at < text.size();) {
        text::Character const opening = text::character_at(text, at);
        char32_t const closing = can_open(text, opening) ? closing_quote(opening.value) : 0;
        bool& unclosed = is_unclosed[closing == U'"' ? 0 : closing == U'\'' ? 1 : closing == U'\u2019' ? 2 : 3];
        at += opening.length;
        auto const end = closing && !unclosed ? find_closing(text, at, closing) : std::nullopt;
        if (!end) {
            unclosed |= closing != 0;
            result.rest += text.substr(opening.at, opening.length);
            continue;
        }
        if (std::string_view const phrase = text::trim(text.substr(at, end->at - at)); !phrase.empty())
            result.phrases.emplace_back(phrase);
        at = end->at + end->length;
    }
    return result;
}

std::string query_focus_phrase(std::string_view question)
{
    QuotedText const quoted = split_quoted_phrases(question);
    return quoted.phrases.empty() ? std::string(text::trim_chars(text::trim(question), "\"'")) : quoted.phrases[0];
}

} // namespace vembra::storage
