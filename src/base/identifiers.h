#pragma once

#include <string>

namespace vembra {

std::string random_uuid(); // version 4, hyphenated, lower case

} // namespace vembra
