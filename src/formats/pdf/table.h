#pragma once

#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats::pdf {

// What stands together in a line of a page, in points.
struct LineCell {
    double x = 0;
    double end = 0;
    double y = 0;
    std::string text;
    double before = -std::numeric_limits<double>::infinity(); // where the one before it in its line begins
};

// Lines of cells that stand under each other, as Markdown; nothing when they share no columns.
std::string table_text(std::span<std::vector<LineCell> const> lines);

// Whether a cell holds an amount, a date or the like, and all of it. "Q1" is a name.
bool is_figure(std::string_view cell);

} // namespace vembra::formats::pdf
