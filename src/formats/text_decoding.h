#pragma once

#include "base/hex.h"

#include <optional>
#include <string>
#include <string_view>

// Bytes of unknown or named encoding become UTF-8 text. Nothing here fails: what no encoding explains becomes U+FFFD.
namespace vembra::formats {

struct DecodedText {
    std::string text;
    std::string_view encoding; // "utf-8", "utf-16le-bom", "windows-1252"...; a constant of the program
};
DecodedText decode_text(ByteView);

// An encoding by the names that web pages and mail use for it; null when the name is unknown. A byte-order mark in the
// bytes is believed over the name.
class NamedEncoding;
NamedEncoding const* encoding_named(std::string_view label);
std::string decode_text(ByteView, NamedEncoding const&);
// By the number that old office programs give it: 1253 is Greek. Western for a number that nobody knows.
NamedEncoding const& encoding_of_code_page(unsigned);

// Text as it is stored and searched: line ends are "\n" and at most two follow each other, characters are composed
// (NFC), ligatures are spelled out, and characters that nobody sees are gone.
std::string clean_text(std::string_view);

// The text before a hyphen at the end of a line, when the hyphen cuts a word that the next line goes on with.
std::optional<std::string_view> before_cut(std::string_view line, std::string_view next);
// Adds a further line to the text of a paragraph or cell.
void add_line(std::string& paragraph, std::string_view line);

// What to write between a text and one that is raised behind it: in "10^6", nobody takes the power for a digit. Mostly
// nothing.
std::string_view mark_before_raised(std::string_view before, std::string_view raised);

// What a file of text says, whatever its encoding.
std::string read_text(ByteView);

} // namespace vembra::formats
