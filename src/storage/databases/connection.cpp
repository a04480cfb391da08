#include "storage/databases/connection.h"

#include "protocol/hlc.h"
#include "storage/erasure/marks.h"
#include "storage/sync/future_stamps.h"
#include "storage/sync/sync_state.h"

#include <cerrno>
#include <fmt/format.h>
#include <sqlite3.h>

namespace vembra::storage {

static ErrorCode code_of(int result)
{
    switch (result & 0xff) {
    case SQLITE_BUSY:
        return ErrorCode::Busy;
    case SQLITE_LOCKED:
        return ErrorCode::TableLocked;
    case SQLITE_READONLY:
        return ErrorCode::ReadOnly;
    case SQLITE_IOERR:
        return ErrorCode::Io;
    case SQLITE_FULL:
        return ErrorCode::Full;
    case SQLITE_CANTOPEN:
        return ErrorCode::CantOpen;
    case SQLITE_NOTADB:
    case SQLITE_CORRUPT:
    case SQLITE_NOMEM: // also what the engine says of a sealed page that was changed or damaged
        return ErrorCode::Unreadable;
    default:
        return ErrorCode::Database;
    }
}

static Error engine_error(sqlite3* database)
{
    int const result = sqlite3_errcode(database);
    if (sqlite3_extended_errcode(database) == SQLITE_CONSTRAINT_TRIGGER) // a rule of this program, in its own words
        return {ErrorCode::Invalid, sqlite3_errmsg(database)};
    ErrorCode const code = code_of(result);
    int const cause = sqlite3_system_errno(database);
    // The engine also calls it an I/O error when there is no room for one of the files beside the database.
    if (code == ErrorCode::Io && (cause == ENOSPC || cause == EDQUOT))
        return {ErrorCode::Full, fmt::format("SQLite error: {}", sqlite3_errstr(SQLITE_FULL))};
    if (code == ErrorCode::ReadOnly)
        return {code, "SQLite error: the database can only be read for now: its disk is full or can't be written"};
    std::string_view const reason = (result & 0xff) == SQLITE_NOMEM
        ? "a part of the database is damaged, or there is no memory left"
        : sqlite3_errmsg(database);
    return {code, fmt::format("SQLite error: {}", reason)};
}

// The engine knows no file name of a database in memory.
bool Connection::is_on_disk() const
{
    char const* const file = sqlite3_db_filename(m_database, "main");
    return file && *file;
}

bool Connection::is_read_only() const
{
    return sqlite3_db_readonly(m_database, "main") == 1;
}

bool Row::is_null(int column) const
{
    return sqlite3_column_type(m_statement, column) == SQLITE_NULL;
}
int64_t Row::integer(int column) const
{
    return sqlite3_column_int64(m_statement, column);
}
double Row::real(int column) const
{
    return sqlite3_column_double(m_statement, column);
}

std::string_view Row::text(int column) const
{
    auto const* text = reinterpret_cast<char const*>(sqlite3_column_text(m_statement, column));
    return text ? std::string_view(text, size_t(sqlite3_column_bytes(m_statement, column))) : std::string_view();
}

ByteView Row::blob(int column) const
{
    auto const* bytes = static_cast<uint8_t const*>(sqlite3_column_blob(m_statement, column));
    return bytes ? ByteView(bytes, size_t(sqlite3_column_bytes(m_statement, column))) : ByteView();
}

records::ColumnValue Row::value(int column) const
{
    switch (sqlite3_column_type(m_statement, column)) {
    case SQLITE_INTEGER:
        return integer(column);
    case SQLITE_FLOAT:
        return real(column);
    case SQLITE_TEXT:
        return text(column);
    case SQLITE_BLOB:
        return blob(column);
    default:
        return {};
    }
}

Result<std::unique_ptr<Connection>> Connection::open(std::string const& path_or_uri, Mode mode)
{
    int flags = SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX;
    flags |= mode == Mode::ReadOnly ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE;
    flags |= mode == Mode::ReadWriteCreate ? SQLITE_OPEN_CREATE : 0;
    sqlite3* database = nullptr;
    int const result = sqlite3_open_v2(path_or_uri.c_str(), &database, flags, nullptr);
    if (result != SQLITE_OK) {
        Error error = database ? engine_error(database) : Error(ErrorCode::CantOpen, "SQLite error: out of memory");
        sqlite3_close_v2(database);
        return fail(std::move(error));
    }
    sqlite3_extended_result_codes(database, 1);
    // Otherwise each use of a statement with "LIMIT ?" prepares it anew, to look at the number.
    sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_QPSG, 1, nullptr);
    add_id_in_tombstone(database);
    return std::unique_ptr<Connection>(new Connection(database));
}

WipedText raw_key_text(SecretBytes const& key)
{
    WipedText const digits(hex_encode(key.view()));
    return WipedText(fmt::format("x'{}'", digits.text()));
}

Result<std::unique_ptr<Connection>> Connection::open_keyed(std::string const& path, SecretBytes const& key, Mode mode)
{
    std::unique_ptr<Connection> connection = TRY(open(path, mode));
    WipedText const text = raw_key_text(key);
    if (sqlite3_key(connection->m_database, text.text().data(), int(text.text().size())) != SQLITE_OK)
        return fail(ErrorCode::Database, "SQLite error: the key of the database was refused");
    return connection;
}

Connection::~Connection()
{
    for (auto& [sql, statement] : m_statements)
        sqlite3_finalize(statement);
    sqlite3_close_v2(m_database);
}

Error Connection::error() const
{
    int const result = sqlite3_errcode(m_database) & 0xff;
    m_is_broken |= result == SQLITE_NOMEM || result == SQLITE_IOERR || result == SQLITE_CORRUPT;
    return engine_error(m_database);
}
int64_t Connection::changes() const
{
    return sqlite3_changes64(m_database);
}
bool Connection::in_transaction() const
{
    return !sqlite3_get_autocommit(m_database);
}
void Connection::set_busy_timeout(int ms)
{
    m_busy_timeout_ms = ms;
    sqlite3_busy_timeout(m_database, ms);
}

Result<void> Connection::execute(std::string const& batch)
{
    if (sqlite3_exec(m_database, batch.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
        return fail(error());
    return {};
}

Result<Connection::Running> Connection::start(std::string_view sql)
{
    // A statement in use is taken out of the map, so that a nested call with the same text gets one of its own.
    if (auto found = m_statements.find(std::string(sql)); found != m_statements.end()) {
        sqlite3_stmt* statement = found->second;
        m_statements.erase(found);
        return Running(this, sql, statement);
    }
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v3(m_database, sql.data(), int(sql.size()), SQLITE_PREPARE_PERSISTENT, &statement, nullptr)
        != SQLITE_OK)
        return fail(error());
    return Running(this, sql, statement);
}

Connection::Running::~Running()
{
    if (!m_statement)
        return;
    sqlite3_reset(m_statement);
    sqlite3_clear_bindings(m_statement);
    constexpr size_t MOST_KEPT = 128;
    if (m_connection->m_statements.size() >= MOST_KEPT
        || !m_connection->m_statements.emplace(std::string(m_sql), m_statement).second)
        sqlite3_finalize(m_statement);
}

Result<bool> Connection::Running::step()
{
    int const result = sqlite3_step(m_statement);
    if (result == SQLITE_ROW)
        return true;
    if (result == SQLITE_DONE)
        return false;
    return fail(m_connection->error());
}

bool Connection::Running::bind(std::nullptr_t)
{
    return sqlite3_bind_null(m_statement, m_next++) == SQLITE_OK;
}
bool Connection::Running::bind(int64_t value)
{
    return sqlite3_bind_int64(m_statement, m_next++, value) == SQLITE_OK;
}
bool Connection::Running::bind(double value)
{
    return sqlite3_bind_double(m_statement, m_next++, value) == SQLITE_OK;
}

// The arguments of a call outlive its statement's run, so nothing is copied. An empty view must not become NULL.
bool Connection::Running::bind(std::string_view text)
{
    return sqlite3_bind_text64(
               m_statement, m_next++, text.data() ? text.data() : "", text.size(), SQLITE_STATIC, SQLITE_UTF8)
        == SQLITE_OK;
}

bool Connection::Running::bind(ByteView bytes)
{
    return sqlite3_bind_blob64(m_statement, m_next++, bytes.data() ? static_cast<void const*>(bytes.data()) : "",
               bytes.size(), SQLITE_STATIC)
        == SQLITE_OK;
}

Result<void> Connection::Running::finish_binding(bool bound)
{
    if (!bound)
        return fail(m_connection->error());
    return {};
}

Result<void> Connection::sync()
{
    if (in_transaction())
        return fail(ErrorCode::Database, "SQLite error: what isn't committed yet can't be made to last");
    TRY(one<int>("PRAGMA schema_version")); // the log is opened by the first look into the file
    sqlite3_file* log = nullptr;
    int result = sqlite3_file_control(m_database, "main", SQLITE_FCNTL_JOURNAL_POINTER, &log);
    if (result == SQLITE_OK && log && log->pMethods) // a database in memory has none
        result = log->pMethods->xSync(log, SQLITE_SYNC_NORMAL);
    if (result != SQLITE_OK)
        return fail(code_of(result), fmt::format("SQLite error: {}", sqlite3_errstr(result)));
    return {};
}

Result<void> Connection::clear_log_if_unused()
{
    sqlite3_busy_timeout(m_database, 0);
    auto const cleared = run("PRAGMA wal_checkpoint(TRUNCATE)");
    sqlite3_busy_timeout(m_database, m_busy_timeout_ms);
    TRY(cleared);
    return {};
}

Result<Transaction> Connection::transaction()
{
    if (in_transaction()) {
        TRY(run("SAVEPOINT nested"));
        return Transaction(this, true);
    }
    // Another program may be storing something large. Nothing is done yet that it could wait for in turn.
    constexpr int PATIENCE_MS = 120'000;
    sqlite3_busy_timeout(m_database, PATIENCE_MS);
    auto const begun = run("BEGIN IMMEDIATE");
    sqlite3_busy_timeout(m_database, m_busy_timeout_ms);
    TRY(begun);
    m_clock_is_ahead = false;
    return Transaction(this, false);
}

Result<Transaction> Connection::snapshot()
{
    bool const nested = in_transaction();
    TRY(run(nested ? "SAVEPOINT nested" : "BEGIN"));
    return Transaction(this, nested);
}

Result<std::string> Connection::stamp()
{
    if (!m_clock || !in_transaction())
        return fail(ErrorCode::Database, "Stamps are given within Storage::write()");
    if (m_clock_is_ahead)
        return m_clock->now();
    // Another program may have written since, and a merge brings stamps of other devices.
    auto const stored = TRY(sync::max_local_hlc(*this));
    if (stored)
        m_clock->pass(*stored);
    m_clock_is_ahead = true;
    std::string stamp = m_clock->now();
    if (stored)
        TRY(sync::note_gap_between_stamps(*this, *stored, stamp));
    return stamp;
}

Transaction::Transaction(Transaction&& other) noexcept
    : m_connection(std::exchange(other.m_connection, nullptr))
    , m_nested(other.m_nested)
{
}

Transaction::~Transaction()
{
    // An engine that already rolled back by itself (a full disk) refuses this, which is as good.
    if (!m_connection || !m_connection->in_transaction())
        return;
    (void)m_connection->run(m_nested ? "ROLLBACK TO nested" : "ROLLBACK");
    if (m_nested)
        (void)m_connection->run("RELEASE nested");
}

Result<void> Transaction::commit()
{
    TRY(m_connection->run(m_nested ? "RELEASE nested" : "COMMIT"));
    m_connection = nullptr;
    return {};
}

std::string placeholders(size_t first, size_t count)
{
    std::string result;
    for (size_t i = 0; i < count; ++i)
        result += fmt::format("{}?{}", i ? ", " : "", first + i);
    return result;
}

} // namespace vembra::storage
