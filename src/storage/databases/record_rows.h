#pragma once

#include "records/record.h"
#include "storage/databases/connection.h"
#include "storage/vaults/column_cipher.h"

#include <deque>

// Rows of records, read and written as the records' own tables tell. A cipher opens and seals the columns that need it.
namespace vembra::storage {

// The record whose columns begin at `first_column`, in the order of its table. Without a cipher, sealed columns stay as
// they are stored.
Result<void> read_record(records::RecordTable const&, Row const&, int first_column, ColumnCipher const*, void* record);

// A record's columns, ready to be bound. It looks into the record.
struct RecordRow {
    std::vector<records::ColumnValue> values;
    std::deque<std::string> texts; // those that the record doesn't hold itself
};
Result<RecordRow> row_of(records::RecordTable const&, VaultId const&, ColumnCipher const*, void const* record);
// A record that comes without a clock stamp gets the one of its write.
Result<void> stamp_row(Connection&, records::RecordTable const&, RecordRow&);

template <typename T> Result<T> read_record(Row const& row, ColumnCipher const* cipher = nullptr, int first_column = 0)
{
    T record;
    TRY(read_record(T::record(), row, first_column, cipher, &record));
    return record;
}

// All records of a query: load<WorkAction>(db, &cipher, "WHERE vault_id = ?1 LIMIT ?2", vault.text(), 10).
template <typename T, typename... Args>
Result<std::vector<T>> load(
    Connection& db, ColumnCipher const* cipher, std::string_view conditions, Args const&... args)
{
    std::vector<T> records;
    std::string const sql = "SELECT " + T::record().columns + " FROM " + T::record().table + " ";
    TRY(db.each(
        sql + std::string(conditions),
        [&](Row const& row) { return read_record(T::record(), row, 0, cipher, &records.emplace_back()); }, args...));
    return records;
}

// The first record of such a query, or nothing.
template <typename T, typename... Args>
Result<std::optional<T>> load_first(
    Connection& db, ColumnCipher const* cipher, std::string_view conditions, Args const&... args)
{
    std::vector<T> found = TRY(load<T>(db, cipher, conditions, args...));
    return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

// The stored records among `ids`, in no particular order.
template <typename T>
Result<std::vector<T>> load_by_ids(Connection& db, ColumnCipher const& cipher, std::vector<std::string> const& ids)
{
    constexpr size_t MOST_IN_ONE_STATEMENT = 250;
    std::vector<T> records;
    for (size_t at = 0; at < ids.size(); at += MOST_IN_ONE_STATEMENT) {
        auto const begin = ids.begin() + ptrdiff_t(at);
        std::vector<std::string> const batch(
            begin, begin + ptrdiff_t(std::min(MOST_IN_ONE_STATEMENT, ids.size() - at)));
        std::string const conditions =
            "WHERE +vault_id = ?1 AND " + T::record().fields[0].column + " IN (" + placeholders(2, batch.size()) + ")";
        for (T& found : TRY(load<T>(db, &cipher, conditions, cipher.vault().text(), batch)))
            records.push_back(std::move(found));
    }
    return records;
}

// How far the changes of one kind of record have been read: the clock stamp and the identifier of the last one.
struct ChangeCursor {
    std::string stamp;
    std::string id;
};
ChangeCursor cursor_of(records::RecordTable const&, void const* record);
template <typename T> ChangeCursor cursor_of(T const& record)
{
    return cursor_of(T::record(), &record);
}

// "WHERE …" for the vault ?1 and the number ?2 of records to read; behind a cursor its stamp is ?3 and its id ?4.
std::string changes_after(records::RecordTable const&, std::optional<ChangeCursor> const&, std::string_view condition);

// The vault's records in the order of their clock stamps, strictly after the cursor. `condition` may leave some out:
// "AND deleted_at_ms IS NULL". Read with the cursor of the last record until nothing comes, it gives each record once.
template <typename T>
Result<std::vector<T>> load_after(Connection& db, ColumnCipher const& cipher, std::optional<ChangeCursor> const& cursor,
    size_t limit, std::string_view condition = {})
{
    std::string const conditions = changes_after(T::record(), cursor, condition);
    if (!cursor)
        return load<T>(db, &cipher, conditions, cipher.vault().text(), limit);
    return load<T>(db, &cipher, conditions, cipher.vault().text(), limit, cursor->stamp, cursor->id);
}

// The vault in which a record is stored already.
Result<std::optional<VaultId>> vault_of(Connection&, records::RecordTable const&, void const* record);
template <typename T> Result<std::optional<VaultId>> vault_of(Connection& db, T const& record)
{
    return vault_of(db, T::record(), &record);
}

// What becomes of a stored row whose clock stamp is newer than the one that is written.
enum class IfNewer { Replace, Keep };

// Writes a record in the vault that the connection serves, whatever vault the record itself names, and gives the row's
// number, or 0 when the stored row stays as it is. A row that exists is changed as the fields' update rules say.
Result<int64_t> upsert(Connection&, records::RecordTable const&, RecordRow const&, IfNewer = IfNewer::Replace);
// The same for many rows with few statements. Each statement on a table with triggers makes full-text indexes write out
// what they hold in memory.
Result<void> upsert_all(Connection&, records::RecordTable const&, std::vector<RecordRow> const&);
template <typename T>
Result<int64_t> upsert(Connection& db, ColumnCipher const& cipher, T const& record, IfNewer if_newer = IfNewer::Replace)
{
    RecordRow row = TRY(row_of(T::record(), cipher.vault(), &cipher, &record));
    TRY(stamp_row(db, T::record(), row));
    return upsert(db, T::record(), row, if_newer);
}
template <typename T>
Result<int64_t> upsert(Connection& db, VaultId const& vault, T const& record, IfNewer if_newer = IfNewer::Replace)
{
    RecordRow row = TRY(row_of(T::record(), vault, nullptr, &record));
    TRY(stamp_row(db, T::record(), row));
    return upsert(db, T::record(), row, if_newer);
}

} // namespace vembra::storage
