#pragma once

#include "platform/desktop.h"

namespace vembra::platform {

// Wayland tells no program about the windows of others. Programs that describe their windows for people who can't see
// the screen also tell which one is active; without them there is no window.
std::unique_ptr<Desktop> open_wayland_desktop();

} // namespace vembra::platform
