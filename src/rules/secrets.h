#pragma once

#include "rules/text_rules.h"

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

namespace vembra::rules {

// What the privacy report counts, since the program's start: secrets replaced, and captures dropped as private.
extern std::atomic<uint64_t> REDACTED_TOKENS_TOTAL;
extern std::atomic<uint64_t> BLOCKED_EVENTS_TOTAL;

// Puts marks in the place of private keys, recovery phrases, access tokens, and passwords and codes wherever they are
// told: in command lines, addresses, settings, source text and sentences. Every text that is kept goes through this
// before it goes anywhere else.
std::string redact_secrets(std::string_view text);
Redacted redact_secrets_counted(std::string_view text);

// The same for a text that comes in pieces, in their order: a private key that begins in one piece is also cut from
// the pieces it goes on in.
class PieceRedactor {
public:
    Redacted redact(std::string_view piece);

private:
    bool m_in_private_key = false;
};

} // namespace vembra::rules
