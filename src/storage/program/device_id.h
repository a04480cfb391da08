#pragma once

#include "base/result.h"

#include <string>

namespace vembra::storage {

class Storage;

// The name of this installation among the user's devices. It is made once and kept.
Result<std::string> get_or_create_device_id(Storage&);

} // namespace vembra::storage
