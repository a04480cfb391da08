#include "storage/databases/database.h"

#include "storage/databases/schema.h"

#include <fmt/format.h>
#include <sqlite3.h>

namespace vembra::storage {

// The raw-key form: the engine uses these 32 bytes as they are, without deriving a key from a passphrase.
static Result<std::unique_ptr<Connection>> open_keyed(std::string const& path, SecretBytes const& key)
{
    std::unique_ptr<Connection> connection = TRY(Connection::open(path));
    if (!key.empty()) {
        WipedText const digits(hex_encode(key.view()));
        WipedText const raw_key(fmt::format("x'{}'", digits.text()));
        if (sqlite3_key(connection->handle(), raw_key.text().data(), int(raw_key.text().size())) != SQLITE_OK)
            return fail(ErrorCode::Database, "SQLite error: the key of the database was refused");
    }
    return connection;
}

Database::Database(Role role)
    : m_writing(this, role == Role::System ? LockRank::SystemWriter : LockRank::VaultWriter)
    , m_reading(this, role == Role::System ? LockRank::SystemReader : LockRank::VaultReader)
{
}

Result<std::shared_ptr<Database>> Database::open(
    std::string const& path, SecretBytes const& key, platform::SecretProtector& protector, Role role)
{
    auto database = std::make_shared<Database>(role);
    database->m_writer = TRY(open_keyed(path, key));
    TRY(apply_schema_and_migrations(*database->m_writer, protector));
    database->m_reader = TRY(open_keyed(path, key));
    TRY(apply_reader_pragmas(*database->m_reader));
    // In memory both connections share one cache, where a reader is refused while the other one writes, or sees half of
    // what is written. So they take turns; only a read inside a write goes on, and finds what that has written.
    database->m_takes_turns = key.empty();
    if (database->m_takes_turns)
        TRY(database->m_reader->execute("PRAGMA read_uncommitted = ON"));
    return database;
}

Database::Locked Database::lock(Lock& lock, Connection& connection)
{
    Locked locked;
    locked.m_owner = shared_from_this();
    locked.m_lock = std::unique_lock(lock);
    locked.m_connection = &connection;
    return locked;
}

Database::Locked Database::writer()
{
    Locked locked = lock(m_writing, *m_writer);
    if (!m_writing.is_nested() && locked->in_transaction())
        (void)locked->execute("ROLLBACK"); // left open by a holder that failed half-way
    return locked;
}

Database::Locked Database::reader()
{
    return lock(m_takes_turns ? m_writing : m_reading, *m_reader);
}

} // namespace vembra::storage
