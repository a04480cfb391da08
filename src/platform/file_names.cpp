#include "base/text.h"
#include "crypto/hash.h"
#include "platform/files.h"

namespace vembra::platform {

std::string file_safe_component(std::string_view name)
{
    constexpr size_t MOST_CHARS = 48;
    constexpr size_t DIGEST_DIGITS = 8;
    std::string result;
    bool changed = name.size() > MOST_CHARS;
    for (text::Character const character : text::characters(text::first_chars(name, MOST_CHARS))) {
        bool const safe = character.value < 0x80
            && (text::is_ascii_letter_or_digit(char(character.value)) || character.value == '_'
                || character.value == '-');
        result += safe ? char(character.value) : '_';
        changed |= !safe;
    }
    if (result.empty()) {
        result = "default";
        changed = true;
    }
    return changed ? result + "_" + crypto::blake3_hex(bytes_of(name)).substr(0, DIGEST_DIGITS) : result;
}

} // namespace vembra::platform
