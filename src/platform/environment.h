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

} // namespace vembra::platform
