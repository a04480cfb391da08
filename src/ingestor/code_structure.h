#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The functions, classes and types of source code, found with a grammar of its language.
namespace vembra::ingestor {

struct Definition {
    std::string_view label; // "Function", "Struct", "Class", ...
    std::optional<std::string> name;
    size_t first_row; // counted from 0
    size_t last_row;
};

// The definitions at the top of a file. Nothing when the language (a label such as "C++") has no grammar here.
std::optional<std::vector<Definition>> top_level_definitions(
    std::string_view code, std::optional<std::string_view> language);

// The first 64 definitions wherever they stand, outer ones before inner ones. Empty without a grammar.
std::vector<Definition> collect_definitions(std::string_view code, std::optional<std::string_view> language);

// How many braces a line opens more than it closes, outside quoted text.
int bracket_balance(std::string_view line);

} // namespace vembra::ingestor
