#include "base/background_job.h"

#include "base/work_pool.h"

#include <memory>

namespace vembra {

bool BackgroundJob::start(std::function<void(std::stop_token)> job)
{
    std::lock_guard const lock(m_mutex);
    if (m_is_running)
        return false;
    m_stop = {};
    WorkPool::shared().post([this, job = std::move(job), stop = m_stop.get_token()] {
        // Runs also when the job throws.
        std::shared_ptr<void> const end(nullptr, [this](void*) {
            std::lock_guard const lock(m_mutex);
            m_is_running = false;
            m_ended.notify_all();
        });
        job(stop);
    });
    m_is_running = true; // not before, because the machine may give no thread; the job's end waits for this lock
    return true;
}

void BackgroundJob::stop()
{
    std::unique_lock lock(m_mutex);
    m_stop.request_stop();
    m_ended.wait(lock, [this] { return !m_is_running; });
}

void BackgroundJob::wait()
{
    std::unique_lock lock(m_mutex);
    m_ended.wait(lock, [this] { return !m_is_running; });
}

} // namespace vembra
