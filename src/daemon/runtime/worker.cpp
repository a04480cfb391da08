#include "daemon/runtime/worker.h"

#include "base/log.h"
#include "base/work_pool.h"

#include <algorithm>
#include <chrono>

namespace vembra::daemon {

static constexpr std::string_view TARGET = "vembra_worker";
static constexpr size_t MOST_WAITING = 4096;

DaemonWorker::~DaemonWorker()
{
    std::unique_lock lock(m_mutex);
    m_jobs.clear();
    lock.unlock();
    m_thread.request_stop();
}

bool DaemonWorker::add(Job job)
{
    std::lock_guard const lock(m_mutex);
    if (m_jobs.size() >= MOST_WAITING)
        return false;
    m_jobs.push_back(std::move(job));
    if (!m_thread.joinable())
        m_thread = std::jthread([this](std::stop_token stop) { work(stop); });
    m_changed.notify_all();
    return true;
}

void DaemonWorker::wait()
{
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_jobs.empty() && !m_is_busy; });
}

void DaemonWorker::work(std::stop_token const& stop)
{
    name_thread("vembra-worker-resilient");
    std::unique_lock lock(m_mutex);
    while (m_changed.wait(lock, stop, [this] { return !m_jobs.empty(); }) && !stop.stop_requested()) {
        Job const job = std::move(m_jobs.front());
        m_jobs.pop_front();
        m_is_busy = true;
        lock.unlock();
        run(job, stop);
        lock.lock();
        m_is_busy = false;
        m_changed.notify_all();
    }
}

static Result<void> try_once(DaemonWorker::Job const& job)
{
    try {
        return job();
    } catch (std::exception const& error) {
        return fail(error.what());
    }
}

void DaemonWorker::run(Job const& job, std::stop_token const& stop)
{
    constexpr int MOST_ATTEMPTS = 3;
    std::chrono::milliseconds pause(50);
    for (int attempt = 1;; ++attempt) {
        auto const done = try_once(job);
        if (done || done.error().code == ErrorCode::Locked) // trying again doesn't unlock anything
            return;
        if (attempt == MOST_ATTEMPTS) {
            log::error(TARGET, "Daemon worker job failed after {} attempts; discarding job: {}", attempt,
                done.error().message);
            return;
        }
        log::warn(TARGET, "Daemon worker transient failure; retrying with exponential backoff in {} ms: {}",
            pause.count(), done.error().message);
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, stop, pause, [] { return false; });
        if (stop.stop_requested())
            return;
        pause *= 2;
    }
}

} // namespace vembra::daemon
