#include "storage/vaults/isolated_vaults.h"

#include "base/identifiers.h"
#include "base/text.h"
#include "base/time.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "platform/files.h"
#include "storage/databases/mending.h"
#include "storage/databases/vault_files.h"
#include "storage/program/enterprise_access.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"
#include "storage/vaults/organisation_leases.h"
#include "storage/vaults/vault_keys.h"
#include "vector/index_cache.h"

#include <fmt/format.h>
#include <functional>
#include <map>

namespace fs = std::filesystem;

namespace vembra::storage {

IsolatedVaults::IsolatedVaults(Surroundings around)
    : m_around(std::move(around))
    , m_instance(random_uuid())
{
}

Result<std::shared_ptr<Database>> IsolatedVaults::open(VaultId const& vault, Missing missing, Gates gates)
{
    std::optional<std::string> const file_name = isolated_vault_file_name(vault);
    if (!file_name)
        return std::shared_ptr<Database>();
    if (auto held = held_by_this_thread(vault))
        return held;
    Passage const passage = TRY(gates == Gates::Apply ? pass_gates(vault) : pass_beside_gates(vault));

    std::shared_ptr<Slot> const slot = this->slot(vault);
    {
        std::scoped_lock const lock(slot->opening);
        if (slot->database)
            return slot->database;
        if (passage.zero_disk) {
            if (missing == Missing::Create) {
                slot->database = TRY(open_in_memory(*file_name));
                slot->can_close = false;
            }
            return slot->database;
        }
    }

    fs::path const path = m_around.vaults_folder / *file_name;
    if (missing == Missing::Create)
        TRY(prepare_place(vault, path));
    bool const exists = TRY(file_exists(path));
    if (!exists && missing == Missing::LeaveMissing)
        return std::shared_ptr<Database>();
    // Found outside the slot's lock, because a new key is written to the system database.
    SecretBytes const key = TRY(database_key(vault, exists, passage));

    std::shared_ptr<Database> database;
    {
        std::scoped_lock const lock(slot->opening);
        if (!slot->database) {
            slot->database = TRY(open_file(vault, path, key));
            slot->can_close = true;
        }
        database = slot->database;
    }
    close_least_used();
    return database;
}

// A read or write inside another one of the same vault. Asking for leave again would lock the system database too late.
std::shared_ptr<Database> IsolatedVaults::held_by_this_thread(VaultId const& vault)
{
    std::shared_ptr<Slot> const slot = this->slot(vault);
    std::scoped_lock const lock(slot->opening);
    return slot->database && slot->database->is_held_by_this_thread() ? slot->database : nullptr;
}

void IsolatedVaults::close_least_used()
{
    constexpr size_t MOST_OPEN = 64;
    std::map<uint64_t, std::shared_ptr<Slot>, std::greater<>> slots;
    {
        std::scoped_lock const lock(m_mutex);
        for (auto const& [vault, slot] : m_slots)
            slots.emplace(slot->last_use, slot);
    }
    size_t open = 0;
    for (auto const& [last_use, slot] : slots) {
        std::unique_lock const lock(slot->opening, std::try_to_lock);
        if (!lock || !slot->database || ++open <= MOST_OPEN)
            continue;
        if (slot->can_close && slot->database.use_count() == 1) // others take it only under this lock
            slot->database.reset();
    }
}

std::shared_ptr<IsolatedVaults::Slot> IsolatedVaults::slot(VaultId const& vault)
{
    std::scoped_lock const lock(m_mutex);
    std::shared_ptr<Slot>& slot = m_slots[vault];
    if (!slot)
        slot = std::make_shared<Slot>();
    slot->last_use = ++m_uses;
    return slot;
}

Result<SecretBytes> IsolatedVaults::key_of(VaultId const& vault)
{
    Passage const passage = TRY(pass_gates(vault));
    return database_key(vault, true, passage);
}

// A vault may be used while its organisation has neither closed it nor let its lease run out.
Result<IsolatedVaults::Passage> IsolatedVaults::pass_gates(VaultId const& vault)
{
    LocalEnterpriseState state;
    std::optional<TenantAccess> access;
    bool locked = false;
    {
        Database::Locked const system = m_around.system->reader();
        state = TRY(load_enterprise_state_of(*system, vault));
        locked = TRY(vault_read_access_locked(*system, vault));
        if (locked && state.tenant_id)
            access = TRY(find_tenant_access(*system, *state.tenant_id));
    }
    if (locked) {
        m_around.vector_indexes.invalidate_vault_indexes(vault);
        if (access && !access->pending_shred_command_id) // it may only be that nobody could be asked for long
            return fail(ErrorCode::Locked,
                fmt::format("The memory of '{}' is closed until this computer hears from it again", *state.tenant_id));
        return fail(ErrorCode::Locked,
            fmt::format("READ_ACCESS_LOCKED: Corporate vault '{}' is quiesced pending Legal Hold WORM flush/shred",
                vault.text()));
    }
    Passage passage {.zero_disk = state.zero_disk()};
    if (!state.enrolled() || !state.tenant_id)
        return passage;

    if (auto resolved = resolve_lease(*state.tenant_id); !resolved) {
        forget_tenant_vaults(*state.tenant_id);
        return fail(std::move(resolved).error());
    }
    auto key = current_lease_key(vault);
    if (!key) {
        forget_vault(vault);
        return fail(std::move(key).error());
    }
    passage.lease_key = std::move(*key);
    return passage;
}

// An export reaches a vault that is closed to everybody else, with the keys that this device already holds.
Result<IsolatedVaults::Passage> IsolatedVaults::pass_beside_gates(VaultId const& vault)
{
    Passage passage {.zero_disk = TRY(load_enterprise_state_of(*m_around.system->reader(), vault)).zero_disk()};
    if (!m_around.leases)
        return passage;
    passage.lease_key = TRY(lent_key_beside_gates(vault));
    if (passage.lease_key && vault.is_space())
        passage.lease_key = crypto::derive_key(crypto::labels::SPACE_DATABASE_KEY, passage.lease_key->view());
    return passage;
}

// The stored one is there also after a restart, when nothing has asked for it yet.
Result<std::optional<SecretBytes>> IsolatedVaults::lent_key_beside_gates(VaultId const& vault)
{
    std::string_view const id = text::trim(vault.body());
    if (vault.is_organisation()) {
        auto held = m_around.leases->held_organisation_key(id);
        return held ? std::move(held) : m_around.leases->stored_organisation_key(m_around.storage, id);
    }
    if (auto held = m_around.leases->held_space_key(id))
        return std::optional(std::move(held->key));
    auto const tenant = TRY(load_enterprise_state_of(*m_around.system->reader(), vault)).tenant_id;
    return tenant ? m_around.leases->stored_space_key(m_around.storage, *tenant, id) : std::nullopt;
}

Result<SecretBytes> IsolatedVaults::column_key_beside_gates(VaultId const& vault)
{
    auto key = m_around.keys.of(vault);
    if (key || !m_around.leases || TRY(m_around.keys.has_own_key(vault)))
        return key;
    auto lent = TRY(lent_key_beside_gates(vault));
    return lent ? Result<SecretBytes>(std::move(*lent)) : std::move(key);
}

Result<void> IsolatedVaults::resolve_lease(std::string_view tenant)
{
    if (!m_around.leases)
        return fail(ErrorCode::Locked, "This program can't check the organisation's key lease");
    Clock const& clock = m_around.storage.clock();
    return m_around.leases->resolve_org_db_key(
        m_around.storage, tenant, clock.now_ms() / SECOND_MS, uint64_t(clock.monotonic_ns()));
}

// Nothing when no lease binds the vault.
Result<std::optional<SecretBytes>> IsolatedVaults::current_lease_key(VaultId const& vault)
{
    std::string_view const id = text::trim(vault.body());
    if (vault.is_organisation())
        return m_around.leases->held_organisation_key(id);
    auto const space = m_around.leases->held_space_key(id);
    if (!space)
        return std::optional<SecretBytes>();
    int64_t const now = m_around.storage.clock().now_ms() / SECOND_MS;
    if (now < space->expires_at_unix)
        return std::optional(crypto::derive_key(crypto::labels::SPACE_DATABASE_KEY, space->key.view()));
    // It stays known as ended. Forgotten, it would look as if no lease bound the vault.
    return fail(ErrorCode::Locked,
        fmt::format("SpaceDekLease for '{}' expired at {} (now={})", id, space->expires_at_unix, now));
}

// A database keeps the kind of key that it was made with, whatever its organisation lends later. A key is made only for
// a vault without a file: another one could never open what is there.
Result<SecretBytes> IsolatedVaults::database_key(VaultId const& vault, bool exists, Passage const& passage)
{
    auto const key = exists ? m_around.keys.of(vault) : m_around.keys.of_or_new(vault);
    bool const has_own_key = TRY(m_around.keys.has_own_key(vault));
    if (passage.lease_key && !has_own_key)
        return passage.lease_key->copy();
    if (key && has_own_key)
        return crypto::derive_key(crypto::labels::ISOLATED_DATABASE_KEY, key->view());
    if (!key && key.error().code != ErrorCode::NoRow && key.error().code != ErrorCode::Locked)
        return fail(key.error()); // no unlocking helps
    return fail(ErrorCode::Locked,
        fmt::format("Enterprise vault '{}' is locked: active TPM/Secure Enclave OrgDbKeyLease required", vault.text()));
}

// Earlier versions kept a space's database beside those of the organisations. It moves last, after the log that belongs
// to it, so that an interrupted move goes on at the next opening.
Result<void> IsolatedVaults::prepare_place(VaultId const& vault, fs::path const& path)
{
    TRY(create_data_folder(path.parent_path()));
    if (!vault.is_space() || TRY(file_exists(path)))
        return {};
    fs::path const earlier = m_around.vaults_folder / ("space_" + path.filename().string());
    if (!TRY(file_exists(earlier)))
        return {};
    for (std::string_view suffix : {"-journal", "-shm", "-wal", ""}) {
        fs::path const from = with_suffix(earlier, suffix);
        if (!TRY(file_exists(from)))
            continue;
        std::error_code error;
        fs::rename(from, with_suffix(path, suffix), error);
        if (error)
            return fail(storage_io_error(from, error));
    }
    return {};
}

Result<std::shared_ptr<Database>> IsolatedVaults::open_file(
    VaultId const& vault, fs::path const& path, SecretBytes const& key) const
{
    auto const opening = TRY(lock_opening(m_around.opening_lock));
    platform::secure_delete_file(database_key_file_path(path)); // of a version that kept this key on the disk
    auto database = open_sound(path, key, *m_around.protector, Database::Role::Vault);
    if (!database && database.error().code == ErrorCode::Unreadable)
        return fail(database.error().prefixed(fmt::format("The database of vault '{}' doesn't open with the key now in "
                                                          "force; it may have been made with an organisation's lease, "
                                                          "or without one: ",
            vault.text())));
    return database;
}

Result<std::shared_ptr<Database>> IsolatedVaults::open_in_memory(std::string_view file_name)
{
    std::string name(file_name.substr(0, file_name.rfind(".db")));
    name = text::replace_all(name, "/", "_");
    return Database::open(
        fmt::format("file:vembra_mem_{}_{}?mode=memory&cache=shared", m_instance, name), {}, *m_around.protector);
}

void IsolatedVaults::forget_vault(VaultId const& vault)
{
    std::shared_ptr<Slot> closed; // outside the lock, because closing a database writes its log back
    {
        std::scoped_lock const lock(m_mutex);
        if (auto found = m_slots.extract(vault))
            closed = std::move(found.mapped());
    }
    m_around.keys.forget(vault);
    m_around.vector_indexes.invalidate_vault_indexes(vault);
}

void IsolatedVaults::forget_tenant_vaults(std::string_view tenant)
{
    std::string_view const name = text::trim(tenant);
    std::vector<VaultId> vaults {VaultId("org:" + std::string(name))};
    auto const listed = list_spaces_of_tenant(*m_around.system->reader(), name);
    if (listed)
        vaults.insert(vaults.end(), listed->begin(), listed->end());
    for (VaultId const& vault : vaults)
        forget_vault(vault);
}

std::vector<VaultId> IsolatedVaults::opened()
{
    std::unordered_map<VaultId, std::shared_ptr<Slot>> slots;
    {
        std::scoped_lock const lock(m_mutex);
        slots = m_slots;
    }
    std::vector<VaultId> vaults;
    for (auto const& [vault, slot] : slots) {
        std::scoped_lock const opening(slot->opening);
        if (slot->database)
            vaults.push_back(vault);
    }
    return vaults;
}

} // namespace vembra::storage
