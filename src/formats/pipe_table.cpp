#include "formats/pipe_table.h"

#include "base/text.h"

#include <algorithm>

namespace vembra::formats {

// A few very wide rows among very many short ones would grow without measure if all were filled up.
constexpr size_t MAX_FILLED_CELLS = 1'000'000;

std::string PipeTable::render() const
{
    size_t width = 0;
    bool has_text = false; // some tables only take up room
    for (auto const& row : m_rows) {
        width = std::max(width, row.size());
        has_text |= std::any_of(row.begin(), row.end(), [](std::string const& cell) { return !cell.empty(); });
    }
    if (!has_text)
        return "";
    bool const fills_up = width * m_rows.size() <= MAX_FILLED_CELLS;
    std::string result;
    for (auto const& row : m_rows) {
        result += result.empty() ? "|" : "\n|";
        for (size_t column = 0; column < (fills_up ? width : row.size()); ++column) {
            result += ' ';
            if (column < row.size())
                result += text::replace_all(row[column], "|", "\\|");
            result += " |";
        }
        if (&row == &m_rows.front()) {
            result += "\n|";
            for (size_t column = 0; column < width; ++column)
                result += " --- |";
        }
    }
    return result;
}

} // namespace vembra::formats
