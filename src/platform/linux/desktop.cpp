#include "platform/desktop.h"

#include "platform/linux/wayland_desktop.h"
#include "platform/linux/x11_desktop.h"

#include <cstdlib>

namespace vembra::platform {

std::unique_ptr<Desktop> open_desktop()
{
    char const* const wayland = std::getenv("WAYLAND_DISPLAY");
    return wayland && *wayland ? open_wayland_desktop() : open_x11_desktop();
}

} // namespace vembra::platform
