#include "sync/engine.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "records/record.h"
#include "storage/storage.h"
#include "storage/sync/sync_state.h"
#include "sync/round.h"
#include "sync/stores/segment_names.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <exception>
#include <fmt/format.h>
#include <map>
#include <mutex>

namespace vembra::sync {

using records::field;
using records::RecordTable;
using records::SyncProviderKind;

RecordTable const& SyncResultReport::record()
{
    using R = SyncResultReport;
    static RecordTable const table("SyncResultReport", "",
        {
            field(&R::success, "success"),
            field(&R::vault_id, "vault_id"),
            field(&R::pushed_segments, "pushed_segments"),
            field(&R::pulled_segments, "pulled_segments"),
            field(&R::merged_sessions, "merged_sessions"),
            field(&R::merged_focus_blocks, "merged_focus_blocks"),
            field(&R::applied_tombstones, "applied_tombstones"),
            field(&R::bytes_uploaded, "bytes_uploaded"),
            field(&R::bytes_downloaded, "bytes_downloaded"),
            field(&R::duration_ms, "duration_ms"),
            field(&R::latest_hlc, "latest_hlc"),
            field(&R::error, "error"),
        });
    return table;
}

bool is_quarantine_vault(std::string_view vault_id)
{
    return text::equals_ignoring_ascii_case(text::trim(vault_id), "quarantine");
}

Result<std::vector<SyncPeer>> list_sync_peers(storage::Storage& storage, VaultId const& vault)
{
    std::vector<SyncPeer> peers;
    TRY(storage.read(vault, [&](storage::Connection& db) {
        return db.each(
            "SELECT peer_device_id, last_hlc_timestamp, ABS(updated_at_ms) FROM sync_cursors WHERE vault_id = ?1 "
            "ORDER BY 3 DESC, peer_device_id",
            [&](storage::Row const& row) {
                peers.push_back({row.get<std::string>(0), row.get<std::string>(1), row.integer(2)});
            },
            vault.text());
    }));
    return peers;
}

struct SyncEngine::State {
    // Of one vault.
    struct Place {
        std::shared_ptr<SyncProvider> provider;
        SyncState state;
        std::optional<int64_t> own_files_checked_ms;
    };

    storage::Storage& storage;
    SyncPorts const ports;
    std::atomic<bool> is_running = false;
    std::atomic<bool> is_cancelled = false;
    std::atomic<bool> is_refused = false; // by the store
    mutable std::mutex mutex; // of what follows
    std::map<VaultId, Place> places;

    Result<void> use_token(SyncProvider&, SyncPorts::Token);
    Result<std::shared_ptr<SyncProvider>> ready_provider(VaultId const&);
    Result<std::shared_ptr<SyncProvider>> provider_of(VaultId const&);
    template <typename Change> auto change(VaultId const& vault, Change const& change)
    {
        std::lock_guard const lock(mutex);
        return change(places[vault]);
    }
    RoundContext context(VaultId const&, std::shared_ptr<SyncProvider>, bool checks_own_files);
};

SyncEngine::SyncEngine(storage::Storage& storage, SyncPorts ports)
    : m_state(new State {storage, std::move(ports)})
{
}

SyncEngine::~SyncEngine() = default;

Result<std::shared_ptr<SyncProvider>> SyncEngine::State::provider_of(VaultId const& vault)
{
    if (auto known = change(vault, [](Place& place) { return place.provider; }))
        return known;
    auto built = TRY(ports.build_provider(vault)); // may ask the disk, so nothing is locked
    return change(vault, [&](Place& place) {
        if (!place.provider)
            place.provider = std::move(built);
        return place.provider;
    });
}

Result<void> SyncEngine::State::use_token(SyncProvider& provider, SyncPorts::Token which)
{
    if (!ports.access_token
        || (provider.kind() != SyncProviderKind::GoogleDrive && provider.kind() != SyncProviderKind::OneDrive))
        return fail(ErrorCode::NotFound, "Selected sync provider does not use OAuth tokens");
    provider.set_access_token(TRY(ports.access_token(provider.kind(), which)));
    return {};
}

Result<std::shared_ptr<SyncProvider>> SyncEngine::State::ready_provider(VaultId const& vault)
{
    auto provider = TRY(provider_of(vault));
    Result<void> given;
    for (auto const token : {SyncPorts::Token::Stored, SyncPorts::Token::Renewed}) {
        if (!provider->is_ready())
            given = use_token(*provider, token);
    }
    is_refused = !provider->is_ready();
    if (is_refused && !given && given.error().code == ErrorCode::Invalid) // another account is signed in
        return fail(std::move(given).error());
    if (is_refused)
        return fail(
            ErrorCode::Locked, std::string(provider->name()) + " is not authenticated. Please check your credentials.");
    return provider;
}

RoundContext SyncEngine::State::context(
    VaultId const& vault, std::shared_ptr<SyncProvider> provider, bool checks_own_files)
{
    return {.storage = storage,
        .vault = vault,
        .provider = provider,
        .renew_token = [this, provider] { return use_token(*provider, SyncPorts::Token::Renewed); },
        .note_refusal = [this] { is_refused = true; },
        .is_cancelled = [this] { return is_cancelled.load(); },
        .checks_own_files = checks_own_files};
}

Result<SyncResultReport> SyncEngine::sync_now(VaultId const& vault)
{
    constexpr int64_t OWN_FILES_LAST_MS = DAY_MS;
    if (is_quarantine_vault(vault.text()))
        return fail(ErrorCode::Invalid, "Vault 'quarantine' is local-only and excluded from cloud/mesh sync");
    if (m_state->is_running.exchange(true))
        return fail(ErrorCode::Busy, "A sync pass is already currently executing.");
    m_state->is_cancelled = false;
    Clock const& clock = m_state->storage.clock();
    int64_t const started_ms = clock.now_ms();
    int64_t const started_ns = clock.monotonic_ns();
    bool const checks_own_files = m_state->change(vault, [&](State::Place& place) {
        place.state.is_syncing = true;
        return !place.own_files_checked_ms || std::abs(started_ms - *place.own_files_checked_ms) >= OWN_FILES_LAST_MS;
    });

    auto outcome = [&]() -> Result<RoundOutcome> {
        try {
            auto store = TRY(m_state->ready_provider(vault));
            if (auto remembering = store->for_one_pass())
                store = std::move(remembering);
            return run_sync_round(m_state->context(vault, std::move(store), checks_own_files));
        } catch (std::exception const& error) { // the memory may not suffice; the next pass has to begin all the same
            return fail(ErrorCode::Failed, fmt::format("Synchronising failed: {}", error.what()));
        }
    }();
    if (outcome)
        outcome->report.duration_ms = uint64_t((clock.monotonic_ns() - started_ns) / 1'000'000);
    auto result = !outcome ? Result<SyncResultReport>(fail(outcome.error()))
        : outcome->failure ? Result<SyncResultReport>(fail(*outcome->failure))
                           : std::move(outcome->report);
    m_state->change(vault, [&](State::Place& place) {
        place.state.is_syncing = false;
        place.state.last_error = result ? std::nullopt : std::optional(result.error().message);
        place.state.must_sign_in = !result && m_state->is_refused;
        if (outcome) {
            place.state.unopened_devices = std::move(outcome->unopened_devices);
            place.state.must_join = outcome->must_join;
            if (checks_own_files)
                place.own_files_checked_ms = started_ms;
        }
        if (result) {
            place.state.last_sync_time_ms = clock.now_ms();
            place.state.last_synced_hlc = result->latest_hlc;
        }
    });
    m_state->is_running = false;
    return result;
}

void SyncEngine::cancel()
{
    m_state->is_cancelled = true;
}

SyncState SyncEngine::state(VaultId const& vault) const
{
    return m_state->change(vault, [](State::Place& place) { return place.state; });
}

std::shared_ptr<SyncProvider> SyncEngine::provider(VaultId const& vault)
{
    return m_state->provider_of(vault).value_or(nullptr);
}

void SyncEngine::forget_tokens()
{
    std::lock_guard const lock(m_state->mutex);
    for (auto const& [vault, place] : m_state->places) {
        if (place.provider)
            place.provider->set_access_token(std::nullopt);
    }
}

void SyncEngine::replace_provider(VaultId const& vault, std::shared_ptr<SyncProvider> provider)
{
    m_state->change(vault, [&](State::Place& place) {
        std::swap(place.provider, provider); // the old one ends outside the lock
        place.state.last_error.reset();
        place.own_files_checked_ms.reset();
    });
    if (auto const begun = begin_with_new_store(m_state->storage, vault); !begun)
        log::warn("vembra_sync", "An empty store won't be filled: {}", begun.error().message);
}

Result<void> SyncEngine::join(VaultId const& vault, std::string_view passphrase)
{
    TRY(join_devices(m_state->context(vault, TRY(m_state->ready_provider(vault)), false), passphrase));
    m_state->change(vault, [](State::Place& place) {
        place.state.unopened_devices.clear();
        place.state.must_join = false;
        place.state.last_error.reset();
    });
    return {};
}

Result<void> SyncEngine::stop_sharing(VaultId const& vault)
{
    if (m_state->is_running.exchange(true))
        return fail(ErrorCode::Busy, "Your computers are exchanging something right now. Try again in a moment.");
    m_state->is_cancelled = false;
    auto const left = [&]() -> Result<void> {
        return leave_store(m_state->context(vault, TRY(m_state->ready_provider(vault)), false));
    }();
    auto const forgotten = storage::forget_sync_configuration(m_state->storage, vault);
    m_state->change(vault, [](State::Place& place) { place = {}; });
    m_state->is_running = false;
    TRY(forgotten);
    return left ? Result<void>()
                : fail(left.error().prefixed(
                    "This computer doesn't share its memory any more, but what it left there may still be there: "));
}

} // namespace vembra::sync
