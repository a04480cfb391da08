#include "daemon/care/organisation.h"

#include "base/log.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/session_state.h"
#include "enterprise/leaving/event_stream.h"
#include "enterprise/leaving/gate_keeper.h"
#include "enterprise/leaving/heartbeat.h"
#include "records/record.h"
#include "storage/vaults/vault_profiles.h"

namespace vembra::daemon {

static constexpr std::string_view TARGET = "organisation";

void OrganisationRounds::keep_schedule()
{
    constexpr std::chrono::seconds PERIOD(900);
    // A lease that ends sooner is renewed in time, and a laptop's network often comes a moment after the program.
    auto period = std::min(PERIOD, m_device.leases().shortest_grace().value_or(2 * PERIOD) / 2);
    if (int const in_vain = m_rounds_in_vain; in_vain > 0)
        period = std::min<std::chrono::seconds>(period, std::chrono::minutes(1 << std::min(in_vain - 1, 4)));
    int64_t const now = m_daemon.clock().monotonic_ns();
    bool const is_due = m_begun_ns == 0 || now - m_begun_ns >= std::chrono::nanoseconds(period).count();
    bool const is_wanted = m_is_wanted.exchange(false);
    if (!is_wanted && !is_due)
        return;
    m_device.leases().gate().begin_asking();
    if (m_round.start([this](std::stop_token stop) { run(std::move(stop)); }))
        m_begun_ns = now;
    else if (is_wanted)
        m_is_wanted = true; // the one that still runs may have asked before there was something to hear
}

void OrganisationRounds::run(std::stop_token stop)
{
    bool const is_first = !m_device.leases().gate().is_open();
    bool has_erased = false;
    {
        enterprise::GateKeeper const keeper;
        has_erased = hear_of_orders(stop);
    }
    m_device.leases().gate().open(); // also when nobody could be asked
    if (has_erased)
        leave_erased_vault();
    auto const known = enterprise::enterprise_policy_sync_status(m_daemon.storage());
    if (stop.stop_requested() || !known || !known->configured)
        return;
    if (is_first) { // what the organisation's vaults need at a start has waited
        m_daemon.storage().do_upkeep();
        if (m_daemon.active_vault().id.is_isolated())
            (void)m_daemon.open_vault();
        tell_of_state();
    }
    if (auto const synced = sync_policy(m_daemon.events()); !synced)
        log::info(TARGET, "The organisation's policy isn't renewed: {}", synced.error().message);
    m_listening.start([this](std::stop_token ended) { listen(std::move(ended)); });
}

bool OrganisationRounds::hear_of_orders(std::stop_token const& stop)
{
    storage::Storage& storage = m_daemon.storage();
    auto const finished = enterprise::finish_pending_order(storage, m_device);
    if (!finished)
        log::warn(TARGET, "An order to erase is still pending: {}", finished.error().message);
    auto const enrolled = m_device.load_mdm_enrollment(stop);
    if (!enrolled)
        log::warn(TARGET, "Enterprise pre-mount gate warning: {}", enrolled.error().message);
    Result<std::vector<protocol::ShredReceipt>> asked;
    auto const known = enterprise::enterprise_policy_sync_status(storage);
    if (!stop.stop_requested() && known && known->configured)
        asked = enterprise::run_enterprise_heartbeat(storage, m_device, stop);
    if (!asked)
        log::warn(TARGET, "The organisation can't say whether anything is to be erased: {}", asked.error().message);
    auto const is_in_vain = [](auto const& answer) { return !answer && answer.error().code == ErrorCode::Network; };
    m_rounds_in_vain = is_in_vain(enrolled) || is_in_vain(asked) ? m_rounds_in_vain + 1 : 0;
    return (finished && !finished->empty()) || (asked && !asked->empty());
}

// One that ended is tried again with the next round: a laptop loses its network many times a day.
void OrganisationRounds::listen(std::stop_token stop)
{
    auto const plane = m_device.control_plane();
    auto const heard = plane
        ? enterprise::run_event_listener(
            m_daemon.storage(), *plane,
            [this](protocol::RemoteShredCommand const& command) {
                auto const followed = enterprise::follow_order(m_daemon.storage(), m_device, command);
                if (!followed)
                    log::warn(TARGET, "Order '{}' isn't carried out: {}", command.command_id, followed.error().message);
                else if (*followed)
                    leave_erased_vault();
            },
            stop)
        : Result<void>(fail(plane.error()));
    if (!heard && !stop.stop_requested())
        log::debug(TARGET, "The organisation's events aren't heard for now: {}", heard.error().message);
}

// The user goes on in their own memory.
void OrganisationRounds::leave_erased_vault()
{
    VaultId const active = m_daemon.active_vault().id;
    auto const profile = storage::get_vault_profile(m_daemon.storage(), active);
    bool const is_erased = active.is_isolated() && !profile && profile.error().code == ErrorCode::NoRow;
    if (is_erased) {
        m_daemon.switch_vault(VaultId::personal());
        m_daemon.lock_left_vaults();
    }
    tell_of_state();
    auto const personal = storage::get_vault_profile(m_daemon.storage(), VaultId::personal());
    if (is_erased && personal)
        m_daemon.events().emit("vault-changed", records::serialize(*personal));
}

void OrganisationRounds::tell_of_state()
{
    if (auto const state = auth_session_state(m_daemon))
        m_daemon.events().emit("auth-state-changed", records::serialize(*state));
}

Result<enterprise::EnterprisePolicySyncStatus> OrganisationRounds::sync_policy(EventSink& events)
{
    auto const plane = TRY(m_device.control_plane());
    auto const status = TRY(enterprise::trigger_enterprise_policy_sync(m_daemon.storage(), plane, m_device.anchors()));
    events.emit("enterprise-policy-synced", records::serialize(status));
    return status;
}

} // namespace vembra::daemon
