#include "platform/core_dumps.h"

#include <fstream>

namespace vembra::platform {

void keep_memory_out_of_core_dumps()
{
    std::ofstream("/proc/self/coredump_filter") << "0"; // no mapping at all
}

} // namespace vembra::platform
