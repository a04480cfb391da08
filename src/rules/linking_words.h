#pragma once

#include <cstdint>
#include <string_view>

namespace vembra::rules {

// What small words say of what stands behind them, in any case and many languages.
enum WordKind : uint16_t {
    NONE = 0,
    SAYS_IS = 1, // the thing itself
    SAYS_STILL = 2, // the same, behind "is" or in its place
    SAYS_OF = 4, // what it opens: "password for the wifi: …"
    IS_ANSWER = 8, // in settings and tables
    SAYS_TRY = 16, // a password
    SAYS_TYPE = 32, // "press 4711"
    GOES_ON = 64, // the sentence does, but not with what is counted: "Use code 729184 to sign in"
    SAYS_THEN = 128, // what is done next: "4711, then the star"
    SAYS_WITH = 256, // "unlocks with 4711"
    AS_BEFORE = 2048, // "it's still 4711", but also "still 4711 lines"
};
uint16_t kind_of_word(std::string_view);

} // namespace vembra::rules
