#include "storage/storage.h"

#include "base/log.h"
#include "crypto/hash.h"
#include "crypto/labels.h"
#include "platform/files.h"
#include "platform/secret_protector.h"
#include "storage/audit_keys.h"
#include "storage/database_key.h"
#include "storage/vault_files.h"
#include "storage/vault_keys.h"

#include <fmt/format.h>
#include <unordered_map>

namespace fs = std::filesystem;

namespace vembra::storage {

// The database of an organisation's or a team's vault, opened when it is first needed. Its lock serialises the opening.
struct IsolatedVault {
    std::mutex opening;
    std::shared_ptr<Database> database;
};

struct Storage::State {
    StorageOptions options;
    fs::path vaults_folder;
    std::optional<fs::path> vector_cache_folder;
    std::shared_ptr<Database> system;
    std::shared_ptr<Database> personal;
    std::unique_ptr<VaultKeys> keys;
    std::unique_ptr<AuditKeys> audit_keys;

    std::mutex isolated_mutex;
    std::unordered_map<VaultId, std::shared_ptr<IsolatedVault>> isolated;

    Result<std::shared_ptr<Database>> open_vault_db(VaultId const&, bool create);
    Result<std::shared_ptr<Database>> open_vault_file(VaultId const&, fs::path const&, bool create);
};

static Result<void> create_folder(fs::path const& folder)
{
    std::error_code error;
    fs::create_directories(folder, error);
    if (error)
        return fail(ErrorCode::Io, fmt::format("Storage I/O error: {}: {}", folder.string(), error.message()));
    return {};
}

// Held while database files are keyed and brought up to date, so that two programs that start together end with one
// set of keys.
static Result<platform::FileLock> lock_opening(fs::path const& system_database)
{
    return platform::FileLock::acquire(with_suffix(system_database, ".lock"));
}

static Result<std::shared_ptr<Database>> keyed_open(fs::path const& path, platform::SecretProtector& protector)
{
    SecretBytes const key = TRY(load_or_protect_sqlcipher_key(path, protector));
    return Database::open(path.string(), key, protector);
}

Result<std::shared_ptr<Storage>> Storage::open(StorageOptions options)
{
    auto state = std::make_unique<State>();
    fs::path const database = options.database;
    if (database.has_parent_path())
        TRY(create_folder(database.parent_path()));
    if (!options.protector)
        options.protector = platform::user_secret_protector();
    state->options = std::move(options);
    platform::SecretProtector& protector = *state->options.protector;
    {
        platform::FileLock const opening = TRY(lock_opening(database));
        state->system = TRY(keyed_open(database, protector));
        state->vaults_folder = storage::vaults_folder(database);
        TRY(create_folder(state->vaults_folder));
        state->personal = TRY(keyed_open(state->vaults_folder / "personal.db", protector));
    }
    state->vector_cache_folder = storage::vector_cache_folder(database);
    state->keys = std::make_unique<VaultKeys>(state->system, state->options.protector);
    state->audit_keys = std::make_unique<AuditKeys>(state->system, state->options.protector, *state->keys);
    return std::shared_ptr<Storage>(new Storage(std::move(state)));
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
std::optional<fs::path> Storage::vector_cache_folder() const
{
    return m_state->vector_cache_folder;
}

static Database::Locked lock(Database& database, bool write)
{
    return write ? database.writer() : database.reader();
}

Database::Locked Storage::lock_system(Access access)
{
    return lock(*m_state->system, access == Access::Write);
}

Result<Database::Locked> Storage::lock_vault(VaultId const& vault, Access access)
{
    bool const write = access == Access::Write;
    if (!vault.is_isolated())
        return lock(*m_state->personal, write);
    std::shared_ptr<Database> const database = TRY(m_state->open_vault_db(vault, write));
    return database ? lock(*database, write) : Database::Locked();
}

Result<std::shared_ptr<Database>> Storage::State::open_vault_db(VaultId const& vault, bool create)
{
    std::shared_ptr<IsolatedVault> entry;
    {
        std::scoped_lock const lock(isolated_mutex);
        std::shared_ptr<IsolatedVault>& found = isolated[vault];
        if (!found)
            found = std::make_shared<IsolatedVault>();
        entry = found;
    }
    std::scoped_lock const lock(entry->opening);
    if (!entry->database)
        entry->database = TRY(open_vault_file(vault, vaults_folder / isolated_vault_file_name(vault).value(), create));
    return entry->database;
}

Result<std::shared_ptr<Database>> Storage::State::open_vault_file(
    VaultId const& vault, fs::path const& path, bool create)
{
    if (create) {
        TRY(create_folder(path.parent_path()));
    } else {
        std::error_code error;
        if (!fs::exists(path, error) && !error)
            return std::shared_ptr<Database>();
    }
    auto const vault_key = create ? keys->of_or_new(vault) : keys->of(vault);
    if (!vault_key)
        return fail(ErrorCode::Locked,
            fmt::format(
                "Enterprise vault '{}' is locked: active TPM/Secure Enclave OrgDbKeyLease required", vault.text()));
    SecretBytes const key = crypto::derive_key(crypto::labels::ISOLATED_DATABASE_KEY, vault_key->view());
    platform::FileLock const opening = TRY(lock_opening(options.database));
    return Database::open(path.string(), key, *options.protector);
}

Result<std::vector<VaultId>> Storage::list_vault_ids()
{
    std::vector<VaultId> profiled;
    TRY(read_system([&](Connection& db) {
        return db.each("SELECT vault_id FROM vault_profiles ORDER BY created_at_ms ASC",
            [&](Row const& row) { profiled.emplace_back(row.text(0)); });
    }));
    std::vector<VaultId> served {VaultId::personal()};
    for (VaultId const& vault : profiled) {
        if (!vault.is_isolated())
            continue;
        auto const database = m_state->open_vault_db(vault, false);
        if (!database)
            log::warn("vembra_storage", "Vault '{}' is left out: {}", vault.text(), database.error().message);
        else if (*database)
            served.push_back(vault);
    }
    return served;
}

Result<ColumnCipher> Storage::cipher(VaultId const& vault)
{
    SecretBytes key = TRY(m_state->keys->for_columns(vault));
    return ColumnCipher(vault, std::move(key));
}

Result<ColumnCipher> Storage::cipher_for_writing(VaultId const& vault)
{
    if (!vault.is_isolated())
        return cipher(vault);
    return ColumnCipher(vault, TRY(m_state->keys->of_or_new(vault)));
}

Result<SecretBytes> Storage::audit_key(VaultId const& vault)
{
    return m_state->audit_keys->of(vault);
}

VaultKeys& Storage::keys()
{
    return *m_state->keys;
}

platform::SecretProtector& Storage::protector()
{
    return *m_state->options.protector;
}

} // namespace vembra::storage
