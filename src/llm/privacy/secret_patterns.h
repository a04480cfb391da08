#pragma once

#include "base/pattern.h"

#include <string>

namespace vembra::llm {

// Credentials as their providers write them. `secrets` keeps what stands before a credential in its first group.
struct SecretPatterns {
    Pattern secrets;
    Pattern jwt;
    Pattern pem;
    Pattern pem_truncated;
};
SecretPatterns const& secret_patterns();

// Puts a mark in the place of each and returns how many there were.
size_t replace_secrets(std::string& text, std::string_view mark);

} // namespace vembra::llm
