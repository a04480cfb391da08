#pragma once

#include "base/background_job.h"
#include "records/intelligence.h"

#include <deque>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace vembra::daemon {

class DaemonRuntimeState;

// Writes down what stored documents are about, one after the other, behind everybody's back. Each gets a record at
// once, and a better one when a language model has read it.
class DocumentOverviews {
public:
    explicit DocumentOverviews(DaemonRuntimeState& daemon)
        : m_daemon(daemon)
    {
    }

    void resume(); // with the documents that were left without a record when the last program ended
    void post_ingest(std::string artifact_id); // a document was stored, or stored anew
    void wait() { m_work.wait(); }

    // Now, with the model that is chosen.
    Result<records::NeuralDocumentIntelligence> analyze(
        std::string const& artifact_id, std::stop_token const&, bool is_asked = true);

private:
    struct Task {
        std::string artifact_id;
        bool is_for_model = false;
    };
    Result<void> look_for_missing();
    void work(std::stop_token const&);
    std::optional<Task> next();
    Result<void> write_first_overview(std::string const& artifact_id);

    DaemonRuntimeState& m_daemon;
    std::mutex m_mutex;
    std::deque<std::string> m_waiting;
    std::set<std::string> m_known_waiting;
    std::deque<std::string> m_for_model; // when no document waits for its first record
    bool m_is_working = false;
    BackgroundJob m_work;
};

} // namespace vembra::daemon
