#pragma once

#include <cstdint>
#include <string>

namespace vembra::ingestor::extractors {

// The number of a heading or clause. `first` is how the list writes its first one: "1", "a", "A", "i" or "I".
std::string list_number(uint32_t count, char first);

} // namespace vembra::ingestor::extractors
