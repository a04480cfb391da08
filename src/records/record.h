#pragma once

#include "base/json/reader.h"
#include "base/json/writer.h"
#include "records/column_value.h"

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

// Each stored record has one table of its fields, and everything that reads or writes the record follows it: its rows
// (storage/databases/record_rows.h) and its JSON, which is the same in archives, in messages between devices and in
// answers to the user interface. A record is a plain struct with `static records::RecordTable const& record()`.
namespace vembra::records {

class RecordTable;

// The texts of an enumeration, by value. Give them with `EnumTexts const& texts_of(TheEnum)` beside the enumeration.
struct EnumTexts {
    std::vector<std::string_view> names; // in JSON
    struct Spelling {
        std::string_view text;
        int value;
    };
    std::vector<Spelling> spellings; // all that is read from JSON, where that is more than the names
    std::vector<std::string_view> columns; // in the table, where those differ
    int (*from_column)(std::string_view) = nullptr; // lenient; without it only the table's own texts are read
};

// How the members of one C++ type travel.
struct MemberType {
    void (*write_json)(json::Writer&, void const* member);
    Result<void> (*read_json)(json::Reader&, void* member);
    Result<void> (*check_json)(json::Reader&); // reads a value of this type and drops it
    ColumnValue (*to_column)(void const* member);
    bool (*from_column)(ColumnValue const&, void* member); // false when the column holds another type
    bool (*is_empty)(void const* member);
    std::string (*script_type)(std::vector<RecordTable const*>& met);
    bool is_optional;
};

// What a column does when a stored row is written again.
enum class Update {
    Replace,
    Keep, // its first value stays
    KeepIfMissing, // it is replaced unless the new value is NULL
    Greatest, // it only grows
    Key, // it tells, with the first column, which row is meant
};

struct Field {
    std::string column; // empty for a member that only travels
    std::string key; // in JSON: the column's name in camelCase; empty for a member that is only stored
    std::string alias; // another key that is read as this one
    size_t offset = 0;
    MemberType const* type = nullptr;
    bool required = true;
    bool left_out_when_empty = false;
    bool sealed = false;
    bool json_text = false;
    bool stamp = false;
    bool second_spelling = false;
    bool only_in_objects = false;
    bool refuses_null = false;
    Update update = Update::Replace;
    std::string lookup_column;
    std::string_view lookup_label;

    Field without_column() &&;
    Field without_json() &&;
    Field as(std::string_view json_key) &&; // where the column has another name
    Field or_read_as(std::string_view json_key) &&; // both in one object are a repeated key
    Field or_default() &&; // JSON may lack it, and the column may be NULL
    Field never_null() &&; // for numbers, which otherwise read null as 0
    Field or_left_out() &&; // JSON lacks it when it is empty
    Field encrypted() &&; // the column holds the text sealed for its vault and row
    // The column, whose name ends in "_json", holds the member as JSON text. Text that can't be read so counts as
    // empty.
    Field as_json_text() &&;
    // `column` holds the keyed hash of the text, by which the row is found while the text itself is sealed.
    Field found_by(std::string_view column, std::string_view label) &&;
    Field as_stamp() &&; // the clock stamp of the row's last change
    Field on_update(Update) &&;
    // JSON has the member under this key too. The field before it goes first; null counts as missing in both.
    Field as_second_spelling() &&;
    Field outside_arrays() &&; // a second spelling that has no place of its own where a record is written as a list
};

// Records can also be read from a list of their values in the order of the fields.
enum class ArrayForm {
    MayEndEarly, // values that objects may lack can be missing at its end
    Whole,
};

class RecordTable {
public:
    // The first field is the table's key, and what sealed columns are bound to.
    RecordTable(
        std::string_view name, std::string_view table, std::vector<Field> fields, ArrayForm = ArrayForm::MayEndEarly);

    std::string const name; // as errors call it
    std::string const table; // in the database; empty for a record that only travels
    std::vector<Field> const fields;
    Field const* const stamp; // null for a record without one
    std::string const columns; // "artifact_id, vault_id, …"
    // "INSERT INTO … ON CONFLICT … RETURNING rowid", one parameter for each column and then for each lookup column. A
    // row that belongs to another vault, and keeps it, is left alone.
    std::string const upsert;
    std::string const upsert_unless_newer; // the same, which also leaves a row alone that has a newer stamp
    std::string columns_of(std::string_view alias) const; // "a.artifact_id, a.vault_id, …"
    std::string upsert_of(size_t rows) const; // the first statement for several rows at once

    void write_json(json::Writer&, void const* record) const;
    Result<void> read_json(json::Reader&, void* record) const;

private:
    ArrayForm const m_array_form;
    Result<void> read_object(json::Reader&, void* record) const;
    Result<void> read_array(json::Reader&, void* record) const;
    struct Slots;
    Result<void> read_member(json::Reader&, void* record, size_t index, Slots&) const;
};

template <typename T>
concept HasRecordTable = requires
{
    T::record();
};

void write_enum(json::Writer&, EnumTexts const&, int value);
Result<int> read_enum(json::Reader&, EnumTexts const&);
std::string enum_script_type(EnumTexts const&);
std::string_view enum_column(EnumTexts const&, int value);
std::optional<int> enum_from_column(EnumTexts const&, std::string_view);

template <typename T> void write_value(json::Writer& writer, T const& value)
{
    if constexpr (std::is_enum_v<T>)
        write_enum(writer, texts_of(value), int(value));
    else if constexpr (HasRecordTable<T>)
        T::record().write_json(writer, &value);
    else
        writer.write(value);
}
template <typename T> void write_value(json::Writer& writer, std::optional<T> const& value)
{
    value ? write_value(writer, *value) : writer.write(nullptr);
}
template <typename T> void write_value(json::Writer& writer, std::vector<T> const& values)
{
    if constexpr (HasRecordTable<T>) {
        writer.begin_array();
        for (T const& value : values)
            write_value(writer, value);
        writer.end_array();
    } else {
        writer.write(values);
    }
}

template <typename A, typename B> void write_value(json::Writer& writer, std::pair<A, B> const& values)
{
    writer.begin_array();
    write_value(writer, values.first);
    write_value(writer, values.second);
    writer.end_array();
}

template <typename T> Result<void> read_value(json::Reader& reader, T& value)
{
    if constexpr (std::is_enum_v<T>) {
        value = T(TRY(read_enum(reader, texts_of(value))));
        return {};
    } else if constexpr (HasRecordTable<T>) {
        return T::record().read_json(reader, &value);
    } else {
        return reader.read(value);
    }
}
template <typename T> Result<void> read_value(json::Reader& reader, std::optional<T>& value)
{
    value.reset();
    if (reader.peek() == json::Reader::Kind::Null)
        return reader.skip();
    return read_value(reader, value.emplace());
}
template <typename T> Result<void> read_value(json::Reader& reader, std::vector<T>& values)
{
    if constexpr (HasRecordTable<T>) {
        values.clear();
        return reader.array([&] { return read_value(reader, values.emplace_back()); });
    } else {
        return reader.read(values);
    }
}

template <typename T> ColumnValue to_column(T const& value)
{
    if constexpr (std::is_enum_v<T>)
        return enum_column(texts_of(value), int(value));
    else if constexpr (std::is_same_v<T, bool>)
        return int64_t(value);
    else if constexpr (std::is_integral_v<T>)
        return std::in_range<int64_t>(value) ? int64_t(value) : INT64_MAX;
    else if constexpr (std::is_floating_point_v<T>)
        return double(value);
    else if constexpr (std::is_same_v<T, std::string>)
        return std::string_view(value);
    else if constexpr (std::is_same_v<T, Bytes>)
        return ByteView(value);
    else
        return {}; // a member that only travels
}
template <typename T> ColumnValue to_column(std::optional<T> const& value)
{
    return value ? to_column(*value) : ColumnValue();
}

// Counts and lengths are never below nothing, whatever a damaged row says.
template <std::integral T> T integer_from_column(int64_t value)
{
    if constexpr (std::is_same_v<T, bool>)
        return value != 0;
    else if constexpr (std::is_signed_v<T>)
        return T(value);
    else
        return T(std::clamp(value, int64_t(0), sizeof(T) == 8 ? INT64_MAX : int64_t(T(-1))));
}

template <typename T> bool from_column(ColumnValue const& column, T& value)
{
    if constexpr (std::is_enum_v<T>) {
        auto const* text = std::get_if<std::string_view>(&column);
        std::optional<int> const found = text ? enum_from_column(texts_of(value), *text) : std::nullopt;
        value = T(found.value_or(0));
        return found.has_value();
    } else if constexpr (std::is_integral_v<T>) {
        auto const* integer = std::get_if<int64_t>(&column);
        value = integer_from_column<T>(integer ? *integer : 0);
        return integer;
    } else if constexpr (std::is_floating_point_v<T>) {
        auto const* integer = std::get_if<int64_t>(&column);
        auto const* real = std::get_if<double>(&column);
        value = T(real ? *real : integer ? double(*integer) : 0);
        return real || integer;
    } else if constexpr (std::is_same_v<T, std::string>) {
        auto const* text = std::get_if<std::string_view>(&column);
        value = text ? *text : std::string_view();
        return text;
    } else if constexpr (std::is_same_v<T, Bytes>) {
        auto const* bytes = std::get_if<ByteView>(&column);
        bytes ? value.assign(bytes->begin(), bytes->end()) : value.clear();
        return bytes;
    } else {
        value = T();
        return false;
    }
}
template <typename T> bool from_column(ColumnValue const& column, std::optional<T>& value)
{
    value.reset();
    return std::holds_alternative<std::monostate>(column) || from_column(column, value.emplace());
}

template <typename T> inline constexpr bool IS_OPTIONAL = false;
template <typename T> inline constexpr bool IS_OPTIONAL<std::optional<T>> = true;

// What the type looks like in JSON, in the words of TypeScript. Records that it names join `met`.
template <typename T> struct ScriptType {
    static std::string of(std::vector<RecordTable const*>& met)
    {
        if constexpr (std::is_void_v<T>) {
            return "null";
        } else if constexpr (HasRecordTable<T>) {
            met.push_back(&T::record());
            return T::record().name;
        } else if constexpr (std::is_enum_v<T>) {
            return enum_script_type(texts_of(T()));
        } else if constexpr (std::is_same_v<T, bool>) {
            return "boolean";
        } else if constexpr (std::is_arithmetic_v<T>) {
            return "number";
        } else {
            static_assert(std::is_convertible_v<T, std::string_view>);
            return "string";
        }
    }
};
template <typename T> struct ScriptType<std::optional<T>> {
    static std::string of(std::vector<RecordTable const*>& met) { return ScriptType<T>::of(met) + " | null"; }
};
template <typename T> struct ScriptType<std::vector<T>> {
    static std::string of(std::vector<RecordTable const*>& met) { return "Array<" + ScriptType<T>::of(met) + ">"; }
};
template <typename A, typename B> struct ScriptType<std::pair<A, B>> {
    static std::string of(std::vector<RecordTable const*>& met)
    {
        return "[" + ScriptType<A>::of(met) + ", " + ScriptType<B>::of(met) + "]";
    }
};

template <typename T> MemberType const* member_type()
{
    static constexpr MemberType TYPE {
        [](json::Writer& writer, void const* member) { write_value(writer, *static_cast<T const*>(member)); },
        [](json::Reader& reader, void* member) { return read_value(reader, *static_cast<T*>(member)); },
        [](json::Reader& reader) {
            T dropped {};
            return read_value(reader, dropped);
        },
        [](void const* member) { return to_column(*static_cast<T const*>(member)); },
        [](ColumnValue const& column, void* member) { return from_column(column, *static_cast<T*>(member)); },
        [](void const* member) {
            if constexpr (requires(T const& value) { value.empty(); })
                return static_cast<T const*>(member)->empty();
            else if constexpr (IS_OPTIONAL<T>)
                return !static_cast<T const*>(member)->has_value();
            else
                return false;
        },
        ScriptType<T>::of,
        IS_OPTIONAL<T>,
    };
    return &TYPE;
}

Field make_field(std::string_view column, size_t offset, MemberType const*);

template <typename Record, typename Member> Field field(Member Record::*member, std::string_view column)
{
    static Record const sample {};
    auto const offset = reinterpret_cast<char const*>(&(sample.*member)) - reinterpret_cast<char const*>(&sample);
    return make_field(column, size_t(offset), member_type<Member>());
}

// A record or a list of them as compact JSON, and back.
template <typename T> std::string serialize(T const& value)
{
    std::string result;
    json::Writer writer(result);
    write_value(writer, value);
    return result;
}
template <typename T> Result<T> deserialize(std::string_view json)
{
    json::Reader reader(json);
    T value {};
    TRY(read_value(reader, value));
    TRY(reader.finish());
    return value;
}

} // namespace vembra::records
