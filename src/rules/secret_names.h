#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace vembra::rules {

// What the words say by which texts tell of a secret.
enum class SecretKind : uint8_t {
    Password,
    Pass, // words that mean other things as well
    Secret, // of programs
    Key, // mostly something else
    Signature, // of an address
    Codes, // that open an account again, in groups
    Phrase, // of words that open a wallet again
    Pin,
    Code, // and other words for what opens a door
    Login, // says who signs in, or where
};
// Where a word counts: also within others, also at their end, or only as a whole one, which "db_pw" and "dbPw" have,
// too.
enum class Within : uint8_t { Words, Ends, Names };

struct SecretName {
    std::string_view text; // in small letters
    SecretKind kind;
    Within within;
};
std::span<SecretName const> secret_names();

} // namespace vembra::rules
