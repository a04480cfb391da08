#include "rules/visible_words.h"

#include "base/text.h"
#include "rules/window_text.h"

#include <algorithm>
#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

namespace vembra::rules {

static std::string in_one_width(std::string_view text) // "ＢＡＮＫ", "ﬁnance", "Straße"
{
    UErrorCode error = U_ZERO_ERROR;
    static icu::Normalizer2 const* const folder = icu::Normalizer2::getNFKCCasefoldInstance(error);
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    if (folder)
        folder->normalizeUTF8(0, {text.data(), int32_t(text.size())}, sink, nullptr, error);
    return folder && U_SUCCESS(error) ? result : std::string(text);
}

std::string visible_words(std::string_view text)
{
    static constexpr text::CharacterRange JOINTS[] = {{' ', ' '}, {'-', '-'}, {'_', '_'}, {0x2010, 0x2011}};
    // Where a mark makes another letter, as from "か" to "が".
    static constexpr text::CharacterRange KEEP_MARKS[] = {{0x900, 0x1dff}, {0x2000, 0x10ffff}};
    static constexpr std::pair<char32_t, std::string_view> ALSO_WRITTEN[] = {{U'ı', "i"}, {U'ł', "l"}, {U'ø', "o"},
        {U'đ', "d"}, {U'æ', "ae"}, {U'œ', "oe"}, {U'‘', "'"}, {U'’', "'"}, {U'ʼ', "'"}};
    if (text.empty())
        return {};
    std::string const folded =
        text::is_ascii(text) ? text::ascii_lower(text) : in_one_width(strip_invisible_characters(text));
    std::string words;
    for (auto const& [character, at, length] : text::characters(folded)) {
        auto const* const other =
            std::ranges::find(ALSO_WRITTEN, character, &std::pair<char32_t, std::string_view>::first);
        if (other != std::end(ALSO_WRITTEN))
            words += other->second;
        else if (text::is_in_any(character, JOINTS))
            words += ' ';
        else if (text::is_in_any(character, KEEP_MARKS))
            text::append(words, character);
        else
            text::append_folded(words, character);
    }
    return words;
}

static std::string_view without_article(std::string_view word)
{
    struct Article {
        std::string_view joined; // "and", "in" and such before it
        std::string_view text;
    };
    static constexpr Article ARTICLES[] = {{"ושכ", "ה"}, {"وفبك", "ال"}};
    constexpr size_t SHORTEST = 3; // else it belongs to the word
    for (auto const& [joined, article] : ARTICLES) {
        std::string_view rest = word;
        if (std::string_view const first = text::first_chars(word, 1); text::contains(joined, first))
            rest.remove_prefix(first.size());
        if (rest.starts_with(article) && text::char_len(rest.substr(article.size())) >= SHORTEST)
            return rest.substr(article.size());
    }
    return word;
}

std::string without_articles(std::string_view visible_words)
{
    std::string result;
    char const* copied = visible_words.data();
    for (std::string_view const word : text::runs_of(visible_words, text::is_letter)) {
        result.append(copied, word.data()).append(without_article(word));
        copied = word.data() + word.size();
    }
    return result.append(copied, visible_words.data() + visible_words.size());
}

} // namespace vembra::rules
