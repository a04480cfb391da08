#pragma once

#include "base/hex.h"

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::json {

// Writes compact JSON at the end of a text. It sets the commas; the caller opens and closes what it began.
class Writer {
public:
    explicit Writer(std::string& output)
        : m_output(output)
        , m_start(output.size())
    {
    }

    void begin_object() { open('{'); }
    void end_object() { m_output += '}'; }
    void begin_array() { open('['); }
    void end_array() { m_output += ']'; }
    void key(std::string_view);

    void write(std::nullptr_t) { token("null"); }
    void write(bool value) { token(value ? "true" : "false"); }
    void write(std::string_view);
    void write(std::string const& text) { write(std::string_view(text)); }
    void write(char const* text) { write(std::string_view(text)); }
    void write(float); // the shortest text that reads back as the same 32-bit float; null when it isn't finite
    void write(double);
    void write(Bytes const&); // a list of numbers from 0 to 255
    template <std::signed_integral T> void write(T value) { write_signed(value); }
    template <std::unsigned_integral T> void write(T value) { write_unsigned(value); }
    template <typename T> void write(std::optional<T> const& value) { value ? write(*value) : write(nullptr); }
    template <typename T> void write(std::vector<T> const& values)
    {
        begin_array();
        for (T const& value : values)
            write(value);
        end_array();
    }

    template <typename T> void member(std::string_view name, T const& value)
    {
        key(name);
        write(value);
    }
    void raw(std::string_view json) { token(json); } // a value that is JSON already

private:
    void separate();
    void open(char bracket);
    void token(std::string_view);
    void quote(std::string_view);
    void write_signed(int64_t);
    void write_unsigned(uint64_t);

    std::string& m_output;
    size_t m_start;
};

} // namespace vembra::json
