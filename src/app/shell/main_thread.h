#pragma once

#include <functional>

namespace vembra::app {

// Windows belong to the main thread. Work from others is queued for it; on the main thread it runs at once.
void run_on_main(std::function<void()>);

} // namespace vembra::app
