#include "enterprise/leaving/vault_erasure.h"

#include "platform/files.h"
#include "storage/databases/vault_files.h"
#include "storage/storage.h"
#include "storage/vaults/isolated_vaults.h"
#include "vector/index_cache.h"

#include <filesystem>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::enterprise {

// Earlier versions kept a space's database beside those of the organisations, and one that wasn't opened since is
// there.
static std::vector<fs::path> databases_of(VaultId const& vault)
{
    fs::path const file = storage::isolated_vault_file_name(vault).value_or("");
    if (vault.is_space())
        return {file, "space_" + file.filename().string()};
    return {file};
}

bool share_files(VaultId const& one, VaultId const& other)
{
    return storage::isolated_vault_file_name(one) == storage::isolated_vault_file_name(other);
}

// Whatever lies beside a database begins with its whole name. No vault's name has a dot, so that no other one's does.
Result<std::vector<std::string>> list_vault_files(storage::Storage& storage, VaultId const& vault)
{
    fs::path const folder = storage::vaults_folder(storage.database_path());
    std::vector<std::string> found;
    if (!vault.is_isolated())
        return fail(ErrorCode::Invalid, "Refusing to shred personal vault");
    for (fs::path const& database : databases_of(vault)) {
        fs::path const place = (folder / database).parent_path();
        if (!TRY(storage::file_exists(place)))
            continue;
        std::error_code error;
        fs::directory_iterator files(place, error);
        for (; !error && files != fs::directory_iterator(); files.increment(error)) {
            std::string const name = files->path().filename().string();
            if (name.starts_with(database.filename().string()))
                found.push_back((database.parent_path() / name).string());
        }
        if (error)
            return fail(storage::storage_io_error(place, error));
    }
    return found;
}

Result<void> erase_vault_files(storage::Storage& storage, VaultId const& vault)
{
    // Whoever opens a database now would find half of it.
    auto const opening = TRY(storage::lock_opening(storage::with_suffix(storage.database_path(), ".lock")));
    storage.isolated_vaults().forget_vault(vault);
    storage.vector_indexes().remove_vault_index_snapshots(vault);
    fs::path const folder = storage::vaults_folder(storage.database_path());
    for (std::string const& file : TRY(list_vault_files(storage, vault)))
        platform::secure_delete_file(folder / file);
    if (auto const left = TRY(list_vault_files(storage, vault)); !left.empty())
        return fail(ErrorCode::Io,
            fmt::format("{} of vault '{}' can't be erased", (folder / left.front()).string(), vault.text()));
    return {};
}

} // namespace vembra::enterprise
