#pragma once

#include "rules/text_rules.h"

#include <string>
#include <string_view>

namespace vembra::rules {

// Puts marks like "[REDACTED_SSN]" in the place of personal and health data. Strict mode also takes names, dates,
// addresses, telephone numbers and links.
Redacted redact_phi(std::string_view text, bool strict);

// What becomes of it in a text that is kept.
enum class PersonalData {
    Stays, // in what the user keeps on purpose: an address in one's own notes is what one looks for
    NumbersGo, // of persons, and mail addresses; in what was noticed by itself, and in patients' records
    AllGoes, // where the vault's rule is strict
};
Redacted redact_phi(std::string_view text, PersonalData);
// Documents and notes of the user's own, without their secrets.
std::string redact_own_text(std::string_view text, bool strict);

// Secrets first, then personal and health data: what every answer goes through before it leaves.
std::string redact_secrets_and_phi(std::string_view text, bool strict);

// Whether 13 to 19 digits, with blanks and hyphens between them, are the number of a payment card.
bool luhn_card_candidate(std::string_view);

} // namespace vembra::rules
