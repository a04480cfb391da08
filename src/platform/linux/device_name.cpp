#include "platform/device_name.h"

#include <cstdlib>
#include <unistd.h>

namespace vembra::platform {

std::string device_name()
{
    for (char const* variable : {"COMPUTERNAME", "HOSTNAME"}) {
        if (char const* const name = std::getenv(variable); name && *name)
            return name;
    }
    char name[256] = {};
    if (::gethostname(name, sizeof name - 1) == 0 && *name)
        return name;
    return "Local Desktop";
}

} // namespace vembra::platform
