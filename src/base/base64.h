#pragma once

#include "base/hex.h"

namespace vembra {

// The usual alphabet, with "=" at the end.
std::string base64_encode(ByteView);
std::optional<Bytes> base64_decode(std::string_view); // nothing but that, not even white space

} // namespace vembra
