#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The smallest parts of what a PDF file is written with. Each read starts at the first character of its part and moves
// `at` behind the last one.
namespace vembra::formats::pdf {

bool is_space(char);
bool is_regular(char); // neither white space nor a delimiter
inline bool is_delimiter(char c)
{
    return !is_regular(c);
} // it ends a name or number
void skip_space(std::string_view text, size_t& at); // and comments

// What is read looks into the text where it stands there as it is meant, else into `unescaped`, behind what that held.
std::string_view read_string(std::string_view text, size_t& at, std::string& unescaped);
std::string_view read_hex_string(std::string_view text, size_t& at, std::string& unescaped);
std::string_view read_name(std::string_view text, size_t& at, std::string& unescaped); // without the slash

// The bytes that hexadecimal digits mean, up to a ">" if there is one.
void append_hex(std::string_view digits, std::string& bytes);

bool begins_number(char);
struct Number {
    double value = 0;
    bool is_whole = true;
};
Number read_number(std::string_view text, size_t& at);
std::optional<uint32_t> read_digits(std::string_view text, size_t& at); // nothing else, not even a sign

} // namespace vembra::formats::pdf
