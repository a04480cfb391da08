#pragma once

#include <string>
#include <vector>

namespace vembra::formats {

// A table as lines of text: "| a | b |", a line of "---" cells under the first row, every row as wide as the widest.
class PipeTable {
public:
    void add_row(std::vector<std::string> cells) { m_rows.push_back(std::move(cells)); } // a "|" in a cell is escaped
    std::string render() const; // empty when no cell has text

private:
    std::vector<std::vector<std::string>> m_rows;
};

} // namespace vembra::formats
