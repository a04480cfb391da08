#include "formats/pdf/table.h"

#include "base/text.h"
#include "formats/pipe_table.h"
#include "formats/text_decoding.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

namespace vembra::formats::pdf {

namespace {

using Line = std::vector<LineCell>;

struct Column {
    LineCell const* first;
    // Where the cells below the table's first line stand.
    double x = std::numeric_limits<double>::infinity();
    double end = -x;

    double width() const { return end - x; }
    double gap_to(LineCell const& cell) const { return std::max({0.0, x - cell.end, cell.x - end}); }
    // How far a cell is from standing in this column, at its left edge or also at the right one. What has another cell
    // between itself and the column's beginning only ends where a wide title does.
    double distance(LineCell const& cell, bool may_end_below) const
    {
        double const at_left = std::fabs(first->x - cell.x), at_right = std::fabs(first->end - cell.end);
        return may_end_below && cell.before < first->x ? std::min(at_left, at_right) : at_left;
    }
};

size_t count_letters(std::string_view text)
{
    size_t letters = 0;
    for (auto const [character, at, length] : text::characters(text))
        letters += text::is_letter(character);
    return letters;
}

class Table {
public:
    // False when the cells stand in one column, or all over the place.
    bool find_columns(std::span<Line const> lines)
    {
        constexpr double SAME_COLUMN = 18;
        constexpr size_t MOST_COLUMNS = 12;
        for (Line const& line : lines) {
            for (LineCell const& cell : line) {
                if (m_columns.empty()
                    || m_columns[column_of(cell)].distance(cell, ends_below_others(cell)) > SAME_COLUMN)
                    m_columns.push_back({&cell});
                if (m_columns.size() > MOST_COLUMNS)
                    return false;
            }
        }
        std::ranges::sort(m_columns, {}, [](Column const& column) { return column.first->x; });
        for (size_t i = 1; i < lines.size(); ++i) {
            double const step = lines[i - 1][0].y - lines[i][0].y;
            if (column_of(lines[i][0]) == 0)
                m_row_step = std::min(m_row_step.value_or(step), step);
            for (LineCell const& cell : lines[i]) {
                Column& column = m_columns[column_of(cell)];
                column.x = std::min(column.x, cell.x);
                column.end = std::max(column.end, cell.end);
            }
        }
        return m_columns.size() > 1;
    }

    void add_line(Line const& line, Line const* above)
    {
        if (!above || !goes_on(line, *above))
            m_rows.emplace_back(m_columns.size());
        for (LineCell const& cell : line)
            formats::add_line(m_rows.back()[column_of(cell)], cell.text);
    }

    // A label at one side of its column and numbers at the other look like two columns.
    void join_labels()
    {
        for (size_t column = 0; column < m_columns.size();) {
            auto const below = column_below_label(column);
            if (!below) {
                ++column;
                continue;
            }
            m_rows[0][*below] = m_rows[0][column];
            for (auto& row : m_rows)
                row.erase(row.begin() + ptrdiff_t(column));
            m_columns.erase(m_columns.begin() + ptrdiff_t(column));
        }
    }

    std::string render()
    {
        PipeTable table;
        for (auto& row : m_rows)
            table.add_row(std::move(row));
        return table.render();
    }

private:
    // Numbers do, and the sign of a currency that stands alone in its line.
    static bool ends_below_others(LineCell const& cell)
    {
        return is_figure(cell.text) || count_letters(cell.text) == 0;
    }

    size_t column_of(LineCell const& cell) const
    {
        bool const ends_below = ends_below_others(cell);
        auto const nearest = std::ranges::min_element(
            m_columns, {}, [&](Column const& column) { return column.distance(cell, ends_below); });
        return size_t(nearest - m_columns.begin());
    }

    // The column beside that has no label of its own.
    std::optional<size_t> column_below_label(size_t column) const
    {
        std::optional<size_t> below;
        if (m_columns[column].width() >= 0)
            return below;
        LineCell const& label = *m_columns[column].first;
        for (size_t const beside : {column + 1, column - 1}) {
            if (beside < m_columns.size() && m_rows[0][beside].empty()
                && (!below || m_columns[beside].gap_to(label) < m_columns[*below].gap_to(label)))
                below = beside;
        }
        return below;
    }

    // A line goes on with the row above when that ran out of room, or stands closer to it than rows do. It isn't the
    // rest of a row when it has another number below one, or several cells below shorter ones.
    bool goes_on(Line const& line, Line const& above) const
    {
        constexpr double SAME_ROW = 0.95;
        auto const is_wrapped = [&](LineCell const& cell) { return is_rest_of(cell, above); };
        auto const is_next_number = [&](LineCell const& cell) {
            return is_figure(cell.text) && is_figure(m_rows.back()[column_of(cell)]);
        };
        if (column_of(line[0]) == 0 || std::ranges::any_of(line, is_next_number))
            return false;
        bool const is_close = above[0].y - line[0].y < SAME_ROW * m_row_step.value_or(0);
        return line.size() == 1 ? is_close || is_wrapped(line[0]) : is_close && std::ranges::all_of(line, is_wrapped);
    }

    // Whether a cell begins with a word for which the line above had no room.
    bool is_rest_of(LineCell const& cell, Line const& above) const
    {
        size_t const column = column_of(cell);
        double const letter = (cell.end - cell.x) / double(cell.text.size());
        double const word = letter * double(std::min(cell.text.find(' '), cell.text.size()) + 1);
        return std::ranges::any_of(above, [&](LineCell const& upper) {
            return column_of(upper) == column && upper.end - upper.x + word > m_columns[column].width();
        });
    }

    std::vector<Column> m_columns;
    std::optional<double> m_row_step; // from one row to the next; less between the lines within a row
    std::vector<std::vector<std::string>> m_rows;
};

} // namespace

std::string table_text(std::span<Line const> lines)
{
    Table table;
    if (!table.find_columns(lines))
        return {};
    for (size_t i = 0; i < lines.size(); ++i)
        table.add_line(lines[i], i > 0 ? &lines[i - 1] : nullptr);
    table.join_labels();
    return table.render();
}

bool is_figure(std::string_view cell)
{
    constexpr size_t MOST_LETTERS = 3; // "EUR 3.50", "12 kg"
    size_t const digit = cell.find_first_of("0123456789");
    bool const is_name = digit != cell.npos && digit > 0 && text::is_letter(text::character_before(cell, digit).value);
    return digit != cell.npos && !is_name && count_letters(cell) <= MOST_LETTERS && !cell.ends_with('-');
}

} // namespace vembra::formats::pdf
