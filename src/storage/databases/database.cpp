#include "storage/databases/database.h"

#include "base/log.h"
#include "base/text.h"
#include "storage/databases/lock_order.h"
#include "storage/databases/mending.h"
#include "storage/databases/schema.h"
#include "storage/databases/vault_files.h"
#include "storage/search/relevance.h"

#include <fmt/format.h>

namespace vembra::storage {

Database::Database(std::string path, SecretBytes key, Role role)
    : m_path(std::move(path))
    , m_key(std::move(key))
    , m_writing(this, role == Role::System ? LockRank::SystemWriter : LockRank::VaultWriter)
    , m_reading(this, role == Role::System ? LockRank::SystemReader : LockRank::VaultReader)
{
}

void Database::Lock::lock()
{
    note_lock(this, m_database, m_rank);
    m_mutex.lock();
    ++m_depth;
    m_holder = std::this_thread::get_id();
}

void Database::Lock::unlock()
{
    if (--m_depth == 0)
        m_holder = std::thread::id();
    m_mutex.unlock();
    note_unlock(this);
}

static Result<std::unique_ptr<Connection>> open_with_settings(
    std::string const& path, SecretBytes const& key, Connection::Mode mode = Connection::Mode::ReadWriteCreate)
{
    std::unique_ptr<Connection> connection =
        TRY(key.empty() ? Connection::open(path, mode) : Connection::open_keyed(path, key, mode));
    TRY(apply_connection_settings(*connection));
    TRY(connection->one<int>("PRAGMA schema_version")); // the first look into the file
    add_relevance_function(*connection);
    return connection;
}

static bool is_about_space(Error const& error)
{
    return error.code == ErrorCode::Full || error.code == ErrorCode::ReadOnly || error.code == ErrorCode::CantOpen;
}

Result<std::unique_ptr<Connection>> Database::connect() const
{
    auto connection = open_with_settings(m_path, m_key);
    if (connection || m_key.empty() || !is_about_space(connection.error()) || !has_content(m_path))
        return connection;
    auto reading = connect_for_reading();
    return reading ? std::move(reading) : std::move(connection);
}

// The engine wants to make files beside the database. It does without them when it may take for granted that nobody
// writes: while the log is empty and there is no space for one, that holds for the short time of a read.
Result<std::unique_ptr<Connection>> Database::connect_for_reading() const
{
    if (has_content(m_path + "-wal"))
        return open_with_settings(m_path, m_key, Connection::Mode::ReadOnly);
    std::string path = text::replace_all(m_path, "%", "%25");
    path = text::replace_all(text::replace_all(path, "?", "%3f"), "#", "%23");
    return open_with_settings("file:" + path + "?immutable=1", m_key, Connection::Mode::ReadOnly);
}

Result<std::shared_ptr<Database>> Database::open(
    std::string const& path, SecretBytes const& key, platform::SecretProtector& protector, Role role)
{
    auto database = std::make_shared<Database>(path, key.copy(), role);
    database->m_writer = TRY(database->connect());
    bool const has_tables = TRY(database->m_writer->one<int>("PRAGMA schema_version")) > 0;
    auto const done = apply_schema_and_migrations(*database->m_writer, protector);
    if (!done && !(has_tables && is_about_space(done.error())))
        return fail(done.error());
    if (!done || database->m_writer->is_read_only())
        log::warn("vembra_storage", "{} can only be read for now: its disk is full or can't be written", path);
    database->m_reader = TRY(database->connect());
    // In memory both connections share one cache, where a reader is refused while the other one writes, or sees half of
    // what is written. So they take turns; only a read inside a write goes on, and finds what that has written.
    database->m_takes_turns = key.empty();
    if (database->m_takes_turns)
        TRY(database->m_reader->execute("PRAGMA read_uncommitted = ON"));
    return database;
}

Database::Locked Database::lock(Lock& lock, std::unique_ptr<Connection>& connection)
{
    Locked locked;
    locked.m_owner = shared_from_this();
    locked.m_lock = std::unique_lock(lock);
    if (!lock.is_nested() && !m_key.empty() && (connection->is_broken() || connection->is_read_only())) {
        if (connection->is_broken())
            note_met_damage(m_path);
        if (auto fresh = connect())
            connection = std::move(*fresh);
    }
    locked.m_connection = connection.get();
    return locked;
}

Database::Locked Database::writer()
{
    Locked locked = lock(m_writing, m_writer);
    if (auto const order = m_writing.is_nested() || m_key.empty() ? nullptr : take_ordered_mending(m_path)) {
        std::unique_lock const reading(m_reading);
        m_writer.reset();
        m_reader.reset();
        order->result = mend_database(m_path, m_key);
        for (auto* const connection : {&m_writer, &m_reader}) {
            auto opened = connect();
            // An empty one refuses everything, until the next start.
            *connection = opened ? std::move(*opened) : Connection::open(":memory:").value();
        }
        locked.m_connection = m_writer.get();
    }
    if (!m_writing.is_nested() && locked->in_transaction())
        (void)locked->execute("ROLLBACK"); // left open by a holder that failed half-way
    return locked;
}

Database::Locked Database::reader()
{
    return lock(m_takes_turns ? m_writing : m_reading, m_reader);
}

} // namespace vembra::storage
