#pragma once

#include <string>

namespace vembra::platform {

std::string device_name(); // as its owner knows it

} // namespace vembra::platform
