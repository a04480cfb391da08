#include "records/record.h"

#include "base/text.h"

#include <fmt/format.h>

namespace vembra::records {

static std::string camel_case(std::string_view column)
{
    std::string result;
    for (size_t i = 0; i < column.size(); ++i)
        result += column[i] == '_' && i + 1 < column.size() ? text::ascii_upper(column[++i]) : column[i];
    return result;
}

Field make_field(std::string_view column, size_t offset, MemberType const* type)
{
    return {.column = std::string(column),
        .key = camel_case(column),
        .offset = offset,
        .type = type,
        .required = !type->is_optional};
}

Field Field::without_column() &&
{
    column.clear();
    return std::move(*this);
}

Field Field::without_json() &&
{
    key.clear();
    required = false;
    return std::move(*this);
}

Field Field::as(std::string_view json_key) &&
{
    key = json_key;
    return std::move(*this);
}

Field Field::or_read_as(std::string_view json_key) &&
{
    alias = json_key;
    return std::move(*this);
}

Field Field::never_null() &&
{
    refuses_null = true;
    return std::move(*this);
}

Field Field::or_default() &&
{
    required = false;
    return std::move(*this);
}

Field Field::or_left_out() &&
{
    left_out_when_empty = true;
    return std::move(*this).or_default();
}

Field Field::encrypted() &&
{
    sealed = true;
    return std::move(*this);
}

Field Field::as_json_text() &&
{
    column += "_json";
    json_text = true;
    return std::move(*this);
}

Field Field::found_by(std::string_view hash_column, std::string_view label) &&
{
    lookup_column = hash_column;
    lookup_label = label;
    return std::move(*this);
}

Field Field::as_stamp() &&
{
    stamp = true;
    return std::move(*this);
}

Field Field::on_update(Update rule) &&
{
    update = rule;
    return std::move(*this);
}

Field Field::as_second_spelling() &&
{
    second_spelling = true;
    return std::move(*this).without_column().or_default();
}

Field Field::outside_arrays() &&
{
    only_in_objects = true;
    return std::move(*this);
}

static std::string column_list(std::vector<Field> const& fields, std::string_view prefix)
{
    std::string result;
    for (Field const& field : fields) {
        if (!field.column.empty())
            result += fmt::format("{}{}{}", result.empty() ? "" : ", ", prefix, field.column);
    }
    return result;
}

static std::string update_of(std::string_view table, std::string_view column, Field const& field, Update rule)
{
    std::string stored = fmt::format("{}.{}", table, column);
    if (field.sealed) // for another vault, it can't be opened in this one
        stored = fmt::format("CASE WHEN {}.vault_id = excluded.vault_id THEN {} END", table, stored);
    switch (rule) {
    case Update::Replace:
        return fmt::format("{0} = excluded.{0}", column);
    case Update::KeepIfMissing:
        return fmt::format("{0} = COALESCE(excluded.{0}, {1})", column, stored);
    case Update::Greatest:
        return fmt::format("{0} = MAX(excluded.{0}, {1})", column, stored);
    case Update::Keep:
    case Update::Key:
        break;
    }
    return {};
}

static std::string upsert_statement(
    std::string_view table, std::vector<Field> const& fields, size_t rows, Field const* stamp = nullptr)
{
    if (table.empty())
        return {};
    std::vector<std::string> columns;
    std::vector<std::string> lookup_columns;
    std::vector<std::string> key;
    std::vector<std::string> updates;
    std::vector<std::string> conditions;
    for (Field const& field : fields) {
        if (field.column.empty())
            continue;
        Update const rule = columns.empty() ? Update::Key : field.update;
        columns.push_back(field.column);
        if (rule == Update::Key)
            key.push_back(field.column);
        if (rule == Update::Keep && field.column == "vault_id")
            conditions.push_back(fmt::format("{}.vault_id = excluded.vault_id", table));
        updates.push_back(update_of(table, field.column, field, rule));
        if (!field.lookup_column.empty()) {
            lookup_columns.push_back(field.lookup_column);
            updates.push_back(update_of(table, field.lookup_column, field, rule));
        }
    }
    if (stamp)
        conditions.push_back(fmt::format("excluded.{0} >= COALESCE({1}.{0}, '')", stamp->column, table));
    columns.insert(columns.end(), lookup_columns.begin(), lookup_columns.end());
    std::erase(updates, "");
    std::vector<std::string> const row(columns.size(), "?");
    std::vector<std::string> const values(rows, "(" + text::join(row, ", ") + ")");
    return fmt::format("INSERT INTO {} ({}) VALUES {} ON CONFLICT({}) DO UPDATE SET {}{}{} RETURNING rowid", table,
        text::join(columns, ", "), text::join(values, ", "), text::join(key, ", "), text::join(updates, ", "),
        conditions.empty() ? "" : " WHERE ", text::join(conditions, " AND "));
}

static Field const* stamp_of(std::vector<Field> const& fields)
{
    auto const found = std::find_if(fields.begin(), fields.end(), [](Field const& field) { return field.stamp; });
    return found == fields.end() ? nullptr : &*found;
}

RecordTable::RecordTable(
    std::string_view name, std::string_view table, std::vector<Field> given_fields, ArrayForm array_form)
    : name(name)
    , table(table)
    , fields(std::move(given_fields))
    , stamp(stamp_of(fields))
    , columns(column_list(fields, ""))
    , upsert(upsert_statement(table, fields, 1))
    , upsert_unless_newer(stamp ? upsert_statement(table, fields, 1, stamp) : std::string())
    , m_array_form(array_form)
{
}

std::string RecordTable::upsert_of(size_t rows) const
{
    return upsert_statement(table, fields, rows);
}

std::string RecordTable::columns_of(std::string_view alias) const
{
    return column_list(fields, std::string(alias) + ".");
}

void RecordTable::write_json(json::Writer& writer, void const* record) const
{
    writer.begin_object();
    for (Field const& field : fields) {
        void const* member = static_cast<char const*>(record) + field.offset;
        if (field.key.empty() || (field.left_out_when_empty && field.type->is_empty(member)))
            continue;
        writer.key(field.key);
        field.type->write_json(writer, member);
    }
    writer.end_object();
}

Result<void> RecordTable::read_json(json::Reader& reader, void* record) const
{
    switch (reader.peek()) {
    case json::Reader::Kind::Object:
        return read_object(reader, record);
    case json::Reader::Kind::Array:
        return read_array(reader, record);
    default:
        return reader.wrong_type("struct " + name);
    }
}

// One bit for each field.
struct RecordTable::Slots {
    uint64_t seen = 0; // its key occurred
    uint64_t given = 0; // and had a value
};

Result<void> RecordTable::read_member(json::Reader& reader, void* record, size_t index, Slots& slots) const
{
    Field const& field = fields[index];
    uint64_t const bit = uint64_t(1) << index;
    slots.seen |= bit;
    void* member = static_cast<char*>(record) + field.offset;
    bool const has_two_spellings =
        field.second_spelling || (index + 1 < fields.size() && fields[index + 1].second_spelling);
    if (has_two_spellings && reader.peek() == json::Reader::Kind::Null)
        return reader.skip();
    bool const other_goes_first = field.second_spelling
        ? slots.given & (bit >> 1)
        : has_two_spellings && fields[index + 1].only_in_objects && slots.given & (bit << 1);
    if (other_goes_first)
        return field.type->check_json(reader);
    if (field.refuses_null && reader.peek() == json::Reader::Kind::Null)
        return reader.wrong_type("a number");
    slots.given |= bit;
    return field.type->read_json(reader, member);
}

Result<void> RecordTable::read_object(json::Reader& reader, void* record) const
{
    Slots slots;
    size_t next = 0; // keys mostly come in the order in which they were written
    TRY(reader.object([&](std::string_view key) -> Result<void> {
        for (size_t tried = 0; tried < fields.size() && !key.empty(); ++tried) {
            size_t const index = (next + tried) % fields.size();
            if (fields[index].key != key && (fields[index].alias.empty() || fields[index].alias != key))
                continue;
            if (slots.seen & uint64_t(1) << index)
                return reader.failure(fmt::format("duplicate field `{}`", fields[index].key));
            next = index + 1;
            return read_member(reader, record, index, slots);
        }
        return reader.skip();
    }));
    for (size_t i = 0; i < fields.size(); ++i) {
        if (fields[i].required && !(slots.seen & uint64_t(1) << i))
            return reader.failure(fmt::format("missing field `{}`", fields[i].key));
    }
    return {};
}

Result<void> RecordTable::read_array(json::Reader& reader, void* record) const
{
    auto const has_place = [](Field const& field) { return !field.key.empty() && !field.only_in_objects; };
    Slots slots;
    TRY(reader.enter('[', name));
    bool goes_on = true;
    size_t place = 0;
    for (size_t i = 0; i < fields.size(); ++i) {
        if (!has_place(fields[i]))
            continue;
        goes_on = goes_on && TRY(reader.next_element());
        if (goes_on)
            TRY(read_member(reader, record, i, slots));
        else if (fields[i].required || m_array_form == ArrayForm::Whole)
            return reader.failure(fmt::format("invalid length {}, expected struct {} with {} elements", place, name,
                std::count_if(fields.begin(), fields.end(), has_place)));
        ++place;
    }
    if (goes_on && TRY(reader.next_element()))
        return reader.failure("trailing characters");
    return {};
}

void write_enum(json::Writer& writer, EnumTexts const& texts, int value)
{
    writer.write(texts.names[size_t(value)]);
}

static std::optional<int> enum_named(EnumTexts const& texts, std::string_view name)
{
    for (auto const& [text, value] : texts.spellings) {
        if (text == name)
            return value;
    }
    auto const found = std::find(texts.names.begin(), texts.names.end(), name);
    return found == texts.names.end() ? std::nullopt : std::optional(int(found - texts.names.begin()));
}

// A name, or an object whose only key is the name and whose value is null.
Result<int> read_enum(json::Reader& reader, EnumTexts const& texts)
{
    bool const in_object = reader.peek() == json::Reader::Kind::Object;
    std::string name;
    if (in_object) {
        TRY(reader.enter('{', "a variant"));
        name = TRY(reader.next_key()).value_or("");
    } else {
        TRY(reader.read(name));
    }
    std::optional<int> const value = enum_named(texts, name);
    if (!value) {
        std::vector<std::string> expected;
        for (std::string_view known : texts.names)
            expected.push_back(fmt::format("`{}`", known));
        if (!texts.spellings.empty())
            expected.clear();
        for (auto const& spelling : texts.spellings)
            expected.push_back(fmt::format("`{}`", spelling.text));
        return reader.failure(
            fmt::format("unknown variant `{}`, expected one of {}", name, text::join(expected, ", ")));
    }
    if (in_object) {
        if (reader.peek() != json::Reader::Kind::Null)
            return reader.wrong_type("unit variant");
        TRY(reader.skip());
        if (TRY(reader.next_key()))
            return reader.failure("expected `}`");
    }
    return *value;
}

std::string enum_script_type(EnumTexts const& texts)
{
    std::string result;
    for (std::string_view name : texts.names)
        result += fmt::format("{}\"{}\"", result.empty() ? "" : " | ", name);
    return result;
}

std::string_view enum_column(EnumTexts const& texts, int value)
{
    return (texts.columns.empty() ? texts.names : texts.columns)[size_t(value)];
}

std::optional<int> enum_from_column(EnumTexts const& texts, std::string_view text)
{
    if (texts.from_column)
        return texts.from_column(text);
    auto const& columns = texts.columns.empty() ? texts.names : texts.columns;
    auto const found = std::find(columns.begin(), columns.end(), text);
    return found == columns.end() ? std::nullopt : std::optional(int(found - columns.begin()));
}

} // namespace vembra::records
