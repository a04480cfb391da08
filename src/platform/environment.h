#pragma once

#include "base/text.h"

#include <cstdlib>
#include <string_view>

namespace vembra::platform {

// What a variable of the environment says, without white space around it; empty when it isn't set.
inline std::string_view environment(char const* variable)
{
    char const* value = std::getenv(variable);
    return text::trim(value ? value : "");
}

// Whoever runs this machine wants it to reach nobody outside.
inline bool is_air_gapped()
{
    char const* value = std::getenv("VEMBRA_OFFLINE_VPC_MODE");
    return value && std::string_view(value) == "1";
}

} // namespace vembra::platform
