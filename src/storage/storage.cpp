#include "storage/storage.h"

#include "base/log.h"
#include "platform/files.h"
#include "platform/secret_protector.h"
#include "storage/databases/database_key.h"
#include "storage/databases/full_text.h"
#include "storage/databases/lost_memory.h"
#include "storage/databases/mending.h"
#include "storage/databases/upgrades/plaintext_conversion.h"
#include "storage/databases/vault_files.h"
#include "storage/program/device_id.h"
#include "storage/program/legal_holds.h"
#include "storage/program/settings.h"
#include "storage/sync/sync_state.h"
#include "storage/vaults/audit_keys.h"
#include "storage/vaults/isolated_vaults.h"
#include "storage/vaults/key_changes.h"
#include "storage/vaults/vault_keys.h"
#include "vector/index_cache.h"

#include <algorithm>
#include <atomic>
#include <fmt/format.h>
#include <iterator>
#include <unordered_set>

namespace fs = std::filesystem;

namespace vembra::storage {

struct Storage::State {
    StorageOptions options;
    std::shared_ptr<Database> system;
    std::shared_ptr<Database> personal;
    std::unique_ptr<protocol::HlcClock> clock;
    std::unique_ptr<VaultKeys> keys;
    std::atomic<int32_t> key_change = 0; // the last one in the personal database that `keys` knows of
    std::unique_ptr<AuditKeys> audit_keys;
    std::unique_ptr<vector::HnswIndexCache> vector_indexes;
    std::unique_ptr<IsolatedVaults> isolated;
};

static Result<std::shared_ptr<Database>> keyed_open(
    fs::path const& path, platform::SecretProtector& protector, Database::Role role)
{
    SecretBytes const key = TRY(load_or_protect_sqlcipher_key(path, protector));
    auto database = open_sound(path, key, protector, role);
    if (!database)
        return fail(database.error().prefixed(fmt::format("{} can't be opened: ", path.string())));
    return database;
}

struct OpenedDatabases {
    std::shared_ptr<Database> system;
    std::shared_ptr<Database> personal;
};

// Two programs that start together must end with one set of keys.
static Result<OpenedDatabases> open_databases(
    fs::path const& system, fs::path const& vaults, fs::path const& opening_lock, platform::SecretProtector& protector)
{
    fs::path const personal = vaults / "personal.db";
    auto const opening = TRY(lock_opening(opening_lock));
    for (fs::path const& file : {system, personal})
        TRY(take_back_unfinished_conversion(file));
    TRY(refuse_to_replace(system, personal));
    OpenedDatabases opened {.system = TRY(keyed_open(system, protector, Database::Role::System))};
    TRY(refuse_lost_vault(*opened.system->reader(), personal));
    opened.personal = TRY(keyed_open(personal, protector, Database::Role::Vault));
    note_vault(*opened.system->writer());
    keep_to_owner(system);
    return opened;
}

// Without its stored name the installation works under another one until it ends.
static std::string device_id(Storage& storage)
{
    auto stored = get_or_create_device_id(storage);
    if (stored)
        return std::move(*stored);
    log::warn("vembra_storage", "The device's identifier can't be read or stored: {}", stored.error().message);
    return protocol::generate_device_id();
}

Result<std::shared_ptr<Storage>> Storage::open(StorageOptions options)
{
    if (!options.protector)
        options.protector = platform::user_secret_protector();
    std::shared_ptr<Storage> const storage(new Storage(std::make_unique<State>()));
    State& state = *storage->m_state;
    state.options = std::move(options);

    fs::path const& database = state.options.database;
    fs::path const vaults = vaults_folder(database);
    fs::path const opening_lock = with_suffix(database, ".lock");
    TRY(create_data_folder(vaults)); // beside the database, so this makes its folder too
    auto opened = open_databases(database, vaults, opening_lock, *state.options.protector);
    if (!opened)
        return fail(with_advice(opened.error()));
    state.system = std::move(opened->system);
    state.personal = std::move(opened->personal);
    state.key_change = TRY(last_key_change(*state.personal->reader()));
    state.keys = std::make_unique<VaultKeys>(state.system, state.options.protector, state.options.leases);
    state.audit_keys = std::make_unique<AuditKeys>(state.system, state.options.protector, *state.keys);
    state.vector_indexes = std::make_unique<vector::HnswIndexCache>(vector_cache_folder(database), vaults);
    state.isolated = std::make_unique<IsolatedVaults>(IsolatedVaults::Surroundings {
        .storage = *storage,
        .system = state.system,
        .keys = *state.keys,
        .leases = state.options.leases,
        .vector_indexes = *state.vector_indexes,
        .protector = state.options.protector,
        .vaults_folder = vaults,
        .opening_lock = opening_lock,
    });

    state.clock = std::make_unique<protocol::HlcClock>(device_id(*storage), std::string_view(), *state.options.clock);
    storage->do_upkeep();
    storage->start_clock();
    return storage;
}

void Storage::do_upkeep()
{
    for (UpkeepStep const& step : m_state->options.upkeep) {
        if (auto done = step.run(*this); !done)
            log::warn("vembra_storage", "{}: {}", step.failure, done.error().message);
    }
}

// Above everything that is stored, or a message would count as older than what it tells of.
void Storage::start_clock()
{
    auto const vaults = list_vault_ids();
    if (!vaults)
        log::warn("vembra_storage", "The clock starts without the stored stamps: {}", vaults.error().message);
    for (VaultId const& vault : vaults.value_or(std::vector<VaultId>())) {
        if (auto const stamp = read(vault, sync::max_local_hlc); !stamp)
            log::warn("vembra_storage", "The clock starts without the stamps of vault '{}': {}", vault.text(),
                stamp.error().message);
        else if (*stamp)
            hlc().pass(**stamp);
    }
}

Storage::Storage(std::unique_ptr<State> state)
    : m_state(std::move(state))
{
}
Storage::~Storage() = default;

fs::path const& Storage::database_path() const
{
    return m_state->options.database;
}
vector::HnswIndexCache& Storage::vector_indexes()
{
    return *m_state->vector_indexes;
}

Database::Locked Storage::lock(Database& database, Access access)
{
    if (access == Access::Read)
        return database.reader();
    Database::Locked writer = database.writer();
    writer->use_clock(m_state->clock.get());
    return writer;
}

Database::Locked Storage::lock_system(Access access)
{
    return lock(*m_state->system, access);
}

Result<Database::Locked> Storage::lock_vault(VaultId const& vault, Access access)
{
    if (!vault.is_isolated())
        return lock(*m_state->personal, access);
    std::shared_ptr<Database> const database =
        TRY(m_state->isolated->open(vault, access == Access::Write ? Missing::Create : Missing::LeaveMissing));
    return database ? lock(*database, access) : Database::Locked();
}

// One vault that can't be opened for now must not keep the others from being served.
Result<std::vector<VaultId>> Storage::list_vault_ids()
{
    std::vector<VaultId> known;
    TRY(read_system([&](Connection& system) {
        return system.each("SELECT vault_id FROM vault_profiles ORDER BY created_at_ms ASC",
            [&](Row const& row) { known.emplace_back(row.text(0)); });
    }));
    std::ranges::copy(m_state->isolated->opened(), std::back_inserter(known));

    std::vector<VaultId> served {VaultId::personal()};
    std::unordered_set<VaultId> seen;
    for (VaultId const& vault : known) {
        if (!vault.is_isolated() || !seen.insert(vault).second)
            continue;
        auto const database = m_state->isolated->open(vault, Missing::LeaveMissing);
        if (database && *database)
            served.push_back(vault);
        else if (!database && database.error().code != ErrorCode::Locked)
            log::warn("vembra_storage", "Vault '{}' is left out: {}", vault.text(), database.error().message);
    }
    return served;
}

Result<void> Storage::write_each_vault(std::function<Result<void>(VaultId const&, Connection&)> const& fn)
{
    for (VaultId const& vault : TRY(list_vault_ids()))
        TRY(write(vault, [&](Connection& db) { return fn(vault, db); }));
    return {};
}

thread_local Storage::Visit* Storage::Visit::s_innermost = nullptr;

Storage::Visit::Visit(Storage const& storage, VaultId const& vault)
    : storage(storage)
    , vault(vault)
    , outer(s_innermost)
{
    s_innermost = this;
}

Storage::Visit::~Visit()
{
    s_innermost = outer;
}

Result<ColumnCipher> const* Storage::cipher_in_use(VaultId const& vault) const
{
    for (Visit const* visit = Visit::s_innermost; visit; visit = visit->outer) {
        if (visit->cipher && &visit->storage == this && visit->vault == vault)
            return &*visit->cipher;
    }
    return nullptr;
}

Result<std::unique_ptr<Storage::Visit>> Storage::begin_visit(VaultId const& vault, Access access, bool needs_cipher)
{
    bool const is_within = cipher_in_use(vault);
    // Asked before the vault is locked. What goes on within a write keeps to what held when that began.
    std::optional<std::vector<std::string>> held;
    if (access == Access::Write && !is_within)
        held = TRY(list_held_vaults(*lock_system(Access::Read)));
    for (bool was_made = false;;) {
        int32_t const key_change = m_state->key_change;
        auto visit = std::make_unique<Visit>(*this, vault);
        if (access == Access::Write)
            visit->cipher = cipher_for_writing(vault);
        else if (needs_cipher)
            visit->cipher = cipher(vault);
        Error const* const missing = visit->cipher && !*visit->cipher ? &visit->cipher->error() : nullptr;
        // A vault that doesn't exist has no key, and nothing to read.
        bool const may_not_exist = missing && access == Access::Read && missing->code == ErrorCode::NoRow;
        if (needs_cipher && missing && (was_made || !may_not_exist))
            return fail(*missing);

        visit->connection = TRY(lock_vault(vault, access));
        if (!visit->connection)
            return visit;
        if (may_not_exist) {
            was_made = true;
            continue;
        }
        if (held)
            TRY(forbid_erasing(*visit->connection, *held));
        visit->transaction.emplace(
            TRY(access == Access::Read ? visit->connection->snapshot() : visit->connection->transaction()));
        if (is_within || !visit->cipher || vault.is_isolated())
            return visit;
        int32_t const last_change = TRY(last_key_change(*visit->connection));
        if (last_change == key_change)
            return visit;

        visit.reset();
        follow_key_change(last_change);
    }
}

void Storage::follow_key_change(int32_t change)
{
    // Whoever replaces the key holds the system database until the new one lies there.
    (void)write_system([](Connection&) { return Result<void>(); });
    m_state->keys->forget_shared();
    m_state->key_change = change;
}

Result<ColumnCipher> Storage::cipher(VaultId const& vault)
{
    if (Result<ColumnCipher> const* const in_use = cipher_in_use(vault)) {
        if (!*in_use)
            return fail(in_use->error());
        return ColumnCipher(vault, (*in_use)->key().copy());
    }
    auto key = m_state->keys->for_columns(vault);
    if (!key && key.error().code == ErrorCode::Locked && vault.is_isolated()) {
        // What its organisation lends is known once it has been asked for the vault.
        TRY(m_state->isolated->open(vault, Missing::LeaveMissing));
        key = m_state->keys->for_columns(vault);
    }
    return ColumnCipher(vault, std::move(TRY(std::move(key))));
}

Result<ColumnCipher> Storage::cipher_for_writing(VaultId const& vault)
{
    auto known = cipher(vault);
    if (known || known.error().code != ErrorCode::NoRow || !vault.is_isolated())
        return known;
    // Opening a new vault first asks its organisation, which may lend the key.
    TRY(m_state->isolated->open(vault, Missing::Create));
    return ColumnCipher(vault, TRY(m_state->keys->of_or_new(vault)));
}

Result<SecretBytes> Storage::audit_key(VaultId const& vault)
{
    return m_state->audit_keys->of(vault);
}

AuditKeys& Storage::audit_keys()
{
    return *m_state->audit_keys;
}

Result<int64_t> Storage::schema_version()
{
    int64_t const version = TRY(read_system([](Connection& db) { return db.one<int64_t>("PRAGMA user_version"); }));
    return std::max<int64_t>(version, 1);
}

Result<void> Storage::sync_system()
{
    return m_state->system->writer()->sync();
}

Result<void> Storage::sync(VaultId const& vault)
{
    Database::Locked const database = TRY(lock_vault(vault, Access::Write));
    return database->sync();
}

Result<void> Storage::compact(VaultId const& vault)
{
    if (auto merged = merge_full_text(*this, vault); !merged) {
        TRY(truncate_log(vault));
        return merged;
    }
    bool moved = false;
    {
        Database::Locked const database = TRY(lock_vault(vault, Access::Write));
        moved = TRY(compact_database(*database));
    }
    return moved ? fill_full_text(*this, vault) : Result<void>();
}

Result<void> Storage::truncate_log(VaultId const& vault)
{
    Database::Locked const database = TRY(lock_vault(vault, Access::Write));
    TRY(database->run("PRAGMA wal_checkpoint(TRUNCATE)"));
    return {};
}

Result<void> Storage::clear_unused_logs()
{
    TRY(m_state->system->writer()->clear_log_if_unused());
    return m_state->personal->writer()->clear_log_if_unused();
}

Result<bool> Storage::has_database(VaultId const& vault)
{
    return read(vault, [](Connection&) -> Result<bool> { return true; });
}

Clock const& Storage::clock() const
{
    return *m_state->options.clock;
}

Result<void> Storage::compact_system()
{
    TRY(compact_database(*m_state->system->writer()));
    return {};
}

Result<void> Storage::write_unlinked(VaultId const& vault, std::function<Result<void>(Connection&)> const& fn)
{
    std::vector<std::string> const held = TRY(list_held_vaults(*lock_system(Access::Read)));
    Database::Locked const database = TRY(lock_vault(vault, Access::Write));
    TRY(forbid_erasing(*database, held));
    TRY(database->execute("PRAGMA foreign_keys = OFF"));
    auto const written = in_transaction(*database, fn);
    TRY(database->execute("PRAGMA foreign_keys = ON"));
    return written;
}

protocol::HlcClock& Storage::hlc()
{
    return *m_state->clock;
}

VaultKeys& Storage::keys()
{
    return *m_state->keys;
}

platform::SecretProtector& Storage::protector()
{
    return *m_state->options.protector;
}

IsolatedVaults& Storage::isolated_vaults()
{
    return *m_state->isolated;
}

} // namespace vembra::storage
