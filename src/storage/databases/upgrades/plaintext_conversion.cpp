#include "storage/databases/upgrades/plaintext_conversion.h"

#include "base/log.h"
#include "platform/files.h"
#include "storage/databases/vault_files.h"

#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::storage {

namespace {
constexpr std::string_view ENCRYPTED = ".sqlcipher.tmp"; // what takes the database's place
constexpr std::string_view REPLACED = ".plaintext.old";
constexpr std::string_view BACKUP = ".pre_sqlcipher.bak";

Result<void> move_file(fs::path const& from, fs::path const& to)
{
    std::error_code error;
    fs::rename(from, to, error);
    return error ? Result<void>(fail(storage_io_error(from, error))) : Result<void>();
}

// Only the engine opens the file, because closing it otherwise would drop the locks of this process.
bool is_in_clear(fs::path const& database)
{
    auto const connection = Connection::open(database.string(), Connection::Mode::ReadWrite);
    return connection && (*connection)->one<int>("SELECT COUNT(*) FROM sqlite_master").value_or(0) > 0;
}

// Leaves the file itself complete, without a log.
Result<int> settle(fs::path const& database)
{
    auto const plain = TRY(Connection::open(database.string(), Connection::Mode::ReadWrite));
    TRY(plain->run("PRAGMA wal_checkpoint(TRUNCATE)"));
    return plain->one<int>("PRAGMA user_version");
}

Result<void> export_encrypted(fs::path const& from, fs::path const& to, SecretBytes const& key, int version)
{
    auto const plain = TRY(Connection::open(from.string())); // may make files, so that the attached one is made
    TRY(plain->run("ATTACH DATABASE ?1 AS encrypted KEY ?2", to.string(), raw_key_text(key).text()));
    TRY(plain->run("SELECT sqlcipher_export('encrypted')"));
    TRY(plain->execute(fmt::format("PRAGMA encrypted.user_version = {}", version)));
    return plain->execute("DETACH DATABASE encrypted");
}

Result<void> check(fs::path const& database, SecretBytes const& key)
{
    auto const connection = TRY(Connection::open_keyed(database.string(), key));
    std::string const answer = TRY(connection->one<std::string>("PRAGMA integrity_check"));
    if (answer != "ok")
        return fail(ErrorCode::Unreadable, "SQLCipher migration integrity_check failed: " + answer);
    return {};
}

Result<void> convert(fs::path const& database, SecretBytes const& key)
{
    fs::path const encrypted = with_suffix(database, ENCRYPTED);
    fs::path const replaced = with_suffix(database, REPLACED);
    fs::path const backup = with_suffix(database, BACKUP);
    secure_delete_database_files(encrypted);
    int const version = TRY(settle(database));
    if (!TRY(file_exists(backup))) {
        std::error_code error;
        fs::copy_file(database, backup, error);
        if (error)
            return fail(storage_io_error(backup, error));
    }
    TRY(export_encrypted(database, encrypted, key, version));
    TRY(check(encrypted, key));
    for (std::string_view suffix : {"-wal", "-shm", "-journal"})
        platform::secure_delete_file(with_suffix(database, suffix));
    TRY(move_file(database, replaced));
    if (auto const swapped = move_file(encrypted, database); !swapped) {
        (void)move_file(replaced, database);
        return swapped;
    }
    log::info("vembra_storage", "Migrated plaintext SQLite database at {} to SQLCipher AES-256 encryption",
        database.string());
    return {};
}

// What was in clear goes only when the database that took its place is known to be whole.
Result<void> remove_copies(fs::path const& database, SecretBytes const& key)
{
    bool has_copies = false;
    for (std::string_view suffix : {ENCRYPTED, REPLACED, BACKUP})
        has_copies |= TRY(file_exists(with_suffix(database, suffix)));
    if (!has_copies)
        return {};
    TRY(check(database, key));
    for (std::string_view suffix : {ENCRYPTED, REPLACED, BACKUP})
        secure_delete_database_files(with_suffix(database, suffix));
    return {};
}
} // namespace

Result<void> take_back_unfinished_conversion(fs::path const& database)
{
    for (std::string_view suffix : {REPLACED, BACKUP}) {
        fs::path const copy = with_suffix(database, suffix);
        if (!TRY(file_exists(database)) && TRY(file_exists(copy)))
            TRY(move_file(copy, database));
    }
    return {};
}

Result<std::shared_ptr<Database>> open_or_convert(
    fs::path const& path, SecretBytes const& key, platform::SecretProtector& protector, Database::Role role)
{
    auto database = Database::open(path.string(), key, protector, role);
    if (!database && database.error().code == ErrorCode::Unreadable && is_in_clear(path)) {
        TRY(convert(path, key));
        database = Database::open(path.string(), key, protector, role);
    }
    if (database)
        TRY(remove_copies(path, key));
    return database;
}

} // namespace vembra::storage
