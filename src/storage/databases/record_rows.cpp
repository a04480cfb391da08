#include "storage/databases/record_rows.h"

#include <algorithm>
#include <bit>
#include <fmt/format.h>

namespace vembra::storage {

using records::ColumnValue;
using records::Field;
using records::RecordTable;

static void* member_of(void* record, Field const& field)
{
    return static_cast<char*>(record) + field.offset;
}
static void const* member_of(void const* record, Field const& field)
{
    return static_cast<char const*>(record) + field.offset;
}

// Sealed columns are bound to the text of the record's key.
static std::string_view id_of(RecordTable const& table, void const* record)
{
    return std::get<std::string_view>(table.fields[0].type->to_column(member_of(record, table.fields[0])));
}

Result<void> read_record(
    RecordTable const& table, Row const& row, int first_column, ColumnCipher const* cipher, void* record)
{
    int column = first_column;
    for (Field const& field : table.fields) {
        if (field.column.empty())
            continue;
        if (!field.type->from_column(row.value(column), member_of(record, field)))
            return fail(ErrorCode::Unreadable,
                fmt::format("SQLite error: Invalid column type at index: {}, name: {}", column, field.column));
        ++column;
    }
    return cipher ? open_record(table, *cipher, record) : Result<void>();
}

Result<void> open_record(RecordTable const& table, ColumnCipher const& cipher, void* record)
{
    for (Field const& field : table.fields) {
        if (!field.sealed)
            continue;
        ColumnValue const stored = field.type->to_column(member_of(record, field));
        if (auto const* text = std::get_if<std::string_view>(&stored)) {
            std::string const plain = TRY(cipher.open(id_of(table, record), *text));
            field.type->from_column(std::string_view(plain), member_of(record, field));
        }
    }
    return {};
}

Result<RecordRow> row_of(RecordTable const& table, VaultId const& vault, ColumnCipher const* cipher, void const* record)
{
    RecordRow row;
    row.values.reserve(table.fields.size());
    for (Field const& field : table.fields) {
        if (field.column.empty())
            continue;
        ColumnValue value = field.type->to_column(member_of(record, field));
        if (field.column == "vault_id")
            value = std::string_view(vault.text());
        else if (auto const* text = std::get_if<std::string_view>(&value); text && field.sealed) {
            if (!cipher)
                return fail(ErrorCode::Locked, fmt::format("No key to seal the column {}", field.column));
            value = std::string_view(row.sealed.emplace_back(TRY(cipher->seal(id_of(table, record), *text))));
        }
        row.values.push_back(value);
    }
    return row;
}

Result<int64_t> upsert(Connection& db, RecordTable const& table, RecordRow const& row)
{
    int64_t number = 0;
    TRY(db.each(
        table.upsert, [&](Row const& found) { number = found.integer(0); }, row.values));
    return number;
}

Result<void> upsert_all(Connection& db, RecordTable const& table, std::vector<RecordRow> const& rows)
{
    // A power of two rows at a time, so that few different statements have to be prepared and kept.
    constexpr size_t MOST_ROWS = 64;
    for (size_t at = 0; at < rows.size();) {
        size_t const count = std::min(MOST_ROWS, std::bit_floor(rows.size() - at));
        std::vector<records::ColumnValue> values;
        for (size_t i = at; i < at + count; ++i)
            values.insert(values.end(), rows[i].values.begin(), rows[i].values.end());
        TRY(db.run(table.upsert_of(count), values));
        at += count;
    }
    return {};
}

} // namespace vembra::storage
