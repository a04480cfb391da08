#pragma once

#include "base/result.h"

#include <condition_variable>
#include <mutex>

namespace vembra::enterprise {

// While a program was off, its organisation may have ordered that its vaults here are erased. So it is asked before the
// first of them is opened, and whoever wants one meanwhile waits. Where nobody can be reached they open all the same,
// within the limits of their leases.
class MountGate {
public:
    // For a program that is about to ask. Until it does, vaults are refused, as nobody knows how long that will take.
    void close() { set(State::Closed); }
    void begin_asking() { set(State::Asking); } // does nothing once it was open
    void open() { set(State::Open); } // whatever the answer was

    bool is_open();
    Result<void> pass();

private:
    enum class State { Closed, Asking, Open };
    void set(State);

    std::mutex m_mutex;
    std::condition_variable m_changed;
    State m_state = State::Open; // other programs leave the asking to the one with a window
};

} // namespace vembra::enterprise
