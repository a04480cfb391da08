#pragma once

#include "base/time.h"

#include <string>

namespace vembra {

std::string date_text(CivilTime const&); // "2026-03-04"
std::string minute_text(CivilTime const&); // "2026-03-04 09:30"

} // namespace vembra
