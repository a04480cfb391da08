#pragma once

#include "base/lru_cache.h"
#include "base/time.h"
#include "records/activity.h"
#include "records/vault_id.h"

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace vembra::daemon {

class DaemonRuntimeState;

// Where the user works now.
struct Workplace {
    std::filesystem::path workspace;
    std::optional<std::filesystem::path> focused_file; // in the window in front
    VaultId vault;
    std::optional<std::string> session_id;
    int64_t now_ms = 0;
};

// Notices by a project's repository which files were edited, in whatever program. Asking git takes up to some seconds,
// so that this has no place in a tick.
class WorkActionRecorder {
public:
    explicit WorkActionRecorder(DaemonRuntimeState& daemon)
        : m_daemon(daemon)
    {
    }

    // Gives what it stored. What fails is logged and tried again the next time.
    std::vector<records::WorkAction> record_work_action(Workplace const&);

    // What was written before now is nobody's business: a pause ends, or the user has had something forgotten.
    void begin_anew() { m_since_ms = now_ms(); }

private:
    using Lines = std::pair<uint32_t, uint32_t>; // added, removed
    using KnownFiles = std::map<std::string, Lines>;
    KnownFiles recorded_earlier(Workplace const&);

    DaemonRuntimeState& m_daemon;
    std::atomic<int64_t> m_since_ms = now_ms(); // by the clock that files are dated with
    std::mutex m_mutex;
    LruCache<std::string, KnownFiles> m_known {128}; // by workspace
};

void tell_of_edits(DaemonRuntimeState&); // the user interface reads them anew

} // namespace vembra::daemon
