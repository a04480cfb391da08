#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace vembra::formats::pdf {

class Cipher;

struct ObjectId {
    int number = 0;
    int generation = 0;
    auto operator<=>(ObjectId const&) const = default;
};

// What all values of a document share while they are read.
struct Reading {
    std::unique_ptr<Cipher const> cipher;
    size_t room = 8'000'000; // values yet to be made; a few kilobytes can hold more than any memory
};

// The numbered object that a value stands in.
struct Source {
    Reading* reading = nullptr;
    ObjectId id;
    bool is_plain = false; // its strings are not encrypted, whatever the rest of the document is
};

// One value of a PDF file. Asking for a kind that it isn't gives nothing, so that broken files need no special care.
// What stands in an array or dictionary is read when it is first asked for; most of a file never is. Names and keys
// have no slash; strings are decrypted. A value looks into the file's bytes.
class Object {
public:
    using Array = std::vector<Object>;
    using Dictionary = std::vector<std::pair<std::string, Object>>;

    Object() = default;
    // Reads the value at `at` and moves it behind the value's end.
    static Object parse(std::string_view text, size_t& at, Source const&);
    static Object const& null();

    bool is_null() const { return m_kind == Kind::Null; }
    bool is_false() const { return m_kind == Kind::Boolean && m_number == 0; }
    bool is_dictionary() const { return m_kind == Kind::Dictionary; }
    bool is_array() const { return m_kind == Kind::Array; }
    std::optional<int64_t> integer() const;
    std::optional<double> number() const;
    std::string_view name() const;
    std::optional<std::string_view> string() const;
    std::optional<ObjectId> reference() const;
    std::optional<ObjectId> stream() const; // the number under which the document keeps its bytes

    Array const& elements() const; // of an array, else none
    Dictionary const& entries() const; // of a dictionary or of a stream's dictionary, else none
    Object const& at(std::string_view key) const; // an entry as it stands, references not followed

    // A dictionary that bytes belong to.
    void become_stream() { m_kind = Kind::Stream; }

private:
    enum class Kind : uint8_t { Null, Boolean, Integer, Real, Name, String, Array, Dictionary, Stream, Reference };
    struct Parsed {
        std::string text; // of a name or string that doesn't stand in the file as it is meant
        Array elements;
        Dictionary entries;
    };
    static Object parse_number(std::string_view text, size_t& at);
    static Object parse_string(std::string_view text, size_t& at, Source const&);
    void set_text(std::string_view text, std::string& owned);
    Parsed const& parsed() const;

    Kind m_kind = Kind::Null;
    double m_number = 0;
    ObjectId m_reference;
    std::string_view m_text;
    Source const* m_source = nullptr;
    mutable std::shared_ptr<Parsed> m_parsed;
};

} // namespace vembra::formats::pdf
