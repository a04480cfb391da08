#include "base/pause.h"

#include <condition_variable>
#include <mutex>

namespace vembra {

bool pause(std::stop_token const& stop, std::chrono::nanoseconds time)
{
    std::mutex mutex;
    std::condition_variable_any stopped;
    std::unique_lock lock(mutex);
    stopped.wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

} // namespace vembra
