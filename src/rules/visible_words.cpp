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

} // namespace vembra::rules
