#include "storage/databases/vault_files.h"

#include "platform/data_folders.h"

#include <algorithm>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::storage {

static constexpr char SYSTEM_DATABASE_NAME[] = "vembra_workstream.db";

fs::path default_workstream_db_path()
{
    if (auto folder = platform::local_data_folder())
        return *folder / "Vembra" / SYSTEM_DATABASE_NAME;
    std::error_code error;
    fs::path const here = fs::current_path(error);
    return (error ? fs::path(".") : here) / ".vembra" / SYSTEM_DATABASE_NAME;
}

fs::path with_suffix(fs::path const& path, std::string_view suffix)
{
    fs::path result = path;
    result += suffix;
    return result;
}

fs::path database_key_file_path(fs::path const& database)
{
    return with_suffix(database, ".key");
}

static fs::path parent_or_here(fs::path const& path)
{
    return path.has_parent_path() ? path.parent_path() : fs::path(".");
}

fs::path vaults_folder(fs::path const& system_database)
{
    if (system_database.filename() == SYSTEM_DATABASE_NAME)
        return parent_or_here(system_database) / "vaults";
    fs::path const stem = system_database.has_stem() ? system_database.stem() : fs::path("vembra");
    return parent_or_here(system_database) / with_suffix(stem, ".vaults");
}

std::optional<fs::path> vector_cache_folder(fs::path const& system_database)
{
    if (!system_database.has_parent_path())
        return std::nullopt;
    return system_database.parent_path() / "hnsw_cache";
}

std::optional<std::string> isolated_vault_file_name(VaultId const& vault)
{
    if (vault.is_organisation())
        return "org_" + platform::file_safe_component(vault.body()) + ".db";
    if (vault.is_space())
        return "spaces/" + platform::file_safe_component(vault.body()) + ".db";
    return std::nullopt;
}

static fs::path real_path(fs::path const& path)
{
    std::error_code error;
    fs::path const real = fs::weakly_canonical(path, error);
    return error ? path : real;
}

static bool lies_within(fs::path const& path, fs::path const& folder)
{
    return !folder.empty()
        && std::mismatch(folder.begin(), folder.end(), path.begin(), path.end()).first == folder.end();
}

bool is_own_file(fs::path const& file, fs::path const& system_database)
{
    fs::path const real = real_path(file);
    // The database's own folder may also be one that the user has chosen and keeps documents in.
    std::optional<fs::path> const folders[] = {default_workstream_db_path().parent_path(), platform::secrets_folder(),
        vaults_folder(system_database), vector_cache_folder(system_database)};
    for (std::optional<fs::path> const& folder : folders) {
        if (folder && lies_within(real, real_path(*folder)))
            return true;
    }
    fs::path const database = real_path(system_database);
    return real.parent_path() == database.parent_path()
        && real.filename().native().starts_with(database.filename().native());
}

void secure_delete_database_files(fs::path const& database)
{
    for (std::string_view suffix : {"", "-wal", "-shm", "-journal", ".copy", ".copy.new", ".copy.former", ".damaged"})
        platform::secure_delete_file(with_suffix(database, suffix));
}

Error storage_io_error(fs::path const& path, std::error_code error)
{
    return {ErrorCode::Io, fmt::format("Storage I/O error: {}: {}", path.string(), error.message())};
}

Result<bool> file_exists(fs::path const& path)
{
    std::error_code error;
    fs::file_status const status = fs::symlink_status(path, error);
    if (!fs::status_known(status))
        return fail(storage_io_error(path, error));
    return fs::exists(status);
}

bool has_content(fs::path const& database)
{
    for (std::string_view suffix : {"", "-wal"}) {
        std::error_code error;
        uintmax_t const size = fs::file_size(with_suffix(database, suffix), error);
        if (error ? file_exists(with_suffix(database, suffix)).value_or(true) : size > 0)
            return true;
    }
    return false;
}

static void close_to_others(fs::path const& path)
{
    constexpr fs::perms OTHERS = fs::perms::group_all | fs::perms::others_all;
    std::error_code ignored;
    if ((fs::status(path, ignored).permissions() & OTHERS) != fs::perms::none)
        fs::permissions(path, OTHERS, fs::perm_options::remove, ignored);
}

void keep_to_owner(fs::path const& system_database)
{
    fs::path const folder = parent_or_here(system_database);
    fs::path const vaults = vaults_folder(system_database);
    close_to_others(vaults);
    if (folder == default_workstream_db_path().parent_path()) // else it may be one that the user shares
        close_to_others(folder);
    std::error_code ignored;
    for (fs::directory_entry const& file : fs::directory_iterator(vaults, ignored))
        close_to_others(file);
    for (fs::directory_entry const& file : fs::directory_iterator(folder, ignored)) {
        if (file.path().filename().native().starts_with(system_database.filename().native()))
            close_to_others(file);
    }
}

Result<std::optional<platform::FileLock>> lock_opening(fs::path const& path)
{
    auto lock = platform::FileLock::acquire(path);
    if (lock)
        return std::optional(std::move(*lock));
    if (lock.error().code == ErrorCode::ReadOnly || lock.error().code == ErrorCode::Full)
        return std::nullopt;
    return fail(std::move(lock).error());
}

Result<void> create_data_folder(fs::path const& folder)
{
    if (auto created = platform::create_folders(folder); !created)
        return fail(created.error().prefixed("Storage I/O error: "));
    return {};
}

} // namespace vembra::storage
