#include "daemon/care/organisation.h"

#include "base/log.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"

namespace vembra::daemon {

static constexpr std::string_view TARGET = "organisation";

void OrganisationRounds::keep_schedule()
{
    constexpr std::chrono::seconds PERIOD(900);
    // A lease that ends sooner is renewed in time.
    auto const period = std::min(PERIOD, m_device.leases().shortest_grace().value_or(2 * PERIOD) / 2);
    int64_t const now = m_daemon.clock().monotonic_ns();
    if (m_begun_ns != 0 && now - m_begun_ns < std::chrono::nanoseconds(period).count())
        return;
    if (m_round.start([this](std::stop_token stop) { run(std::move(stop)); }))
        m_begun_ns = now;
}

void OrganisationRounds::run(std::stop_token stop)
{
    auto const enrolled = m_device.load_mdm_enrollment(stop);
    if (!enrolled)
        log::warn(TARGET, "Enterprise pre-mount gate warning: {}", enrolled.error().message);
    auto const known = enterprise::enterprise_policy_sync_status(m_daemon.storage());
    if (stop.stop_requested() || !known || !known->configured)
        return;
    if (auto const synced = sync_policy(m_daemon.events()); !synced)
        log::info(TARGET, "The organisation's policy isn't renewed: {}", synced.error().message);
}

Result<enterprise::EnterprisePolicySyncStatus> OrganisationRounds::sync_policy(EventSink& events)
{
    auto const plane = TRY(m_device.control_plane());
    auto const status = TRY(enterprise::trigger_enterprise_policy_sync(m_daemon.storage(), plane, m_device.anchors()));
    events.emit("enterprise-policy-synced", records::serialize(status));
    return status;
}

} // namespace vembra::daemon
