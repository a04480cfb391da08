#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace vembra::formats::pdf {

struct ObjectId {
    int number = 0;
    int generation = 0;
    auto operator<=>(ObjectId const&) const = default;
};

// One value of a PDF file. Asking for a kind that it isn't gives nothing, so that broken files need no special care.
// Names and keys have no slash; strings are the file's bytes, decrypted.
class Object {
public:
    using Array = std::vector<Object>;
    using Dictionary = std::vector<std::pair<std::string, Object>>;
    struct Name {
        std::string text;
    };
    struct Stream {
        std::shared_ptr<Dictionary const> dictionary;
        ObjectId id;
    };
    using Value = std::variant<std::monostate, bool, int64_t, double, Name, std::string, std::shared_ptr<Array const>,
        std::shared_ptr<Dictionary const>, Stream, ObjectId>;

    Object() = default;
    Object(Value value)
        : m_value(std::move(value))
    {
    }

    static Object const& null();

    bool is_null() const { return std::holds_alternative<std::monostate>(m_value); }
    bool is_dictionary() const { return std::holds_alternative<std::shared_ptr<Dictionary const>>(m_value); }
    bool is_array() const { return std::holds_alternative<std::shared_ptr<Array const>>(m_value); }
    std::optional<int64_t> integer() const;
    std::optional<double> number() const;
    std::string_view name() const;
    std::optional<std::string_view> string() const;
    std::optional<ObjectId> reference() const;
    Stream const* stream() const { return std::get_if<Stream>(&m_value); }

    Array const& elements() const; // of an array, else none
    Dictionary const& entries() const; // of a dictionary or of a stream's dictionary, else none
    Object const& at(std::string_view key) const; // an entry as it stands, references not followed

private:
    Value m_value;
};

} // namespace vembra::formats::pdf
