#include "platform/desktop.h"

#include "platform/linux/x11_desktop.h"

namespace vembra::platform {

std::unique_ptr<Desktop> open_desktop()
{
    return open_x11_desktop();
}

} // namespace vembra::platform
