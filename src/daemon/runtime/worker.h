#pragma once

#include "base/result.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <stop_token>
#include <thread>

namespace vembra::daemon {

// Does beside the ticks what must not hold them up, one job after the other. A job that fails is tried three times,
// with growing pauses; then it is dropped, so that one bad window never holds up the rest.
class DaemonWorker {
public:
    using Job = std::function<Result<void>()>;
    DaemonWorker() = default;
    ~DaemonWorker(); // drops what waits, and waits for the job at hand
    DaemonWorker(DaemonWorker const&) = delete;
    DaemonWorker& operator=(DaemonWorker const&) = delete;

    bool add(Job); // false when too much waits already
    void wait(); // until everything is done

private:
    void work(std::stop_token const&);
    void run(Job const&, std::stop_token const&);

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::deque<Job> m_jobs;
    bool m_is_busy = false;
    std::jthread m_thread; // from the first job on
};

} // namespace vembra::daemon
