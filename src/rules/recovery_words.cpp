#include "rules/recovery_words.h"

#include "base/text.h"

namespace vembra::rules {

// Written by cmake/write_recovery_words.py. A bucket's words lie beside each other.
extern uint16_t const RECOVERY_WORD_BUCKETS[];
extern uint32_t const RECOVERY_WORD_DIGESTS[];
extern uint16_t const RECOVERY_WORD_PLACES[];

template <typename Found> static void look_up(std::string_view word, Found const& found)
{
    constexpr size_t SHORTEST = 3;
    constexpr size_t LONGEST = 33;
    constexpr uint64_t BUCKETS = 1 << 14;
    constexpr size_t WORDS_OF_LIST = 2048;
    if (word.size() < SHORTEST || word.size() > LONGEST)
        return;
    uint64_t digest = 0xcbf29ce484222325;
    uint8_t last = 0;
    for (char const c : word) {
        uint8_t byte = uint8_t(text::ascii_lower(c));
        byte += last == 0xc3 && byte < 0x9f ? 0x20 : 0; // "É"
        digest = (digest ^ byte) * 0x100000001b3;
        last = byte;
    }
    size_t const bucket = digest % BUCKETS;
    for (size_t i = RECOVERY_WORD_BUCKETS[bucket]; i < RECOVERY_WORD_BUCKETS[bucket + 1]; ++i) {
        if (RECOVERY_WORD_DIGESTS[i] == uint32_t(digest / BUCKETS))
            found(RECOVERY_WORD_PLACES[i] / WORDS_OF_LIST, RECOVERY_WORD_PLACES[i] % WORDS_OF_LIST);
    }
}

WordLists lists_with(std::string_view word)
{
    WordLists lists = 0;
    look_up(word, [&](size_t list, size_t) { lists |= WordLists(1 << list); });
    return lists;
}

std::optional<uint16_t> place_in_list(std::string_view word, size_t list)
{
    std::optional<uint16_t> result;
    look_up(word, [&](size_t other, size_t place) {
        if (other == list)
            result = uint16_t(place);
    });
    return result;
}

} // namespace vembra::rules
