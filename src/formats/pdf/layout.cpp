#include "formats/pdf/layout.h"

#include "base/text.h"
#include "formats/pdf/right_to_left.h"
#include "formats/pdf/table.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <span>
#include <utility>

namespace vembra::formats::pdf {

using Runs = std::vector<TextRun const*>;

static double right_edge(TextRun const* run)
{
    return run->x + run->width;
}

static double median_font_size(Runs const& runs)
{
    std::vector<double> sizes;
    for (TextRun const* run : runs)
        sizes.push_back(run->size);
    auto const middle = sizes.begin() + ptrdiff_t(sizes.size() / 2);
    std::nth_element(sizes.begin(), middle, sizes.end());
    return *middle;
}

static std::vector<Runs> group_lines(Runs runs)
{
    std::vector<Runs> lines;
    if (runs.empty())
        return lines;
    double const tolerance = std::max(0.4 * median_font_size(runs), 3.0);
    std::stable_sort(runs.begin(), runs.end(),
        [](TextRun const* a, TextRun const* b) { return a->y != b->y ? a->y > b->y : a->x < b->x; });
    for (TextRun const* run : runs) {
        if (lines.empty() || std::fabs(lines.back()[0]->y - run->y) > tolerance)
            lines.emplace_back();
        lines.back().push_back(run);
    }
    for (Runs& line : lines)
        std::stable_sort(line.begin(), line.end(), [](TextRun const* a, TextRun const* b) { return a->x < b->x; });
    return lines;
}

static size_t count_characters(Runs const& runs)
{
    size_t count = 0;
    for (TextRun const* run : runs)
        count += text::char_len(run->text);
    return count;
}

// Whether most lines of the shorter side have one of the other beside them, as the cells of a table do.
static bool stand_side_by_side(std::vector<Runs> const& left, std::vector<Runs> const& right)
{
    constexpr double SAME_LINE = 1.5;
    size_t pairs = 0;
    for (auto l = left.begin(), r = right.begin(); l != left.end() && r != right.end();) {
        double const below = l->front()->y - r->front()->y;
        pairs += std::fabs(below) <= SAME_LINE;
        l += below >= -SAME_LINE;
        r += below <= SAME_LINE;
    }
    return pairs * 5 >= std::min(left.size(), right.size()) * 4;
}

constexpr size_t RUNNING_TEXT = 18; // characters of a line, or of what stands apart in it

// Whether most lines have gaps, and little between them.
static bool are_rows(Runs const& runs)
{
    constexpr double GAP = 14;
    std::vector<Runs> const lines = group_lines(runs);
    size_t cells = lines.size(), with_gaps = 0;
    for (Runs const& line : lines) {
        size_t const before = cells;
        double covered = right_edge(line[0]);
        for (TextRun const* run : line) {
            cells += run->x - covered >= GAP;
            covered = std::max(covered, right_edge(run));
        }
        with_gaps += cells > before;
    }
    return 2 * with_gaps > lines.size() && count_characters(runs) < RUNNING_TEXT * cells;
}

// Two sides of a gap are columns when both hold running text; the cells of a table stay side by side.
static bool are_columns(Runs const& left, Runs const& right)
{
    constexpr size_t FEWEST_LINES = 2, FEWEST_CHARACTERS = 20;
    std::vector<Runs> const left_lines = group_lines(left), right_lines = group_lines(right);
    size_t const left_characters = count_characters(left), right_characters = count_characters(right);
    if (left_lines.size() < FEWEST_LINES || right_lines.size() < FEWEST_LINES || left_characters < FEWEST_CHARACTERS
        || right_characters < FEWEST_CHARACTERS)
        return false;
    bool const left_runs = left_characters >= RUNNING_TEXT * left_lines.size();
    bool const right_runs = right_characters >= RUNNING_TEXT * right_lines.size();
    if (stand_side_by_side(left_lines, right_lines))
        return left_runs && right_runs && !(are_rows(left) && are_rows(right));
    return left_runs || right_runs || left_lines.size() != right_lines.size();
}

static std::optional<double> column_gap(Runs runs, double page_width)
{
    std::stable_sort(runs.begin(), runs.end(), [](TextRun const* a, TextRun const* b) { return a->x < b->x; });
    double const left = runs[0]->x;
    double covered = right_edge(runs[0]);
    double const right = right_edge(*std::max_element(
        runs.begin(), runs.end(), [](TextRun const* a, TextRun const* b) { return right_edge(a) < right_edge(b); }));
    double widest = std::max(std::max({right - left, page_width, 100.0}) * 0.035, 18.0);
    std::optional<double> cut;
    for (TextRun const* run : runs) {
        double const gap = run->x - covered;
        if (gap >= widest) {
            widest = gap;
            cut = covered + gap / 2;
        }
        covered = std::max(covered, right_edge(run));
    }
    return cut;
}

// Lines that fill most of their column, as those of a paragraph do.
static bool is_running_text(Runs const& runs)
{
    constexpr size_t FEWEST_LINES = 4;
    std::vector<Runs> const lines = group_lines(runs);
    if (lines.size() < FEWEST_LINES || count_characters(runs) < RUNNING_TEXT * lines.size())
        return false;
    double left = lines[0][0]->x, right = left;
    for (TextRun const* run : runs) {
        left = std::min(left, run->x);
        right = std::max(right, right_edge(run));
    }
    auto const full = std::count_if(lines.begin(), lines.end(),
        [&](Runs const& line) { return right_edge(line.back()) - left >= 0.6 * (right - left); });
    return size_t(full) * 2 >= lines.size();
}

struct Columns {
    double x = 0; // where the right one begins
    double top = 0;
    double bottom = 0;
    size_t runs = 0;
};

// The tallest part of a block between the lines that reach across `x`.
static Columns part_with_columns(Runs const& runs, double x, double gutter)
{
    std::vector<double> across {std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity()};
    for (TextRun const* run : runs) {
        if (run->x < x - 1 && right_edge(run) > x - gutter)
            across.push_back(run->y);
    }
    std::sort(across.begin(), across.end(), std::greater<>());
    std::vector<std::pair<size_t, size_t>> sides(across.size());
    for (TextRun const* run : runs) {
        size_t const part =
            size_t(std::lower_bound(across.begin(), across.end(), run->y, std::greater<>()) - across.begin());
        if (across[part] != run->y)
            ++(run->x < x - 1 ? sides[part].first : sides[part].second);
    }
    Columns best {.x = x};
    for (size_t part = 1; part < across.size(); ++part) {
        size_t const count = std::min(sides[part].first, sides[part].second);
        if (count > best.runs)
            best = {x, across[part - 1], across[part], count};
    }
    return best;
}

// Columns of running text that share a block with lines across both, as on the first page of an article.
static std::optional<Columns> find_columns(Runs const& runs)
{
    constexpr size_t FEWEST_LINES = 4, MOST_TRIED = 6;
    double const gutter = std::max(0.6 * median_font_size(runs), 5.0);
    std::vector<double> edges;
    for (TextRun const* run : runs)
        edges.push_back(run->x);
    std::sort(edges.begin(), edges.end());
    struct Edge {
        size_t lines;
        double x;
    };
    std::vector<Edge> candidates;
    for (size_t first = 0, end; first < edges.size(); first = end) {
        for (end = first; end < edges.size() && edges[end] <= edges[first] + 2; ++end) { }
        if (first > 0 && end - first >= FEWEST_LINES)
            candidates.push_back({end - first, edges[first]});
    }
    std::stable_sort(candidates.begin(), candidates.end(), [](Edge a, Edge b) { return a.lines > b.lines; });
    candidates.resize(std::min(candidates.size(), MOST_TRIED));
    std::optional<Columns> best;
    for (Edge const& edge : candidates) {
        Columns const columns = part_with_columns(runs, edge.x, gutter);
        if (columns.runs < FEWEST_LINES || (best && columns.runs <= best->runs))
            continue;
        Runs left, right;
        for (TextRun const* run : runs) {
            if (run->y < columns.top && run->y > columns.bottom)
                (run->x < edge.x - 1 ? left : right).push_back(run);
        }
        if (is_running_text(left) && is_running_text(right) && !(are_rows(left) && are_rows(right)))
            best = columns;
    }
    return best;
}

static std::optional<double> row_gap(Runs runs)
{
    std::stable_sort(runs.begin(), runs.end(), [](TextRun const* a, TextRun const* b) { return a->y > b->y; });
    double widest = std::max(2.5 * median_font_size(runs), 28.0);
    std::optional<double> cut;
    for (size_t i = 1; i < runs.size(); ++i) {
        double const gap = runs[i - 1]->y - runs[i]->y;
        if (gap >= widest) {
            widest = gap;
            cut = runs[i]->y + gap / 2;
        }
    }
    return cut;
}

// Cuts the page where white space runs through it, first between columns, then between rows.
static void segment_blocks(Runs runs, double page_width, int depth, std::vector<Runs>& blocks)
{
    constexpr int DEEPEST = 12;
    if (runs.size() > 3 && depth < DEEPEST) {
        if (auto const x = column_gap(runs, page_width)) {
            Runs left, right;
            for (TextRun const* run : runs)
                (run->x + run->width / 2 < *x ? left : right).push_back(run);
            if (are_columns(left, right)) {
                segment_blocks(std::move(left), page_width, depth + 1, blocks);
                segment_blocks(std::move(right), page_width, depth + 1, blocks);
                return;
            }
        }
        if (auto const columns = find_columns(runs)) {
            Runs parts[4];
            for (TextRun const* run : runs)
                parts[run->y >= columns->top        ? 0
                        : run->y <= columns->bottom ? 3
                        : run->x < columns->x - 1   ? 1
                                                    : 2]
                    .push_back(run);
            for (Runs& part : parts) {
                if (!part.empty())
                    segment_blocks(std::move(part), page_width, depth + 1, blocks);
            }
            return;
        }
        if (auto const y = row_gap(runs)) {
            Runs above, below;
            for (TextRun const* run : runs)
                (run->y >= *y ? above : below).push_back(run);
            segment_blocks(std::move(above), page_width, depth + 1, blocks);
            segment_blocks(std::move(below), page_width, depth + 1, blocks);
            return;
        }
    }
    blocks.push_back(std::move(runs));
}

// Where white space runs down between the runs of all lines that were added.
class Strips {
public:
    void add(Runs const& line)
    {
        constexpr double NARROWEST = 5;
        constexpr size_t MOST = 200;
        for (TextRun const* run : line) {
            if (m_strips.size() > MOST)
                return;
            std::vector<Strip> rest;
            for (auto const& [from, to] : m_strips) {
                double const end = std::max(run->x, right_edge(run));
                for (Strip const part : {Strip {from, std::min(to, run->x)}, Strip {std::max(from, end), to}}) {
                    if (part.to - part.from >= NARROWEST)
                        rest.push_back(part);
                }
            }
            m_strips = std::move(rest);
        }
    }
    bool has_one_between(double left, double right) const
    {
        return std::ranges::any_of(
            m_strips, [&](Strip const& strip) { return strip.from >= left && strip.to <= right; });
    }

private:
    struct Strip {
        double from = -std::numeric_limits<double>::infinity();
        double to = -from;
    };
    std::vector<Strip> m_strips = std::vector<Strip>(1); // the whole page
};

// The runs of a line with blanks where there is a gap. A gap as wide as `cell_gap` font sizes starts a new cell, and so
// does one of the strips.
static std::vector<LineCell> split_line(Runs const& line, double cell_gap, Strips const* strips = nullptr)
{
    std::vector<LineCell> cells;
    double covered = 0;
    TextRun const* previous = nullptr;
    for (TextRun const* run : line) {
        // Some writers make letters bold by showing them twice.
        if (previous && run->text == previous->text && std::fabs(run->x - previous->x) < 0.3 * run->size)
            continue;
        double const gap = run->x - covered;
        if (!previous || gap >= std::max(cell_gap * std::max(previous->size, run->size), 14.0)
            || (strips && strips->has_one_between(covered, run->x))) {
            LineCell cell {run->x, 0, line[0]->y, run->text};
            if (!cells.empty())
                cell.before = cells.back().x;
            cells.push_back(std::move(cell));
        } else {
            std::string& text = cells.back().text;
            bool const closes = text::contains(".,;:)]", run->text[0]) && !has_right_to_left(run->text);
            if (gap >= 0.16 * previous->size && !closes)
                text += ' ';
            text += run->text;
        }
        covered = previous ? std::max(covered, right_edge(run)) : right_edge(run);
        cells.back().end = covered;
        previous = run;
    }
    for (LineCell& cell : cells) {
        if (has_right_to_left(cell.text))
            cell.text = in_reading_order(cell.text);
    }
    return cells;
}

// Whether a line is the rest of what a cell of the row above it says.
static bool continues_cell(std::vector<LineCell> const& line, std::vector<LineCell> const& row)
{
    constexpr double SAME_EDGE = 2;
    if (line.size() > 1)
        return false;
    for (size_t i = 1; i < row.size(); ++i) {
        bool const is_below = line[0].x > row[i - 1].end;
        if (std::fabs(line[0].x - row[i].x) <= SAME_EDGE
            || (is_below && std::fabs(line[0].end - row[i].end) <= SAME_EDGE))
            return true;
    }
    return false;
}

// Which lines begin a paragraph: those below a wider gap, and those that are indented among others that aren't.
static std::vector<bool> find_paragraphs(std::vector<Runs> const& lines)
{
    constexpr double WIDER = 1.3, INDENT = 0.8;
    std::vector<bool> begins(lines.size());
    if (lines.size() < 3)
        return begins;
    std::vector<double> steps;
    double left = lines[0][0]->x;
    for (size_t i = 1; i < lines.size(); ++i) {
        steps.push_back(lines[i - 1][0]->y - lines[i][0]->y);
        left = std::min(left, lines[i][0]->x);
    }
    std::nth_element(steps.begin(), steps.begin() + ptrdiff_t(steps.size() / 2), steps.end());
    double const usual_step = steps[steps.size() / 2];
    auto is_indented = [&](Runs const& line) { return line[0]->x - left >= INDENT * line[0]->size; };
    bool const few_are_indented = size_t(std::count_if(lines.begin(), lines.end(), is_indented)) * 3 < lines.size();
    for (size_t i = 1; i < lines.size(); ++i) {
        bool const ends_sentence = text::contains(".:!?", lines[i - 1].back()->text.back());
        begins[i] = lines[i - 1][0]->y - lines[i][0]->y > WIDER * usual_step + 1
            || (few_are_indented && ends_sentence && is_indented(lines[i]) && !is_indented(lines[i - 1]));
    }
    return begins;
}

constexpr double CELL_GAP = 1.5;

// Where the table ends that begins with a line; there, if none does. Its lines are split into cells anew, because what
// stands close together in one row may be far apart in others. Two of those tell a table from words with wide gaps.
static size_t find_table(std::span<Runs const> lines, std::span<std::vector<LineCell>> cells, size_t first)
{
    auto const has_cells = [&](size_t line) { return line < lines.size() && cells[line].size() > 1; };
    if (!has_cells(first) && !(has_cells(first + 1) && has_cells(first + 2)))
        return first;
    Strips strips;
    size_t rows = 0, row = first, end = first;
    for (; end < lines.size(); ++end) {
        Strips with_line = strips;
        with_line.add(lines[end]);
        Strips around = with_line;
        if (end == first && !has_cells(first))
            around.add(lines[first + 1]);
        if (has_cells(end) || (rows != 1 && split_line(lines[end], CELL_GAP, &around).size() > 1)) {
            ++rows;
            row = end;
        } else if (rows == 0 || !continues_cell(cells[end], cells[row])) {
            break;
        }
        strips = std::move(with_line);
    }
    if (rows < 2)
        return first;
    for (size_t line = first; line < end; ++line)
        cells[line] = split_line(lines[line], CELL_GAP, &strips);
    return end;
}

static std::string block_text(Runs const& block)
{
    constexpr double NEVER = 1e9;
    std::vector<Runs> const lines = group_lines(block);
    std::vector<bool> const begins_paragraph = find_paragraphs(lines);
    std::vector<std::vector<LineCell>> cells;
    for (Runs const& line : lines)
        cells.push_back(split_line(line, CELL_GAP));

    std::vector<std::string> written;
    for (size_t first = 0, end; first < lines.size(); first = end) {
        end = find_table(lines, cells, first);
        std::string table = end > first ? table_text(std::span(cells).subspan(first, end - first)) : "";
        end = std::max(end, first + 1);
        for (size_t line = first; table.empty() && line < end; ++line) {
            if (begins_paragraph[line])
                written.emplace_back();
            written.push_back(split_line(lines[line], NEVER)[0].text);
        }
        if (table.empty())
            continue;
        // A table is a paragraph of its own.
        if (first > 0)
            written.emplace_back();
        written.push_back(std::move(table));
        if (end < lines.size())
            written.emplace_back();
    }
    return text::join(written, "\n");
}

std::string layout_text(std::vector<TextRun> const& runs, double page_width)
{
    std::vector<std::string> texts;
    // Text that stands sideways is read after the rest, as if the page were turned.
    for (int turn = 0; turn < 4; ++turn) {
        Runs upright;
        for (TextRun const& run : runs) {
            if (run.turn == turn)
                upright.push_back(&run);
        }
        if (upright.empty())
            continue;
        std::vector<Runs> blocks;
        segment_blocks(std::move(upright), page_width, 0, blocks);
        for (Runs const& block : blocks)
            texts.push_back(block_text(block));
    }
    return text::join(texts, "\n\n");
}

std::string plain_text(std::vector<TextRun> const& runs)
{
    std::string text;
    TextRun const* previous = nullptr;
    for (TextRun const& run : runs) {
        if (previous && (run.turn != previous->turn || std::fabs(run.y - previous->y) > 2))
            text += '\n';
        else if (previous && run.x - right_edge(previous) > 1.5)
            text += ' ';
        text += run.text;
        previous = &run;
    }
    return text;
}

} // namespace vembra::formats::pdf
