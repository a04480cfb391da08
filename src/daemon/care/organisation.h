#pragma once

#include "base/background_job.h"
#include "enterprise/device/device.h"

#include <atomic>

namespace vembra {
class EventSink;
}

namespace vembra::daemon {

class DaemonRuntimeState;

// Keeps in touch with the organisation that this device belongs to: at the start, and then every quarter of an hour, it
// lends its keys anew, and tells its policy and what is to be erased. In between it may send word itself.
class OrganisationRounds {
public:
    OrganisationRounds(DaemonRuntimeState& daemon, enterprise::Device& device)
        : m_daemon(daemon)
        , m_device(device)
    {
    }

    void keep_schedule(); // called often while the desktop program runs; begins a round when one is due
    void want_round() { m_is_wanted = true; } // the next time that the schedule is looked at
    void wait() { m_round.wait(); } // for one that was begun so
    Result<enterprise::EnterprisePolicySyncStatus> sync_policy(EventSink&);

private:
    void run(std::stop_token);
    bool hear_of_orders(std::stop_token const&); // true when something was erased
    void listen(std::stop_token);
    void leave_erased_vault();
    void tell_of_state(); // to the window: which vaults there are, and which is open

    DaemonRuntimeState& m_daemon;
    enterprise::Device& m_device;
    int64_t m_begun_ns = 0; // the last round; by the clock that never goes back
    std::atomic<bool> m_is_wanted = false;
    std::atomic<int> m_rounds_in_vain = 0; // the last ones, in which nobody could be reached
    BackgroundJob m_listening;
    BackgroundJob m_round;
};

} // namespace vembra::daemon
