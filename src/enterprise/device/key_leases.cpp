#include "enterprise/device/key_leases.h"

#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "records/record.h"
#include "storage/program/enterprise_state.h"
#include "storage/program/lease_state.h"
#include "storage/storage.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::enterprise {

using records::field;
using records::RecordTable;
using storage::Connection;
using storage::LeaseState;
using storage::Storage;

static constexpr std::string_view TARGET = "key_lease";
static constexpr size_t KEY_SIZE = 32;
static constexpr uint64_t SECOND_NS = 1'000'000'000;
static constexpr int64_t ZERO_GRACE_S = 300; // of a lease that allows no time offline

namespace {
struct SealedOfflineOrgLeaseDisk {
    std::string tenant_id;
    std::string device_id;
    std::string attestation_kind;
    std::string sealed_key_hex;
    int64_t issued_at_unix = 0;
    uint64_t issued_monotonic_ns = 0;
    uint64_t max_offline_seconds = 0;
    int64_t expires_at_unix = 0;

    static RecordTable const& record()
    {
        using D = SealedOfflineOrgLeaseDisk;
        static RecordTable const table("SealedOfflineOrgLeaseDisk", "",
            {field(&D::tenant_id, "tenant_id"), field(&D::device_id, "device_id"),
                field(&D::attestation_kind, "attestation_kind"), field(&D::sealed_key_hex, "sealed_key_hex"),
                field(&D::issued_at_unix, "issued_at_unix").never_null(),
                field(&D::issued_monotonic_ns, "issued_monotonic_ns").never_null(),
                field(&D::max_offline_seconds, "max_offline_seconds").never_null(),
                field(&D::expires_at_unix, "expires_at_unix").never_null()});
        return table;
    }
};

// All of them are sealed as one text.
struct SpaceKeyDisk {
    std::string space_id;
    uint32_t key_epoch = 0;
    std::string key_hex;
    int64_t expires_at_unix = 0;

    ~SpaceKeyDisk() { wipe(key_hex); }

    static RecordTable const& record()
    {
        using D = SpaceKeyDisk;
        static RecordTable const table("SpaceKeyDisk", "",
            {field(&D::space_id, "space_id"), field(&D::key_epoch, "key_epoch"), field(&D::key_hex, "key_hex"),
                field(&D::expires_at_unix, "expires_at_unix").never_null()});
        return table;
    }
};

Failure expired(std::string_view why)
{
    return fail(ErrorCode::Locked, fmt::format("Offline key lease expired or monotonic limit exceeded: {}", why));
}

Result<SecretBytes> whole_key(SecretBytes key, std::string_view name)
{
    if (key.size() != KEY_SIZE)
        return fail(ErrorCode::Unreadable, fmt::format("Unwrapped {} key length {} != 32", name, key.size()));
    return key;
}
} // namespace

RecordTable const& KeyLeases::BootCounter::record()
{
    using B = BootCounter;
    static RecordTable const table("MonotonicBootCounterPayload", "",
        {field(&B::boot_epoch, "boot_epoch"), field(&B::accumulated_offline_s, "accumulated_offline_s"),
            field(&B::last_monotonic_ns, "last_monotonic_ns"), field(&B::last_utc_unix, "last_utc_unix")});
    return table;
}

Sealing KeyLeases::sealing(Storage& storage) const
{
    return {m_tpm.get(), storage.protector()};
}

std::optional<std::chrono::seconds> KeyLeases::shortest_grace()
{
    std::scoped_lock const lock(m_mutex);
    std::optional<std::chrono::seconds> shortest;
    for (auto const& [tenant, held] : m_tenants) {
        if (!held.lease)
            continue;
        auto const most = int64_t(held.lease->max_offline_seconds);
        std::chrono::seconds const grace(most == 0 ? ZERO_GRACE_S : most);
        shortest = std::min(grace, shortest.value_or(grace));
    }
    return shortest;
}

Result<OrgDbKeyLease> KeyLeases::unseal_lease(Storage& storage, std::string_view sealed) const
{
    auto const stored = TRY(records::deserialize<SealedOfflineOrgLeaseDisk>(sealed));
    auto const key = hex_decode(stored.sealed_key_hex);
    if (!key)
        return fail(ErrorCode::Unreadable, "The sealed key isn't hexadecimal");
    return OrgDbKeyLease {.tenant_id = stored.tenant_id,
        .device_id = stored.device_id,
        .key = TRY(whole_key(TRY(sealing(storage).unseal_secret(stored.attestation_kind, *key)), "OrgDbKeyLease")),
        .issued_at_unix = stored.issued_at_unix,
        .max_offline_seconds = stored.max_offline_seconds,
        .expires_at_unix = stored.expires_at_unix};
}

Result<KeyLeases::BootCounter> KeyLeases::unseal_counter(Storage& storage, std::string_view sealed) const
{
    WipedText const text = TRY(sealing(storage).unseal_text(sealed));
    return records::deserialize<BootCounter>(text.text());
}

Result<KeyLeases::Spaces> KeyLeases::unseal_spaces(Storage& storage, std::string_view sealed) const
{
    WipedText const text = TRY(sealing(storage).unseal_text(sealed));
    Spaces spaces;
    for (SpaceKeyDisk const& stored : TRY(records::deserialize<std::vector<SpaceKeyDisk>>(text.text()))) {
        WipedText const digits(stored.key_hex);
        auto bytes = hex_decode(digits.text());
        if (!bytes)
            return fail(ErrorCode::Unreadable, "The key of a space isn't hexadecimal");
        Space& space = spaces[stored.space_id];
        space.keys.push_back({stored.key_epoch, SecretBytes(*bytes)});
        space.expires_at_unix = stored.expires_at_unix;
        wipe(*bytes);
    }
    return spaces;
}

Result<void> KeyLeases::store(Storage& storage, OrgDbKeyLease lease)
{
    constexpr uint64_t LONGEST_OFFLINE_S = 24 * 60 * 60;
    constexpr int64_t CLOCKS_MAY_DIFFER_S = 15 * 60;
    Clock const& clock = storage.clock();
    int64_t const now = clock.now_ms() / SECOND_MS;
    // One that was kept would make every later one look old.
    if (lease.issued_at_unix - now > CLOCKS_MAY_DIFFER_S)
        return fail(ErrorCode::Invalid,
            fmt::format("The key lease of '{}' was issued {} seconds from now: the clock of this device or that of the "
                        "control plane is wrong",
                lease.tenant_id, lease.issued_at_unix - now));
    std::string const tenant(text::trim(lease.tenant_id));
    lease.key = TRY(whole_key(std::move(lease.key), "OrgDbKeyLease"));
    auto const state =
        TRY(storage.read_system([&](Connection& system) { return storage::read_lease_state(system, tenant); }));
    if (!state)
        return fail(ErrorCode::Locked, "Enterprise tenant is not enrolled");
    if (state->sealed_lease_json) {
        auto known = unseal_lease(storage, *state->sealed_lease_json);
        if (!known && known.error().code != ErrorCode::Unreadable)
            return fail(std::move(known).error()); // it may still open
        // By all times that were ever seen here, so that no clock that was set back makes an earlier lease count.
        bool const is_from_future =
            known && known->issued_at_unix - std::max(now, state->last_seen_unix) > CLOCKS_MAY_DIFFER_S;
        if (known && !is_from_future && lease.issued_at_unix <= known->issued_at_unix)
            return {};
        if (known)
            lease.key = std::move(known->key);
    }

    auto const monotonic_ns = uint64_t(clock.monotonic_ns());
    SealedSecret const sealed = TRY(sealing(storage).seal_secret(lease.key.view()));
    std::string const stored = records::serialize(SealedOfflineOrgLeaseDisk {
        .tenant_id = tenant,
        .device_id = lease.device_id,
        .attestation_kind = sealed.attestation_kind,
        .sealed_key_hex = hex_encode(sealed.sealed_bytes),
        .issued_at_unix = lease.issued_at_unix,
        .issued_monotonic_ns = monotonic_ns,
        .max_offline_seconds = std::min(lease.max_offline_seconds, LONGEST_OFFLINE_S),
        .expires_at_unix = lease.expires_at_unix,
    });
    std::string const counter = TRY(sealing(storage).seal_text(
        records::serialize(BootCounter {.last_monotonic_ns = monotonic_ns, .last_utc_unix = now})));
    return storage.write_system(
        [&](Connection& system) { return storage::store_lease(system, tenant, stored, counter, now, monotonic_ns); });
}

void KeyLeases::add(Spaces& spaces, SpaceDekLease lease)
{
    Space& space = spaces[lease.space_id];
    space.expires_at_unix = lease.expires_at_unix;
    auto const is_same = [&](EpochKey const& known) { return known.epoch == lease.key.epoch; };
    if (std::ranges::none_of(space.keys, is_same))
        space.keys.push_back(std::move(lease.key));
}

Result<void> KeyLeases::store(Storage& storage, std::string_view tenant, std::vector<SpaceDekLease> leases)
{
    std::string const name(text::trim(tenant));
    for (SpaceDekLease& lease : leases)
        lease.key.key = TRY(whole_key(std::move(lease.key.key), "SpaceDekLease"));
    VaultId const vault("org:" + name);
    auto const organisation =
        TRY(storage.read_system([&](Connection& system) { return storage::load_enterprise_state_of(system, vault); }));
    if (organisation.zero_disk()) {
        std::scoped_lock const lock(m_mutex);
        for (SpaceDekLease& lease : leases)
            add(m_tenants[name].spaces, std::move(lease));
        return {};
    }
    auto const state =
        TRY(storage.read_system([&](Connection& system) { return storage::read_lease_state(system, name); }));
    if (!state)
        return fail(ErrorCode::Locked, "Enterprise tenant is not enrolled");
    Spaces spaces;
    if (state->space_keys) {
        auto known = unseal_spaces(storage, *state->space_keys);
        if (known)
            spaces = std::move(*known);
        else if (known.error().code != ErrorCode::Unreadable)
            return fail(std::move(known).error());
    }
    // Where the organisation lends no key of its own, these open what was closed.
    auto const is_new = [&](SpaceDekLease const& lease) {
        auto const known = spaces.find(lease.space_id);
        return known == spaces.end() || lease.expires_at_unix > known->second.expires_at_unix;
    };
    bool const reopens = !state->sealed_lease_json && std::ranges::any_of(leases, is_new);
    for (SpaceDekLease& lease : leases)
        add(spaces, std::move(lease));
    TRY(store(storage, name, spaces));
    if (!reopens)
        return {};
    Clock const& clock = storage.clock();
    return storage.write_system([&](Connection& system) {
        return storage::open_tenant(system, name, clock.now_ms() / SECOND_MS, uint64_t(clock.monotonic_ns()));
    });
}

Result<void> KeyLeases::store(Storage& storage, std::string_view tenant, Spaces const& spaces)
{
    std::vector<SpaceKeyDisk> all;
    for (auto const& [id, space] : spaces) {
        for (EpochKey const& key : space.keys)
            all.push_back({id, key.epoch, hex_encode(key.key.view()), space.expires_at_unix});
    }
    WipedText const text(records::serialize(all));
    std::string const sealed = TRY(sealing(storage).seal_text(text.text()));
    return storage.write_system([&](Connection& system) { return storage::store_space_keys(system, tenant, sealed); });
}

// Unsealing takes a while, so it is done once for each text.
Result<void> KeyLeases::bring_up_to_date(Storage& storage, std::string const& tenant, LeaseState const& state)
{
    Held held;
    {
        std::scoped_lock const lock(m_mutex);
        Held const& known = m_tenants[tenant];
        held.sealed_lease = known.sealed_lease;
        held.sealed_counter = known.sealed_counter;
        held.sealed_spaces = known.sealed_spaces;
    }
    bool const new_lease = held.sealed_lease != state.sealed_lease_json;
    bool const new_counter = held.sealed_counter != state.boot_counter;
    bool const new_spaces = held.sealed_spaces != state.space_keys;
    if (!new_lease && !new_counter && !new_spaces)
        return {};

    if (new_counter && state.boot_counter) {
        auto counter = unseal_counter(storage, *state.boot_counter);
        if (!counter)
            return fail(counter.error().prefixed("Failed unsealing monotonic counter: "));
        held.counter = *counter;
    }
    if (new_lease && state.sealed_lease_json) {
        auto lease = unseal_lease(storage, *state.sealed_lease_json);
        if (lease)
            held.lease = std::move(*lease);
        else if (lease.error().code == ErrorCode::Locked)
            return fail(std::move(lease).error());
        else
            log::warn(TARGET, "Failed to unseal offline org lease for '{}': {}", tenant, lease.error().message);
    }
    if (new_spaces && state.space_keys) {
        auto spaces = unseal_spaces(storage, *state.space_keys);
        if (spaces)
            held.spaces = std::move(*spaces);
        else if (spaces.error().code == ErrorCode::Locked)
            return fail(std::move(spaces).error());
        else
            log::warn(TARGET, "Failed to unseal the space keys of '{}': {}", tenant, spaces.error().message);
    }

    std::scoped_lock const lock(m_mutex);
    Held& known = m_tenants[tenant];
    if (new_lease) {
        known.lease = std::move(held.lease);
        known.sealed_lease = state.sealed_lease_json;
    }
    if (new_counter) {
        known.counter = held.counter;
        known.sealed_counter = state.boot_counter;
        known.noted_monotonic_ns = 0;
    }
    if (new_spaces) {
        known.spaces = std::move(held.spaces);
        known.sealed_spaces = state.space_keys;
    }
    return {};
}

Result<void> KeyLeases::check(Held& held, int64_t now, uint64_t monotonic_ns) const
{
    OrgDbKeyLease const& lease = *held.lease;
    if (now >= lease.expires_at_unix)
        return expired(fmt::format("OrgDbKeyLease expired at {} (now={})", lease.expires_at_unix, now));

    BootCounter& counter = held.counter;
    // Many look at once, and whoever read the clock first may come last.
    if (monotonic_ns < counter.last_monotonic_ns && counter.last_monotonic_ns - monotonic_ns < SECOND_NS)
        monotonic_ns = counter.last_monotonic_ns;
    bool const has_restarted = monotonic_ns < counter.last_monotonic_ns;
    if (has_restarted && now - counter.last_utc_unix <= 5)
        return expired("Anomalous offline clock freeze across reboot (monotonic reset without wall-clock advance)");
    if (has_restarted) {
        ++counter.boot_epoch;
        counter.last_monotonic_ns = 0;
    }
    // Parts of a second are left for the next check, or many short steps would count as none.
    uint64_t const passed = (monotonic_ns - counter.last_monotonic_ns) / SECOND_NS;
    counter.accumulated_offline_s += passed;
    counter.last_monotonic_ns += passed * SECOND_NS;
    counter.last_utc_unix = std::max(counter.last_utc_unix, now);

    auto const elapsed = int64_t(std::min(counter.accumulated_offline_s, uint64_t(INT64_MAX)));
    int64_t const wall = std::max(int64_t(0), now - lease.issued_at_unix);
    if (lease.max_offline_seconds == 0)
        return std::max(elapsed, wall) > ZERO_GRACE_S ? Result<void>(expired("Zero-offline-grace lease expired"))
                                                      : Result<void>();
    auto const most = int64_t(lease.max_offline_seconds);
    if (elapsed > most)
        return expired(fmt::format("Monotonic elapsed {}s exceeded max_offline_seconds {}s", elapsed, most));
    if (wall > most)
        return expired(fmt::format("Wall-clock elapsed {}s exceeded max_offline_seconds {}s", wall, most));
    return {};
}

Result<void> KeyLeases::close(Storage& storage, std::string const& tenant, LeaseState const& state, Error why)
{
    {
        std::scoped_lock const lock(m_mutex);
        m_tenants.erase(tenant);
    }
    if (!state.read_access_locked) {
        auto const closed =
            storage.write_system([&](Connection& system) { return storage::close_lease(system, tenant, state); });
        if (!closed)
            log::warn(TARGET, "The vaults of '{}' stay closed for now only: {}", tenant, closed.error().message);
    }
    return fail(std::move(why));
}

Result<void> KeyLeases::resolve_org_db_key(
    Storage& storage, std::string_view tenant, int64_t now, uint64_t monotonic_ns)
{
    constexpr uint64_t BETWEEN_NOTES_NS = 60 * SECOND_NS;
    constexpr int64_t CLOCK_TOLERANCE_S = 60;
    TRY(m_gate.pass());
    std::string const name(text::trim(tenant));
    auto const read = storage.read_system([&](Connection& system) { return storage::read_lease_state(system, name); });
    if (!read)
        return fail(read.error().prefixed("Key lease cryptographic error: "));
    if (!*read)
        return fail(ErrorCode::Locked, "Enterprise tenant is not enrolled");
    LeaseState const& state = **read;
    if (state.pending_shred_command_id) // for as long as it takes
        return fail(ErrorCode::Locked,
            fmt::format("Pending remote SHRED command '{}' blocks vault mount", *state.pending_shred_command_id));
    if (state.read_access_locked)
        return close(storage, name, state, {ErrorCode::Locked, "Corporate vault read access is locked"});
    // What isn't lent for a time can't be prolonged by the clock.
    bool const is_lent = state.sealed_lease_json || state.space_keys;
    if (is_lent && state.last_seen_unix > 0 && state.last_seen_unix - CLOCK_TOLERANCE_S > now)
        return close(storage, name, state,
            {ErrorCode::Locked,
                fmt::format(
                    "OS wall-clock rollback detected (system_utc={} < last_seen_utc={}); corporate vaults locked", now,
                    state.last_seen_unix)});

    if (auto const opened = bring_up_to_date(storage, name, state); !opened) {
        // What can't be unsealed for now says nothing about the lease.
        if (opened.error().code == ErrorCode::Locked)
            return fail(opened.error());
        return close(storage, name, state, expired(opened.error().message).value());
    }

    std::optional<std::string> counter;
    {
        std::unique_lock lock(m_mutex);
        Held& held = m_tenants[name];
        if (auto const allowed = held.lease ? check(held, now, monotonic_ns) : Result<void>(); !allowed) {
            lock.unlock();
            return close(storage, name, state, allowed.error());
        }
        // Less after the machine was started again.
        if (monotonic_ns >= held.noted_monotonic_ns && monotonic_ns - held.noted_monotonic_ns < BETWEEN_NOTES_NS)
            return {};
        held.noted_monotonic_ns = monotonic_ns;
        if (held.lease)
            counter = records::serialize(held.counter);
    }
    if (auto const noted = note(storage, name, state, counter, now, monotonic_ns); !noted)
        log::warn(TARGET, "The lease check of '{}' isn't noted: {}", name, noted.error().message);
    return {};
}

Result<void> KeyLeases::note(Storage& storage, std::string const& tenant, LeaseState const& state,
    std::optional<std::string> counter, int64_t now, uint64_t monotonic_ns)
{
    if (counter) {
        counter = TRY(sealing(storage).seal_text(*counter));
        std::scoped_lock const lock(m_mutex);
        m_tenants[tenant].sealed_counter = counter;
    }
    return storage.write_system([&](Connection& system) {
        return storage::note_lease_check(system, tenant, state, counter, now, monotonic_ns);
    });
}

std::optional<SecretBytes> KeyLeases::held_organisation_key(std::string_view tenant)
{
    std::scoped_lock const lock(m_mutex);
    auto const held = m_tenants.find(text::trim(tenant));
    return held != m_tenants.end() && held->second.lease ? std::optional(held->second.lease->key.copy()) : std::nullopt;
}

std::optional<SecretBytes> KeyLeases::stored_organisation_key(Storage& storage, std::string_view tenant)
{
    auto const state =
        storage.read_system([&](Connection& system) { return storage::read_lease_state(system, text::trim(tenant)); });
    if (!state || !*state || !(*state)->sealed_lease_json)
        return std::nullopt;
    auto lease = unseal_lease(storage, *(*state)->sealed_lease_json);
    return lease ? std::optional(std::move(lease->key)) : std::nullopt;
}

std::optional<storage::OrganisationLeases::SpaceKey> KeyLeases::held_space_key(std::string_view space)
{
    std::scoped_lock const lock(m_mutex);
    for (auto const& [tenant, held] : m_tenants) {
        auto const found = held.spaces.find(space);
        if (found != held.spaces.end())
            return SpaceKey {found->second.keys.front().key.copy(), found->second.expires_at_unix};
    }
    return std::nullopt;
}

std::optional<SecretBytes> KeyLeases::stored_space_key(
    Storage& storage, std::string_view tenant, std::string_view space)
{
    auto const state =
        storage.read_system([&](Connection& system) { return storage::read_lease_state(system, text::trim(tenant)); });
    if (!state || !*state || !(*state)->space_keys)
        return std::nullopt;
    auto spaces = unseal_spaces(storage, *(*state)->space_keys);
    auto const found = spaces ? spaces->find(space) : Spaces::iterator();
    return spaces && found != spaces->end() ? std::optional(std::move(found->second.keys.front().key)) : std::nullopt;
}

void KeyLeases::forget_tenant(std::string_view tenant)
{
    std::scoped_lock const lock(m_mutex);
    if (auto const held = m_tenants.find(text::trim(tenant)); held != m_tenants.end())
        m_tenants.erase(held);
}

Result<void> KeyLeases::erase_space_keys(
    Storage& storage, std::string_view tenant, std::vector<std::string> const& erased)
{
    std::string_view const name = text::trim(tenant);
    auto const state =
        TRY(storage.read_system([&](Connection& system) { return storage::read_lease_state(system, name); }));
    if (state && state->space_keys) {
        auto known = unseal_spaces(storage, *state->space_keys);
        if (!known && known.error().code != ErrorCode::Unreadable)
            return fail(std::move(known).error());
        Spaces spaces = known ? std::move(*known) : Spaces();
        std::erase_if(spaces, [&](auto const& space) { return is_one_of(space.first, erased); });
        TRY(store(storage, name, spaces));
    }
    for (std::string const& space : erased)
        forget_space_key(space);
    return {};
}

void KeyLeases::forget_space_key(std::string_view space)
{
    std::scoped_lock const lock(m_mutex);
    for (auto& [tenant, held] : m_tenants) {
        if (auto const found = held.spaces.find(space); found != held.spaces.end())
            held.spaces.erase(found);
    }
}

std::vector<SecretBytes> KeyLeases::shared_space_keys(std::string_view space)
{
    std::scoped_lock const lock(m_mutex);
    std::multimap<uint32_t, SecretBytes, std::greater<>> by_epoch;
    for (auto const& [tenant, held] : m_tenants) {
        auto const found = held.spaces.find(space);
        for (size_t i = 0; found != held.spaces.end() && i < found->second.keys.size(); ++i)
            by_epoch.emplace(found->second.keys[i].epoch, found->second.keys[i].key.copy());
    }
    std::vector<SecretBytes> keys;
    for (auto& [epoch, key] : by_epoch)
        keys.push_back(std::move(key));
    return keys;
}

} // namespace vembra::enterprise
