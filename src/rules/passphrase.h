#pragma once

#include "base/result.h"

#include <string_view>

namespace vembra::rules {

// Whether a new passphrase is hard enough to guess; the error says what it lacks.
Result<void> check_passphrase(std::string_view);

} // namespace vembra::rules
