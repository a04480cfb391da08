#include "daemon/care/sync_rounds.h"

#include "auth/accounts.h"
#include "base/log.h"
#include "daemon/care/computer_names.h"
#include "daemon/care/sync_provider.h"
#include "daemon/runtime/runtime_state.h"
#include "enterprise/device/device.h"
#include "enterprise/spaces/publishing.h"
#include "enterprise/spaces/team_spaces.h"
#include "net/http_client.h"
#include "platform/device_name.h"
#include "storage/program/settings.h"
#include "storage/vaults/vault_keys.h"

#include <algorithm>

namespace vembra::daemon {

using records::SyncConfiguration;
using records::SyncSchedule;
using vembra::sync::SyncPorts;
using vembra::sync::SyncResultReport;

static constexpr std::string_view TARGET = "sync";

namespace {
class EndingClient : public net::HttpClient {
public:
    EndingClient(std::shared_ptr<net::HttpClient> client, std::stop_token end)
        : m_client(std::move(client))
        , m_end(std::move(end))
    {
    }
    Result<net::HttpResponse> send(net::HttpRequest const& request, std::stop_token) override
    {
        return m_client->send(request, m_end);
    }

private:
    std::shared_ptr<net::HttpClient> const m_client;
    std::stop_token const m_end;
};
} // namespace

SyncRounds::SyncRounds(DaemonRuntimeState& daemon, net::Outside outside)
    : m_daemon(daemon)
    , m_outside {std::make_shared<EndingClient>(std::move(outside.client), daemon.ending()),
          std::move(outside.endpoints)}
    , m_engine(daemon.storage(),
          {.build_provider =
                  [&daemon](VaultId const& vault) {
                      return sync::build_sync_provider(
                          daemon, vault, vembra::sync::load_sync_configuration_or_default(daemon.storage(), vault));
                  },
              .access_token = [this](records::SyncProviderKind store,
                                  SyncPorts::Token which) { return token_for(store, which); }})
{
}

// Whoever signs in next on this computer mustn't find the memory in their own drive, sealed as it is.
static Result<void> look_whose_drive(storage::Storage& storage, records::AuthProvider provider)
{
    auto const account = TRY(auth::manager::load_active_auth_account(storage));
    if (!account || account->provider != provider)
        return fail(ErrorCode::NotFound, "Nobody is signed in there");
    std::string const known = TRY(storage::get_setting(storage, sync::DRIVE_ACCOUNT)).value_or("");
    if (known.empty())
        return storage::set_setting(storage, sync::DRIVE_ACCOUNT, account->account_id);
    if (known != account->account_id)
        return fail(ErrorCode::Invalid,
            "Your computers meet in the drive of another account. Sign in with that one, or choose the place anew.");
    return {};
}

Result<std::string> SyncRounds::token_for(records::SyncProviderKind store, SyncPorts::Token which)
{
    using records::AuthProvider;
    auto const account =
        store == records::SyncProviderKind::GoogleDrive ? AuthProvider::Google : AuthProvider::Microsoft;
    TRY(look_whose_drive(m_daemon.storage(), account));
    if (which == SyncPorts::Token::Renewed)
        return std::string(TRY(auth::manager::refresh_access_token(m_daemon.storage(), *m_outside.client,
                                   m_outside.endpoints, account, m_daemon.clock().now_ms()))
                               .text());
    auto const stored = TRY(auth::manager::load_access_token_for_provider(m_daemon.storage(), account));
    if (!stored)
        return fail(ErrorCode::NotFound, "Nobody is signed in there");
    return std::string(stored->text());
}

static int64_t monotonic_ms(DaemonRuntimeState& daemon)
{
    return daemon.clock().monotonic_ns() / 1'000'000;
}

// Nothing for a vault that the user keeps on this computer.
static std::optional<SyncConfiguration> configuration_of(DaemonRuntimeState& daemon, VaultId const& vault)
{
    auto const configuration = vembra::sync::load_sync_configuration(daemon.storage(), vault);
    bool const is_shared = configuration && vembra::sync::is_synchronised(daemon.storage(), vault).value_or(false);
    return is_shared ? std::optional(*configuration) : std::nullopt;
}

static int64_t period_of(SyncSchedule schedule)
{
    switch (schedule) {
    case SyncSchedule::Periodic5Min:
        return 5 * MINUTE_MS;
    case SyncSchedule::Periodic15Min:
        return 15 * MINUTE_MS;
    case SyncSchedule::Periodic1Hour:
        return HOUR_MS;
    case SyncSchedule::ManualOnly:
    case SyncSchedule::OnIdleOrLock:
        break;
    }
    return 0;
}

// What others share is there when the user turns to it.
void SyncRounds::keep_spaces_up_to_date()
{
    constexpr int64_t PERIOD_MS = 15 * MINUTE_MS;
    int64_t const now_ms = monotonic_ms(m_daemon);
    if (m_spaces_due_ms == 0)
        m_spaces_due_ms = now_ms + MINUTE_MS;
    if (now_ms < m_spaces_due_ms)
        return;
    auto found = enterprise::list_team_spaces(m_daemon.storage());
    bool const is_any = found && !found->empty(); // otherwise nothing stands in the way of the user's own rounds
    bool const has_begun = !is_any || m_round.start([this, spaces = std::move(*found)](std::stop_token const& stop) {
        std::stop_callback const cancel(stop, [this] { m_engine.cancel(); });
        for (auto const& space : spaces) {
            if (stop.stop_requested() || !space.control_plane_url || space.vault() == m_daemon.active_vault_id())
                continue;
            if (auto const done = exchange(space.vault()); !done)
                log::warn(TARGET, "Team space '{}' isn't up to date: {}", space.space_id, done.error().message);
        }
    });
    m_spaces_due_ms = now_ms + (has_begun ? PERIOD_MS : MINUTE_MS);
}

void SyncRounds::keep_schedule()
{
    keep_own_schedule();
    keep_spaces_up_to_date();
}

void SyncRounds::keep_own_schedule()
{
    VaultId const vault = m_daemon.active_vault_id();
    auto const configuration = configuration_of(m_daemon, vault);
    int64_t const period_ms = configuration ? period_of(configuration->schedule) : 0;
    int64_t const now_ms = monotonic_ms(m_daemon);
    {
        std::lock_guard const lock(m_mutex);
        if (m_vault != vault || m_period_ms != period_ms) {
            m_vault = vault;
            m_period_ms = period_ms;
            m_due_ms = now_ms + period_ms;
            m_failures = 0;
        }
        if (period_ms == 0 || now_ms < m_due_ms)
            return;
        m_due_ms = now_ms + period_ms; // should the round never begin
    }
    begin(vault, "Background cloud sync pass failed; backing off");
}

void SyncRounds::begin_on_lock()
{
    VaultId const vault = m_daemon.active_vault_id();
    auto const configuration = configuration_of(m_daemon, vault);
    bool const is_closed = m_daemon.storage().keys().needs_passphrase(vault).value_or(false); // until it is typed
    if (!configuration || !configuration->auto_sync_on_lock || is_closed)
        return;
    begin(vault, "Auto-sync on workstation lock failed");
}

void SyncRounds::begin_now(VaultId const& vault)
{
    begin(vault, "Synchronising failed");
}

void SyncRounds::begin(VaultId const& vault, std::string_view failure)
{
    m_round.start([this, vault, failure](std::stop_token const& stop) {
        std::stop_callback const cancel(stop, [this] { m_engine.cancel(); });
        if (auto const done = run(vault, m_daemon.events(), Devices::Known); !done)
            log::warn(TARGET, "{}: {}", failure, done.error().message);
    });
}

Result<SyncResultReport> SyncRounds::run_now(EventSink& events)
{
    return run(m_daemon.active_vault_id(), events, Devices::Asked);
}

void SyncRounds::leave_former_places(VaultId const& vault, sync::Patience patience)
{
    auto const store = m_engine.provider(vault);
    if (!store)
        return;
    auto const token = [this](records::SyncProviderKind kind) { return token_for(kind, SyncPorts::Token::Stored); };
    if (auto const left = sync::leave_former_places(m_daemon, vault, *store, token, patience); !left)
        log::warn(TARGET, "What this computer left at a former place stays for now: {}", left.error().message);
}

Result<SyncResultReport> SyncRounds::exchange(VaultId const& vault)
{
    if (m_daemon.is_ending())
        return fail(ErrorCode::Cancelled, "The program is about to end");
    auto report = TRY(m_engine.sync_now(vault));
    storage::Storage& storage = m_daemon.storage();
    if (vault.is_space()) { // a team isn't told what its members' computers are called
        auto const withdrawn = enterprise::withdraw_deleted_items(
            storage, [this] { return m_daemon.device().control_plane(); }, vault.body());
        if (!withdrawn)
            log::warn(
                TARGET, "What was deleted in a team space can still be found there: {}", withdrawn.error().message);
    } else if (auto const store = m_engine.provider(vault)) {
        (void)sync::leave_own_name(storage, vault, *store); // or after the next round
        leave_former_places(vault, sync::Patience::Month);
    }
    if (report.pulled_segments > 0)
        m_daemon.embed_missing_documents();
    return report;
}

Result<SyncResultReport> SyncRounds::run(VaultId const& vault, EventSink& events, Devices devices)
{
    auto report = exchange(vault);
    if (vault != m_daemon.active_vault_id())
        return report;
    plan_next(!report);
    if (auto const store =
            !report && !vault.is_space() && m_engine.state(vault).must_sign_in ? m_engine.provider(vault) : nullptr)
        events.emit("sync-auth-expired", records::serialize(sync::expired_sign_in(store->kind())));
    if (report && report->pulled_segments > 0) {
        for (std::string_view changed : {"work-actions-updated", "recent-activity-updated", "sessions-updated"})
            events.emit(changed, "true");
    }
    if (!report || report->pushed_segments + report->pulled_segments > 0)
        devices = Devices::Asked;
    sync::SyncStatusSnapshot now = status(devices);
    now.state = report ? "synced" : "offline";
    now.error = report ? std::nullopt : std::optional(report.error().message);
    events.emit("sync-status-changed", records::serialize(now));
    return report;
}

void SyncRounds::plan_next(bool has_failed)
{
    constexpr int64_t LONGEST_REST_MS = 5 * MINUTE_MS;
    std::lock_guard const lock(m_mutex);
    m_failures = has_failed ? m_failures + 1 : 0;
    m_due_ms = monotonic_ms(m_daemon)
        + (m_failures == 0       ? m_period_ms
                : m_failures < 3 ? m_failures * MINUTE_MS
                                 : LONGEST_REST_MS);
}

// Before the store was asked for the first time, those are known that were heard from.
static std::vector<sync::StoredDevice> known_devices(DaemonRuntimeState& daemon, VaultId const& vault)
{
    std::vector<sync::StoredDevice> devices = {{daemon.hlc().device_id(), platform::device_name()}};
    auto const heard_from = vembra::sync::list_sync_peers(daemon.storage(), vault);
    for (vembra::sync::SyncPeer const& peer : heard_from.value_or(std::vector<vembra::sync::SyncPeer>()))
        devices.push_back({peer.device_id, sync::known_computer_name(daemon.storage(), vault, peer.device_id)});
    return devices;
}

sync::SyncStatusSnapshot SyncRounds::status(Devices which)
{
    VaultId const vault = m_daemon.active_vault_id();
    if (which == Devices::Asked) {
        auto devices = sync::list_stored_devices(m_daemon, vault);
        std::lock_guard const lock(m_mutex);
        m_devices = {vault, std::move(devices)};
    }
    std::unique_lock lock(m_mutex);
    auto const told = m_devices;
    lock.unlock();
    return sync::build_sync_status_snapshot(
        m_daemon, vault, told && told->first == vault ? told->second : known_devices(m_daemon, vault));
}

} // namespace vembra::daemon
