#include "enterprise/leaving/mount_gate.h"

#include "enterprise/leaving/gate_keeper.h"

#include <chrono>

namespace vembra::enterprise {

static thread_local bool s_is_gate_keeper = false;

GateKeeper::GateKeeper()
{
    s_is_gate_keeper = true;
}

GateKeeper::~GateKeeper()
{
    s_is_gate_keeper = false;
}

bool GateKeeper::is_here()
{
    return s_is_gate_keeper;
}

void MountGate::set(State state)
{
    {
        std::scoped_lock const lock(m_mutex);
        if (m_state == State::Open && state == State::Asking)
            return;
        m_state = state;
    }
    m_changed.notify_all();
}

bool MountGate::is_open()
{
    std::scoped_lock const lock(m_mutex);
    return m_state == State::Open;
}

Result<void> MountGate::pass()
{
    constexpr std::chrono::seconds PATIENCE(30);
    if (GateKeeper::is_here())
        return {};
    std::unique_lock lock(m_mutex);
    if (m_state == State::Asking)
        m_changed.wait_for(lock, PATIENCE, [this] { return m_state != State::Asking; });
    if (m_state != State::Open)
        return fail(ErrorCode::Locked, "The organisation is being asked whether its vaults may be opened");
    return {};
}

} // namespace vembra::enterprise
