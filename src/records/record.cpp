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

Field Field::as(std::string_view json_key) &&
{
    key = json_key;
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

static std::string column_list(std::vector<Field> const& fields, std::string_view prefix)
{
    std::string result;
    for (Field const& field : fields) {
        if (!field.column.empty())
            result += fmt::format("{}{}{}", result.empty() ? "" : ", ", prefix, field.column);
    }
    return result;
}

static std::string upsert_statement(std::string_view table, std::vector<Field> const& fields, size_t rows)
{
    if (table.empty())
        return {};
    std::string row;
    std::string key;
    std::string updates;
    for (Field const& field : fields) {
        if (field.column.empty())
            continue;
        row += row.empty() ? "(?" : ", ?";
        if (key.empty() || field.update == Update::Key)
            key += (key.empty() ? "" : ", ") + field.column;
        else if (field.update == Update::Replace)
            updates += fmt::format("{0}{1} = excluded.{1}", updates.empty() ? "" : ", ", field.column);
        else if (field.update == Update::KeepIfMissing)
            updates += fmt::format(
                "{0}{1} = COALESCE(excluded.{1}, {2}.{1})", updates.empty() ? "" : ", ", field.column, table);
    }
    row += ")";
    std::string values = row;
    for (size_t i = 1; i < rows; ++i)
        values += ", " + row;
    return fmt::format("INSERT INTO {} ({}) VALUES {} ON CONFLICT({}) DO UPDATE SET {} RETURNING rowid", table,
        column_list(fields, ""), values, key, updates);
}

RecordTable::RecordTable(std::string_view name, std::string_view table, std::vector<Field> fields)
    : name(name)
    , table(table)
    , fields(std::move(fields))
    , columns(column_list(this->fields, ""))
    , upsert(upsert_statement(table, this->fields, 1))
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
        if (field.left_out_when_empty && field.type->is_empty(member))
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
    if (field.second_spelling && slots.given & (bit >> 1))
        return field.type->check_json(reader);
    slots.given |= bit;
    return field.type->read_json(reader, member);
}

Result<void> RecordTable::read_object(json::Reader& reader, void* record) const
{
    Slots slots;
    size_t next = 0; // keys mostly come in the order in which they were written
    TRY(reader.object([&](std::string_view key) -> Result<void> {
        for (size_t tried = 0; tried < fields.size(); ++tried) {
            size_t const index = (next + tried) % fields.size();
            if (fields[index].key != key)
                continue;
            if (slots.seen & uint64_t(1) << index)
                return reader.failure(fmt::format("duplicate field `{}`", key));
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
    Slots slots;
    TRY(reader.enter('[', name));
    bool goes_on = true;
    for (size_t i = 0; i < fields.size(); ++i) {
        goes_on = goes_on && TRY(reader.next_element());
        if (goes_on)
            TRY(read_member(reader, record, i, slots));
        else if (fields[i].required)
            return reader.failure(
                fmt::format("invalid length {}, expected struct {} with {} elements", i, name, fields.size()));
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
