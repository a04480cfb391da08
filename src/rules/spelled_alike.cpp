#include "rules/spelled_alike.h"

#include "base/text.h"

#include <algorithm>

namespace vembra::rules {

namespace {
constexpr std::string_view CYRILLIC[] = {"a", "b", "v", "g", "d", "e", "s", "s", "i", "i", "k", "l", "m", "n", "o", "p",
    "r", "s", "t", "u", "f", "k", "s", "k", "s", "s", "", "i", "", "e", "iu", "ia", "e", "e", "d", "g", "e", "s", "i",
    "i", "i", "l", "n", "k", "k", "i", "u", "d"}; // from а to џ
constexpr std::string_view GREEK[] = {"a", "b", "g", "d", "e", "s", "i", "t", "i", "k", "l", "m", "n", "ks", "o", "p",
    "r", "s", "s", "t", "i", "f", "k", "ps", "o"}; // from α to ω

struct Sound {
    std::string_view letters;
    std::string_view sound;
};
// The first that fits holds.
constexpr Sound LATIN[] = {{"ph", "f"}, {"th", "t"}, {"ch", "k"}, {"ae", "e"}, {"oe", "e"}, {"qu", "k"}, {"q", "k"},
    {"ce", "se"}, {"ci", "si"}, {"cy", "si"}, {"cj", "si"}, {"c", "k"}, {"tia", "sia"}, {"tie", "sie"}, {"tio", "sio"},
    {"tiu", "siu"}, {"x", "ks"}, {"z", "s"}, {"w", "v"}, {"y", "i"}, {"j", "i"}, {"æ", "e"}, {"œ", "e"}, {"ø", "o"},
    {"ß", "s"}, {"ł", "l"}, {"đ", "d"}, {"ð", "d"}, {"ı", "i"}, {"þ", "t"}};

template <size_t SIZE>
std::string_view const* in_alphabet(char32_t c, char32_t first, std::string_view const (&sounds)[SIZE])
{
    return c >= first && c < first + SIZE ? &sounds[c - first] : nullptr;
}
} // namespace

std::string spelled_alike(std::string_view folded)
{
    std::string result;
    result.reserve(folded.size());
    auto const append = [&](std::string_view sound) {
        for (char const c : sound) {
            if (!text::is_ascii_lower(c) || !result.ends_with(c))
                result += c;
        }
    };
    for (size_t at = 0; at < folded.size();) {
        auto const [character, begin, length] = text::character_at(folded, at);
        std::string_view const rest = folded.substr(at);
        at += length;
        auto const* known = in_alphabet(character, U'а', CYRILLIC);
        if (!known)
            known = in_alphabet(character, U'α', GREEK);
        if (known) {
            append(*known);
            continue;
        }
        auto const* const sound =
            std::ranges::find_if(LATIN, [&](Sound const& each) { return rest.starts_with(each.letters); });
        if (sound == std::end(LATIN)) {
            append(rest.substr(0, length));
            continue;
        }
        append(sound->sound);
        at += sound->letters.size() - length;
    }
    return result;
}

} // namespace vembra::rules
