#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::json {

// Reads JSON text one value after the other, strictly: a value of another type, a number out of range and anything
// that isn't JSON are errors which name the value and its place. It holds no tree, so what it reads costs no detour.
class Reader {
public:
    // Each array or object that is entered takes one from the budget until it is left; the one that would use it up is
    // refused. What is skipped isn't entered.
    explicit Reader(std::string_view text, int nesting_budget = 128)
        : m_text(text)
        , m_nesting_budget(nesting_budget)
    {
    }

    // Errors about a value that was taken out of a greater text can't tell a place that the reader knows.
    static Reader of_single_value(std::string_view text)
    {
        Reader reader(text);
        reader.m_tells_place = false;
        return reader;
    }

    enum class Kind { Null, Boolean, Number, String, Array, Object, Nothing };
    Kind peek(); // by the next value's first character

    Result<void> read(std::string&);
    Result<void> read(bool&);
    // Null reads as 0, because a float that isn't finite is written so.
    template <std::floating_point T> Result<void> read(T&);
    Result<void> read(Bytes&); // a list of numbers from 0 to 255
    template <std::integral T> Result<void> read(T& value)
    {
        Integer const integer =
            TRY(read_integer(uint64_t(std::numeric_limits<T>::max()), std::is_signed_v<T>, sizeof(T)));
        value = T(integer.negative ? 0 - integer.magnitude : integer.magnitude);
        return {};
    }
    template <typename T> Result<void> read(std::optional<T>& value)
    {
        value.reset();
        if (peek() == Kind::Null)
            return skip();
        return read(value.emplace());
    }
    template <typename T> Result<void> read(std::vector<T>& values)
    {
        values.clear();
        return array([&]() -> Result<void> {
            T value {};
            TRY(read(value));
            values.push_back(std::move(value));
            return {};
        });
    }

    Result<std::string_view> text(); // a string; the view lasts until the next call
    Result<void> skip(); // any one value
    Result<std::string_view> raw(); // any one value as it stands in the text

    // Calls each() for every element, which reads it.
    template <typename Each> Result<void> array(Each&& each)
    {
        TRY(enter('[', "a sequence"));
        while (TRY(next_element()))
            TRY(each());
        return {};
    }
    // Calls each(key) for every member, which reads or skips its value. The key lasts until then.
    template <typename Each> Result<void> object(Each&& each, std::string_view expected = "a map")
    {
        TRY(enter('{', expected));
        while (std::optional<std::string_view> key = TRY(next_key()))
            TRY(each(*key));
        return {};
    }

    // The steps of array() and object(). next_*() leaves the array or object at its end.
    Result<void> enter(char bracket, std::string_view expected);
    Result<bool> next_element();
    Result<std::optional<std::string_view>> next_key();

    Result<void> finish(); // nothing but white space may follow

    Failure failure(std::string message) const; // with the place that was reached
    Failure wrong_type(std::string_view expected); // "invalid type: null, expected a string"

private:
    struct Integer {
        bool negative;
        uint64_t magnitude;
    };
    Result<Integer> read_integer(uint64_t greatest, bool is_signed, size_t size);
    Result<std::string_view> number(); // its text, which follows the grammar
    Result<std::string_view> escaped_text(size_t start);
    Result<char32_t> escaped_character();
    Result<char32_t> hexadecimal_unit();
    Result<void> literal(std::string_view);
    Result<bool> next(char closing);
    std::string describe_next();
    void skip_white_space();

    std::string_view m_text;
    size_t m_at = 0;
    int m_nesting_budget;
    bool m_tells_place = true;
    bool m_is_first = false; // no element of the innermost array or object has been read yet
    std::string m_scratch;
};

} // namespace vembra::json
