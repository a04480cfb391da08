#pragma once

#include "base/background_job.h"
#include "daemon/care/former_places.h"
#include "daemon/care/sync_status.h"
#include "net/endpoints.h"

#include <mutex>

namespace vembra {
class EventSink;
}

namespace vembra::daemon {

class DaemonRuntimeState;

// When the active vault's computers exchange what is new: by its schedule, when the screen is locked, and when the user
// asks. Whatever comes of it, the window hears how it stands.
class SyncRounds {
public:
    SyncRounds(DaemonRuntimeState&, net::Outside);

    vembra::sync::SyncEngine& engine() { return m_engine; }
    net::Outside const& outside() const { return m_outside; } // its requests end with the program
    void keep_schedule(); // called often while the user works; begins a round when one is due
    void begin_on_lock();
    void begin_now(VaultId const&);
    void wait() { m_round.wait(); } // for one that was begun so
    Result<vembra::sync::SyncResultReport> run_now(EventSink&); // for a user who waits

    // How it stands. The store may be asked which computers share the vault, which takes a while; otherwise they are
    // those that it told last.
    enum class Devices { Known, Asked };
    sync::SyncStatusSnapshot status(Devices);

    void leave_former_places(VaultId const&, sync::Patience); // a failure is logged

private:
    Result<std::string> token_for(records::SyncProviderKind, vembra::sync::SyncPorts::Token);
    void begin(VaultId const&, std::string_view failure);
    Result<vembra::sync::SyncResultReport> exchange(VaultId const&);
    Result<vembra::sync::SyncResultReport> run(VaultId const&, EventSink&, Devices);
    void plan_next(bool has_failed);
    void keep_own_schedule();
    void keep_spaces_up_to_date();

    DaemonRuntimeState& m_daemon;
    net::Outside const m_outside;
    vembra::sync::SyncEngine m_engine;
    std::mutex m_mutex;
    std::optional<std::pair<VaultId, std::vector<sync::StoredDevice>>> m_devices; // as a store told last
    VaultId m_vault; // whose schedule this is
    int64_t m_period_ms = 0; // 0: there is none
    int64_t m_due_ms = 0; // of the clock that never goes back
    int m_failures = 0; // one after the other
    int64_t m_spaces_due_ms = 0; // of the team spaces that the user isn't in; only keep_schedule() uses it
    BackgroundJob m_round;
};

} // namespace vembra::daemon
