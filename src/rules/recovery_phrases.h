#pragma once

#include <cstdint>
#include <string>

namespace vembra::rules {

// Replaces the words that open a wallet or a vault, by a mark for each phrase, and returns their number.
uint32_t cut_recovery_phrases(std::string& text);

} // namespace vembra::rules
