#pragma once

#include "base/background_job.h"

#include <deque>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace vembra::daemon {

class DaemonRuntimeState;

// Writes down what stored documents are about, one after the other, behind everybody's back.
class DocumentOverviews {
public:
    explicit DocumentOverviews(DaemonRuntimeState& daemon)
        : m_daemon(daemon)
    {
    }

    void post_ingest(std::string artifact_id); // a document was stored, or stored anew
    void wait() { m_work.wait(); }

private:
    void work(std::stop_token const&);
    std::optional<std::string> next();

    DaemonRuntimeState& m_daemon;
    std::mutex m_mutex;
    std::deque<std::string> m_waiting;
    std::set<std::string> m_known_waiting;
    bool m_is_working = false;
    BackgroundJob m_work;
};

} // namespace vembra::daemon
