#pragma once

#include "base/secret_bytes.h"
#include "storage/databases/connection.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

namespace vembra::platform {
class SecretProtector;
}

namespace vembra::storage {

enum class LockRank : int;

// One open database file: a connection that writes and one that reads beside it, each used by one thread at a time.
// Reading needs no space: a file on a full or read-only disk is opened for that alone, and writes to it fail with
// ErrorCode::ReadOnly until there is space again.
class Database : public std::enable_shared_from_this<Database> {
public:
    enum class Role { Vault, System };
    Database(std::string path_or_uri, SecretBytes key, Role);

    // Creates the file when it is missing and brings its schema up to date. An empty key opens a database in memory.
    static Result<std::shared_ptr<Database>> open(
        std::string const& path_or_uri, SecretBytes const& key, platform::SecretProtector&, Role = Role::Vault);

private:
    // Knows whether its own thread holds it already.
    class Lock {
    public:
        Lock(Database const* database, LockRank rank)
            : m_database(database)
            , m_rank(rank)
        {
        }
        void lock();
        void unlock();
        bool is_nested() const { return m_depth > 1; }
        bool is_held_by_this_thread() const { return m_holder == std::this_thread::get_id(); }

    private:
        Database const* m_database;
        LockRank m_rank;
        std::recursive_mutex m_mutex;
        int m_depth = 0;
        std::atomic<std::thread::id> m_holder;
    };

public:
    // A connection for as long as this object lives. The thread that has it may ask for it again.
    class Locked {
    public:
        Locked() = default; // no connection
        Connection& operator*() const { return *m_connection; }
        Connection* operator->() const { return m_connection; }
        explicit operator bool() const { return m_connection; }

    private:
        friend class Database;
        std::shared_ptr<Database> m_owner; // a forgotten vault's database stays open while it is used
        std::unique_lock<Lock> m_lock;
        Connection* m_connection = nullptr;
    };
    Locked writer(); // outside any transaction, except for one that this thread has open
    Locked reader();
    bool is_held_by_this_thread() const
    {
        return m_writing.is_held_by_this_thread() || m_reading.is_held_by_this_thread();
    }

private:
    Result<std::unique_ptr<Connection>> connect() const;
    Result<std::unique_ptr<Connection>> connect_for_reading() const;
    Locked lock(Lock&, std::unique_ptr<Connection>&);

    std::string const m_path;
    SecretBytes const m_key;
    std::unique_ptr<Connection> m_writer;
    std::unique_ptr<Connection> m_reader;
    Lock m_writing;
    Lock m_reading;
    bool m_takes_turns = false;
};

} // namespace vembra::storage
