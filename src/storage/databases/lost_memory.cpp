#include "storage/databases/lost_memory.h"

#include "platform/placed_file.h"
#include "storage/databases/database_key.h"
#include "storage/databases/kept_copy.h"
#include "storage/databases/mending.h"
#include "storage/databases/vault_files.h"
#include "storage/program/settings.h"

#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::storage {

static constexpr std::string_view VAULT_NOTE = "personal_vault_made";

Result<void> refuse_to_replace(fs::path const& system, fs::path const& personal)
{
    // The first start makes the personal vault's key when the system database is there.
    bool const has_vault = has_content(personal) || has_content(database_key_file_path(personal));
    if (has_content(system) || has_content(kept_copy_of(system)) || !has_vault)
        return {};
    return fail(ErrorCode::Unreadable,
        fmt::format("{} is missing, and only the keys in it open the memory in {}.", system.string(),
            personal.parent_path().string()));
}

Result<void> refuse_lost_vault(Connection& system, fs::path const& personal)
{
    if (has_content(personal) || has_content(kept_copy_of(personal)) || !TRY(get_setting(system, VAULT_NOTE)))
        return {};
    return fail(ErrorCode::Unreadable, fmt::format("{} is missing or empty.", personal.string()));
}

void note_vault(Connection& system)
{
    // What can't be noted now is noted at the next start.
    if (auto const noted = get_setting(system, VAULT_NOTE); noted && !*noted)
        (void)set_setting(system, VAULT_NOTE, "1");
}

Error with_advice(Error error)
{
    if (error.code != ErrorCode::Unreadable)
        return error;
    std::string_view const end = error.message.ends_with('.') ? "" : ".";
    return {error.code,
        fmt::format("{}{} If you have a copy of that folder, put the file back from there. Otherwise \"vembra "
                    "--start-empty\" goes on with an empty memory, into which you can import a backup. What is left of "
                    "the old one is kept.",
            error.message, end)};
}

static Result<void> set_aside(fs::path const& file)
{
    std::error_code error;
    if (fs::exists(fs::symlink_status(file, error)))
        TRY(platform::move_into_place(file, damaged_file_of(file)));
    return {};
}

static Result<void> set_database_aside(fs::path const& database)
{
    for (std::string_view suffix : {"-wal", ".copy", ""})
        TRY(set_aside(with_suffix(database, suffix)));
    std::error_code ignored;
    fs::remove(with_suffix(database, "-shm"), ignored);
    return {};
}

static Result<std::shared_ptr<Database>> open_with_key(
    fs::path const& path, platform::SecretProtector& protector, Database::Role role)
{
    if (!has_content(path) && !has_content(kept_copy_of(path)))
        return fail(ErrorCode::Unreadable, "There is none");
    return open_sound(path, TRY(load_or_protect_sqlcipher_key(path, protector)), protector, role);
}

Result<void> set_unreadable_memory_aside(fs::path const& system, platform::SecretProtector& protector)
{
    fs::path const personal = vaults_folder(system) / "personal.db";
    auto const opening = TRY(lock_opening(with_suffix(system, ".lock")));
    auto const has_failed = [](auto const& opened) { return !opened && opened.error().code != ErrorCode::Unreadable; };

    auto const keys = open_with_key(system, protector, Database::Role::System);
    if (has_failed(keys))
        return fail(keys.error());
    if (!keys) {
        for (fs::path const& database : {system, personal}) {
            TRY(set_database_aside(database));
            TRY(set_aside(database_key_file_path(database)));
        }
        return {};
    }
    auto const vault = open_with_key(personal, protector, Database::Role::Vault);
    if (has_failed(vault))
        return fail(vault.error());
    if (vault)
        return fail(ErrorCode::Invalid, "The memory opens, and stays as it is.");
    TRY(set_database_aside(personal));
    if (auto const key = load_or_protect_sqlcipher_key(personal, protector); !key)
        TRY(set_aside(database_key_file_path(personal)));
    TRY((*keys)->writer()->run("DELETE FROM daemon_kv_settings WHERE setting_key = ?1", VAULT_NOTE));
    return {};
}

} // namespace vembra::storage
