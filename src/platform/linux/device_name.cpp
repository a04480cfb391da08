#include "platform/device_name.h"

#include "platform/environment.h"

#include <climits>
#include <unistd.h>

namespace vembra::platform {

std::string device_name()
{
    for (char const* variable : {"COMPUTERNAME", "HOSTNAME"}) {
        if (std::string_view const name = environment(variable); !name.empty())
            return text::repaired(name);
    }
    char name[HOST_NAME_MAX + 1] = {};
    return ::gethostname(name, sizeof name - 1) == 0 && *name ? text::repaired(name) : "Local Desktop";
}

} // namespace vembra::platform
