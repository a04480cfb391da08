#pragma once

#include "base/log.h"
#include "storage/databases/record_rows.h"

namespace vembra::storage {

// A damaged row must not keep all others from being found: it is left out, and the log says so.
template <typename T> Result<void> add_if_readable(std::vector<T>& records, Result<T> record)
{
    if (!record && record.error().code == ErrorCode::Unreadable) {
        log::warn("vembra_storage", "A damaged row of {} is left out: {}", T::record().table, record.error().message);
        return {};
    }
    records.push_back(TRY(std::move(record)));
    return {};
}

// load() for searches.
template <typename T, typename... Args>
Result<std::vector<T>> load_readable(
    Connection& db, ColumnCipher const& cipher, std::string_view conditions, Args const&... args)
{
    std::vector<T> records;
    std::string const sql = "SELECT " + T::record().columns + " FROM " + T::record().table + " ";
    TRY(db.each(
        sql + std::string(conditions),
        [&](Row const& row) { return add_if_readable(records, read_record<T>(row, &cipher)); }, args...));
    return records;
}

} // namespace vembra::storage
