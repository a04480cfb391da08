#pragma once

#include "base/hex.h"
#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/column_value.h"

#include <atomic>
#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

namespace vembra::protocol {
class HlcClock;
}

namespace vembra::storage {

// The current row of a running query; columns count from 0. Views last until the next row.
class Row {
public:
    explicit Row(sqlite3_stmt* statement)
        : m_statement(statement)
    {
    }
    bool is_null(int column) const;
    int64_t integer(int column) const;
    double real(int column) const;
    std::string_view text(int column) const;
    ByteView blob(int column) const;
    records::ColumnValue value(int column) const; // of whatever type it has

    template <typename T> T get(int column) const;

private:
    sqlite3_stmt* m_statement;
};

class Connection;

// Changes that take effect together or not at all: they are rolled back unless commit() was reached.
class Transaction {
public:
    Transaction(Transaction&&) noexcept;
    ~Transaction();
    Result<void> commit();

private:
    friend class Connection;
    Transaction(Connection* connection, bool nested)
        : m_connection(connection)
        , m_nested(nested)
    {
    }
    Connection* m_connection;
    bool m_nested; // a savepoint
};

// One connection to one database file, used by one thread at a time. SQL text is always a constant of the program;
// values are bound, never written into it. A std::vector binds one parameter for each element, which suits lists made
// with placeholders(). Where another column finds the rows, write "+vault_id = ?": without the plus sign the engine may
// look through the whole vault by the vault's index instead.
class Connection {
public:
    enum class Mode { ReadWriteCreate, ReadWrite, ReadOnly };
    static Result<std::unique_ptr<Connection>> open(std::string const& path_or_uri, Mode = Mode::ReadWriteCreate);
    static Result<std::unique_ptr<Connection>> open_keyed(
        std::string const& path_or_uri, SecretBytes const& key, Mode = Mode::ReadWriteCreate);
    ~Connection();
    Connection(Connection const&) = delete;
    Connection& operator=(Connection const&) = delete;

    Result<void> execute(std::string const& batch); // statements without values or rows
    bool in_transaction() const;
    bool is_on_disk() const;
    bool is_read_only() const;
    Result<Transaction> transaction(); // takes the write lock at once; inside another one it is a savepoint
    Result<Transaction> snapshot(); // what is read until it ends is of one moment
    // The clock stamp of a row that is written now. Each call gives a later one, and all lie above those that the
    // database held when the transaction began: whoever has read up to the last stamp finds every later write behind
    // it.
    Result<std::string> stamp();
    void use_clock(protocol::HlcClock* clock) { m_clock = clock; }
    // A commit reaches the disk some time later. After this it has, so that a power cut can't take a key away from what
    // was sealed with it.
    Result<void> sync();
    // Writes the log to the file and empties it, unless another program is using it.
    Result<void> clear_log_if_unused();
    void set_busy_timeout(int ms); // for whoever is in the middle of something; where a write begins it waits longer
    // Some failures stay with a connection until it is closed, those of a damaged page for one.
    bool is_broken() const { return m_is_broken; }
    sqlite3* handle() { return m_database; }
    uint64_t number() const { return m_number; } // no other connection of this run has or had it

    // Gives the number of changed rows.
    template <typename... Args> Result<int64_t> run(std::string_view sql, Args const&... args)
    {
        Running statement = TRY(start(sql));
        TRY(statement.bind_all(args...));
        while (TRY(statement.step())) { }
        return changes();
    }

    // Calls each(Row const&) for every row; it may return nothing or a Result<void>, whose error ends the query.
    template <typename Each, typename... Args> Result<void> each(std::string_view sql, Each&& each, Args const&... args)
    {
        Running statement = TRY(start(sql));
        TRY(statement.bind_all(args...));
        while (TRY(statement.step())) {
            if constexpr (std::is_void_v<std::invoke_result_t<Each, Row const&>>)
                each(Row(statement.get()));
            else
                TRY(each(Row(statement.get())));
        }
        return {};
    }

    // The first column of the first row, or nothing when there is no row.
    template <typename T, typename... Args> Result<std::optional<T>> first(std::string_view sql, Args const&... args)
    {
        Running statement = TRY(start(sql));
        TRY(statement.bind_all(args...));
        if (!TRY(statement.step()))
            return std::optional<T>();
        return std::optional<T>(Row(statement.get()).get<T>(0));
    }

    // The same, where a missing row is the error ErrorCode::NoRow.
    template <typename T, typename... Args> Result<T> one(std::string_view sql, Args const&... args)
    {
        std::optional<T> value = TRY(first<T>(sql, args...));
        if (!value)
            return fail(ErrorCode::NoRow, "SQLite error: Query returned no rows");
        return std::move(*value);
    }

private:
    friend class Transaction;
    // A prepared statement in use. It is reset when the scope ends and kept for the next call with the same text.
    class Running {
    public:
        Running(Connection* connection, std::string_view sql, sqlite3_stmt* statement)
            : m_connection(connection)
            , m_sql(sql)
            , m_statement(statement)
        {
        }
        Running(Running&& other) noexcept
            : m_connection(other.m_connection)
            , m_sql(other.m_sql)
            , m_statement(std::exchange(other.m_statement, nullptr))
            , m_next(other.m_next)
        {
        }
        ~Running();
        sqlite3_stmt* get() { return m_statement; }
        Result<bool> step();

        template <typename... Args> Result<void> bind_all(Args const&... args)
        {
            bool const bound = (bind(args) && ...);
            return finish_binding(bound);
        }

    private:
        bool bind(std::nullptr_t);
        bool bind(std::nullopt_t) { return bind(nullptr); }
        bool bind(int64_t);
        bool bind(double);
        bool bind(std::string_view);
        bool bind(ByteView);
        bool bind(Bytes const& bytes) { return bind(ByteView(bytes)); }
        bool bind(std::string const& text) { return bind(std::string_view(text)); }
        bool bind(char const* text) { return bind(std::string_view(text)); }
        template <std::integral T> bool bind(T value) { return bind(int64_t(value)); }
        template <typename T> bool bind(std::optional<T> const& value) { return value ? bind(*value) : bind(nullptr); }
        bool bind(std::monostate) { return bind(nullptr); }
        bool bind(records::ColumnValue const& value)
        {
            return std::visit([this](auto const& held) { return bind(held); }, value);
        }
        template <typename T> bool bind(std::vector<T> const& values)
        {
            for (T const& value : values) {
                if (!bind(value))
                    return false;
            }
            return true;
        }
        Result<void> finish_binding(bool bound);

        Connection* m_connection;
        std::string_view m_sql;
        sqlite3_stmt* m_statement;
        int m_next = 1;
    };

    explicit Connection(sqlite3* database)
        : m_database(database)
    {
    }
    Result<Running> start(std::string_view sql);
    int64_t changes() const;
    Error error() const;

    sqlite3* m_database;
    uint64_t const m_number = ++s_opened;
    inline static std::atomic<uint64_t> s_opened = 0;
    std::unordered_map<std::string, sqlite3_stmt*> m_statements;
    protocol::HlcClock* m_clock = nullptr;
    int m_busy_timeout_ms = 0;
    mutable bool m_is_broken = false;
    bool m_clock_is_ahead = false; // of what is stored, for the rest of the transaction
};

// The engine uses these 32 bytes as they are, without deriving a key from a passphrase.
WipedText raw_key_text(SecretBytes const& key);

// "?2, ?3, ?4" for first = 2 and count = 3.
std::string placeholders(size_t first, size_t count);

template <typename T> T Row::get(int column) const
{
    if constexpr (std::is_same_v<T, std::string>)
        return std::string(text(column));
    else if constexpr (std::is_same_v<T, Bytes>)
        return Bytes(blob(column).begin(), blob(column).end());
    else if constexpr (std::is_same_v<T, bool>)
        return integer(column) != 0;
    else if constexpr (std::is_floating_point_v<T>)
        return T(real(column));
    else if constexpr (std::is_integral_v<T>)
        return T(integer(column));
    else
        return is_null(column) ? T() : T(get<typename T::value_type>(column));
}

} // namespace vembra::storage
