#include "storage/databases/kept_copy.h"

#include "base/lists.h"
#include "base/log.h"
#include "platform/files.h"
#include "platform/placed_file.h"
#include "storage/databases/connection.h"
#include "storage/databases/schema.h"
#include "storage/databases/vault_files.h"

#include <array>
#include <chrono>
#include <fmt/format.h>
#include <sqlite3.h>
#include <thread>

namespace fs = std::filesystem;

namespace vembra::storage {

namespace {
enum class Pace { Gentle, AtOnce };

// A disk with less than this is nearly full: programs begin to fail there.
constexpr uintmax_t LEFT_FREE = 1'073'741'824;

Result<void> refuse_to_fill_disk(fs::path const& database)
{
    std::error_code error;
    uintmax_t const size = fs::file_size(database, error);
    uintmax_t const free = error ? 0 : fs::space(database, error).available;
    if (error)
        return fail(storage_io_error(database, error));
    if (free < size + LEFT_FREE)
        return fail(ErrorCode::Full, fmt::format("There is too little space for a copy of {}", database.string()));
    return {};
}

// Others go on writing meanwhile.
Result<void> copy_one_moment(Connection& from, Connection& to, Pace pace, std::stop_token const& stop)
{
    constexpr int PAGES = 500;
    Transaction const moment = TRY(from.snapshot());
    TRY(from.one<int>("PRAGMA schema_version")); // it begins with the first look
    sqlite3_backup* const copying = sqlite3_backup_init(to.handle(), "main", from.handle(), "main");
    int result = copying ? SQLITE_OK : SQLITE_ERROR;
    while (result == SQLITE_OK && !stop.stop_requested()) {
        auto const began = std::chrono::steady_clock::now();
        result = sqlite3_backup_step(copying, PAGES);
        if (pace == Pace::Gentle)
            std::this_thread::sleep_for(std::chrono::steady_clock::now() - began);
    }
    sqlite3_backup_finish(copying);
    if (result == SQLITE_OK)
        return fail(ErrorCode::Cancelled, "The copy was given up");
    if (result != SQLITE_DONE)
        return fail(is_one_of(result & 0xff, std::array {SQLITE_NOMEM, SQLITE_CORRUPT, SQLITE_NOTADB})
                ? ErrorCode::Unreadable
                : ErrorCode::Database,
            fmt::format("SQLite error: {}", sqlite3_errstr(result)));
    return {};
}

Result<void> make_copy(
    fs::path const& database, fs::path const& made, SecretBytes const& key, Pace pace, std::stop_token const& stop)
{
    auto const from = TRY(Connection::open_keyed(database.string(), key, Connection::Mode::ReadWrite));
    TRY(apply_connection_settings(*from));
    auto const to = TRY(Connection::open_keyed(made.string(), key));
    TRY(to->execute("PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; PRAGMA cache_size = -4096"));
    TRY(copy_one_moment(*from, *to, pace, stop));
    TRY(to->execute("PRAGMA journal_mode = DELETE")); // so that it is one file, whoever reads it
    return pace == Pace::Gentle ? check_soundness(*to) : Result<void>(); // an erasure replaces any copy
}

Result<void> renew(fs::path const& database, SecretBytes const& key, Pace pace, std::stop_token const& stop)
{
    TRY(refuse_to_fill_disk(database));
    fs::path const copy = kept_copy_of(database);
    fs::path const made = with_suffix(copy, ".new");
    auto const remove_made = [&] {
        std::error_code ignored;
        for (std::string_view suffix : {"", "-wal", "-shm", "-journal"})
            fs::remove(with_suffix(made, suffix), ignored);
    };
    remove_made();
    auto done = make_copy(database, made, key, pace, stop);
    if (done)
        done = platform::move_into_place(made, copy);
    if (!done)
        remove_made();
    return done;
}

// Of a program that was killed at it. Until a new copy has its place, the former one has both names.
void remove_former(fs::path const& former, fs::path const& copy)
{
    std::error_code ignored;
    if (fs::equivalent(former, copy, ignored))
        fs::remove(former, ignored);
    else
        platform::secure_delete_file(former);
}

Result<platform::FileLock> lock_copying(fs::path const& database, std::chrono::milliseconds patience)
{
    return platform::FileLock::acquire(with_suffix(kept_copy_of(database), ".lock"), patience);
}
} // namespace

fs::path kept_copy_of(fs::path const& database)
{
    return with_suffix(database, ".copy");
}

fs::path damaged_file_of(fs::path const& database)
{
    return with_suffix(database, ".damaged");
}

bool is_copy_due(fs::path const& database)
{
    constexpr std::chrono::hours OLD_AFTER(20);
    std::error_code error;
    auto const made = fs::last_write_time(kept_copy_of(database), error);
    auto const age = fs::file_time_type::clock::now() - made;
    return error || age > OLD_AFTER || age < std::chrono::hours(0);
}

Result<void> check_soundness(Connection& db)
{
    std::string const answer = TRY(db.one<std::string>("PRAGMA integrity_check(1)"));
    if (answer != "ok")
        return fail(ErrorCode::Unreadable, "The database is damaged: " + answer);
    return {};
}

Result<void> renew_kept_copy(fs::path const& database, SecretBytes const& key, std::stop_token stop)
{
    auto const lock = TRY(lock_copying(database, std::chrono::milliseconds(0)));
    remove_former(with_suffix(kept_copy_of(database), ".former"), kept_copy_of(database));
    return renew(database, key, Pace::Gentle, stop);
}

void erase_from_copies(fs::path const& database, SecretBytes const& key)
{
    for (std::string_view suffix : {"", "-wal", ".copy"}) // of a memory that was set aside, too
        platform::secure_delete_file(damaged_file_of(with_suffix(database, suffix)));
    platform::secure_delete_file(with_suffix(database, ".mended")); // of a mending that was cut short
    fs::path const copy = kept_copy_of(database);
    // Another program may be at a copy that it began before the erasure.
    auto const lock = lock_copying(database, std::chrono::minutes(10));
    fs::path const former = with_suffix(copy, ".former");
    remove_former(former, copy);
    if (!has_content(copy))
        return;
    std::error_code ignored;
    fs::create_hard_link(copy, former, ignored); // to be wiped once the new one has its place
    if (auto const renewed = renew(database, key, Pace::AtOnce, {}); !renewed) {
        log::warn("vembra_storage", "{} is removed after an erasure, and can't be made anew for now: {}", copy.string(),
            renewed.error().message);
        platform::secure_delete_file(copy);
    }
    platform::secure_delete_file(former);
}

} // namespace vembra::storage
