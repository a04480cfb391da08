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

// What can't be read counts as empty.
static void read_json_text(Field const& field, std::string_view text, void* record)
{
    json::Reader reader(text);
    if (!field.type->read_json(reader, member_of(record, field)) || !reader.finish())
        field.type->from_column({}, member_of(record, field));
}

static Result<void> read_field(
    RecordTable const& table, Field const& field, ColumnValue value, ColumnCipher const* cipher, void* record)
{
    std::string plain;
    if (auto const* text = std::get_if<std::string_view>(&value); text && field.sealed && cipher) {
        plain = TRY(cipher->open(id_of(table, record), *text));
        value = std::string_view(plain);
    }
    bool const is_null = std::holds_alternative<std::monostate>(value);
    if (is_null && !field.required && !field.type->is_optional)
        return {}; // the record begins with its default
    if (auto const* text = std::get_if<std::string_view>(&value); text && field.json_text)
        read_json_text(field, *text, record);
    else if (!field.type->from_column(value, member_of(record, field)))
        return fail(ErrorCode::Unreadable, fmt::format("SQLite error: Invalid column type, name: {}", field.column));
    return {};
}

Result<void> read_record(
    RecordTable const& table, Row const& row, int first_column, ColumnCipher const* cipher, void* record)
{
    int column = first_column;
    for (Field const& field : table.fields) {
        if (field.column.empty())
            continue;
        TRY(read_field(table, field, row.value(column), cipher, record));
        ++column;
    }
    return {};
}

static std::string json_text_of(Field const& field, void const* member)
{
    std::string text;
    json::Writer writer(text);
    field.type->write_json(writer, member);
    return text;
}

Result<RecordRow> row_of(RecordTable const& table, VaultId const& vault, ColumnCipher const* cipher, void const* record)
{
    RecordRow row;
    row.values.reserve(table.fields.size());
    std::vector<ColumnValue> lookup_values;
    for (Field const& field : table.fields) {
        if (field.column.empty())
            continue;
        if (field.sealed && !cipher)
            return fail(ErrorCode::Locked, fmt::format("No key to seal the column {}", field.column));
        void const* member = member_of(record, field);
        ColumnValue value = field.type->to_column(member);
        if (field.column == "vault_id")
            value = std::string_view(vault.text());
        else if (field.json_text && !(field.type->is_optional && field.type->is_empty(member)))
            value = std::string_view(row.texts.emplace_back(json_text_of(field, member)));
        auto const* const text = std::get_if<std::string_view>(&value);
        if (!field.lookup_column.empty()) {
            ColumnValue& hash = lookup_values.emplace_back();
            if (text)
                hash = std::string_view(row.texts.emplace_back(cipher->lookup_hmac(field.lookup_label, *text)));
        }
        if (text && field.sealed)
            value = std::string_view(row.texts.emplace_back(TRY(cipher->seal(id_of(table, record), *text))));
        row.values.push_back(value);
    }
    row.values.insert(row.values.end(), lookup_values.begin(), lookup_values.end());
    return row;
}

Result<void> stamp_row(Connection& db, RecordTable const& table, RecordRow& row)
{
    if (!table.stamp)
        return {};
    auto const column =
        std::count_if(table.fields.data(), table.stamp, [](Field const& field) { return !field.column.empty(); });
    auto const* const text = std::get_if<std::string_view>(&row.values[size_t(column)]);
    if (!text || text->empty())
        row.values[size_t(column)] = std::string_view(row.texts.emplace_back(TRY(db.stamp())));
    return {};
}

ChangeCursor cursor_of(RecordTable const& table, void const* record)
{
    ColumnValue const stamp = table.stamp->type->to_column(member_of(record, *table.stamp));
    auto const* const text = std::get_if<std::string_view>(&stamp);
    return {std::string(text ? *text : ""), std::string(id_of(table, record))};
}

std::string changes_after(
    RecordTable const& table, std::optional<ChangeCursor> const& cursor, std::string_view condition)
{
    std::string const& stamp = table.stamp->column;
    std::string const& id = table.fields[0].column;
    // Rows without a stamp come first.
    std::string_view const after = !cursor ? ""
        : cursor->stamp.empty()            ? "AND ({0} > ?3 OR {1} > ?4)"
                                           : "AND {0} >= ?3 AND ({0} > ?3 OR {1} > ?4)";
    return fmt::format("WHERE +vault_id = ?1 {} {} ORDER BY {}, {} LIMIT ?2",
        fmt::format(fmt::runtime(after), stamp, id), condition, stamp, id);
}

Result<std::optional<VaultId>> vault_of(Connection& db, RecordTable const& table, void const* record)
{
    auto const vault = TRY(
        db.first<std::string>(fmt::format("SELECT vault_id FROM {} WHERE {} = ?1", table.table, table.fields[0].column),
            id_of(table, record)));
    return vault ? std::optional(VaultId(*vault)) : std::nullopt;
}

Result<int64_t> upsert(Connection& db, RecordTable const& table, RecordRow const& row, IfNewer if_newer)
{
    int64_t number = 0;
    TRY(db.each(
        if_newer == IfNewer::Keep ? table.upsert_unless_newer : table.upsert,
        [&](Row const& found) { number = found.integer(0); }, row.values));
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
