#pragma once

#include "base/result.h"
#include "platform/files.h"
#include "records/vault_id.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

// Where the files of a data folder lie.
namespace vembra::storage {

std::filesystem::path default_workstream_db_path();

std::filesystem::path with_suffix(std::filesystem::path const&, std::string_view suffix); // appended to the whole name
std::filesystem::path database_key_file_path(std::filesystem::path const& database);

std::filesystem::path vaults_folder(std::filesystem::path const& system_database);
std::optional<std::filesystem::path> vector_cache_folder(std::filesystem::path const& system_database);

// Relative to the vaults folder; nothing for a vault that lives in the personal database.
std::optional<std::string> isolated_vault_file_name(VaultId const&);

// Whether a file belongs to the program itself: a database or what lies beside it, a key, an index. Only the engine may
// open a database. When anybody else closes one, the system drops all locks that this process has on it, and the next
// program to end takes the log away from those that still write it.
bool is_own_file(std::filesystem::path const& file, std::filesystem::path const& system_database);

// With the files that the engine keeps beside it. Nothing may have the database open.
void secure_delete_database_files(std::filesystem::path const& database);

Error storage_io_error(std::filesystem::path const&, std::error_code);
Result<bool> file_exists(std::filesystem::path const&); // a failure to look isn't taken for "no", nor is a broken link
bool has_content(std::filesystem::path const& database); // also when that can't be told
Result<void> create_data_folder(std::filesystem::path const&);
// Takes from others what they may read of the databases and of the folders that are the program's own.
void keep_to_owner(std::filesystem::path const& system_database);
// For as long as databases and their keys are opened or made. On a disk that can't be written nothing is made, and no
// lock is needed.
Result<std::optional<platform::FileLock>> lock_opening(std::filesystem::path const&);

} // namespace vembra::storage
