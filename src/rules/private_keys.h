#pragma once

#include <cstdint>
#include <string>

namespace vembra::rules {

// Replaces private keys in text armour by a mark and returns their number. A key whose end is missing is cut as far as
// its text reaches. `inside_key` says whether the text begins inside a key, and is told whether it ends inside one.
uint32_t cut_private_keys(std::string& text, bool& inside_key);

} // namespace vembra::rules
