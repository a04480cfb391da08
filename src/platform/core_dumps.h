#pragma once

namespace vembra::platform {

// What this program has in memory, keys and opened texts among it, is left out when the system writes down a crash.
void keep_memory_out_of_core_dumps();

} // namespace vembra::platform
