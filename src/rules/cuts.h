#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rules {

// A secret's place in a text, and what comes there instead.
struct Cut {
    size_t begin;
    size_t end;
    std::string_view mark;
};

constexpr std::string_view SECRET_MARK = "[SECRET_REDACTED]";
constexpr std::string_view CODE_MARK = "[REDACTED_CODE]";

// Makes all of them at once; of those that overlap, the longest. Returns how many were made.
uint32_t apply_cuts(std::vector<Cut>, std::string& text);

} // namespace vembra::rules
