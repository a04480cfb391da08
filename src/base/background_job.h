#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>

namespace vembra {

// Work that nobody waits for, one piece at a time, on a thread of the shared pool. Whoever owns this may let the job
// use the owner's other members: declared last, it ends before they do.
class BackgroundJob {
public:
    BackgroundJob() = default;
    ~BackgroundJob() { stop(); }
    BackgroundJob(BackgroundJob const&) = delete;
    BackgroundJob& operator=(BackgroundJob const&) = delete;

    bool start(std::function<void(std::stop_token)> job); // false while the last one still runs
    void stop(); // and waits until the job has heeded it
    void wait();

private:
    std::mutex m_mutex;
    std::condition_variable m_ended;
    std::stop_source m_stop;
    bool m_is_running = false;
};

} // namespace vembra
