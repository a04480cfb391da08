#pragma once

#include "ingestor/extraction.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The functions, classes and types of source code, found with a grammar of its language.
namespace vembra::ingestor {

// So many of a passage's definitions say what it is about.
inline constexpr size_t MOST_NAMED_DEFINITIONS = 4;

struct Definition {
    std::string_view label; // "Function", "Struct", "Class", ...
    std::optional<std::string> name;
    size_t first_row; // counted from 0
    size_t last_row;
};

// The first definitions wherever they stand, outer ones before inner ones. Nothing when the language (a label such as
// "C++") has no grammar here.
std::optional<std::vector<Definition>> collect_definitions(
    std::string_view code, std::optional<std::string_view> language, size_t most = SIZE_MAX);

// The names that say what a piece of code is about.
std::vector<CodeDefinition> name_definitions(std::string_view code, std::optional<std::string_view> language);
CodeDefinition named(Definition const&);

// The names that code uses, outside comments and quoted text, and the parts of those that are put together. None when
// the language has no grammar here.
std::vector<std::string> collect_identifiers(std::string_view code, std::string_view language);

// How many braces a line opens more than it closes, outside quoted text.
int bracket_balance(std::string_view line);

} // namespace vembra::ingestor
