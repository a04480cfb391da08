#pragma once

#include <cstdint>
#include <string_view>

namespace vembra::rules {

// How much a word looks like something that was made up to be a secret. The less a text says of it, the more it must.
enum class Looks : uint8_t {
    Other, // a path, a version, a measure, a variable, a mark that stands for a secret
    Word, // "kingfisher"
    Coined, // "hunter22", "sunny-harbour-27", "748213"
    MadeUp, // "Kestrel2026!", "brass4wick"
    Random, // "Xy41Kx9"
};
Looks looks_of(std::string_view word);

// People and programs write names in words. What comes out of a dice changes between small letters, capitals and digits
// at nearly every second character. Digests and numbers of records, which have no letters behind F, don't count.
bool is_random(std::string_view);
// The same for a key, which may also be hexadecimal.
bool is_random_key(std::string_view);

} // namespace vembra::rules
