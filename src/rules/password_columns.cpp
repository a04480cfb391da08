#include "rules/password_columns.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "rules/password_names.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace vembra::rules {

bool is_column_of_passwords(std::string_view name)
{
    static Pattern const NAME("(?i)(?:login_)?(?:" PASSWORD_NAMES "|pw|pwd)");
    return NAME.matches_all_of(name);
}

// Patterns in source text have "|", too, and all text has commas: a table with these begins with bare names.
static char separator_in(std::string_view line, char table)
{
    constexpr std::string_view NO_NAMES = "(){}[]<>=:!?&*+/\\'";
    bool const has_comma = text::contains(line, ',');
    if (table == ',')
        return has_comma ? ',' : 0;
    for (auto const& [sign, separator] : {std::pair(" | ", '|'), std::pair("\t", '\t'), std::pair(";", ';')}) {
        if (text::contains(line, sign))
            return separator;
    }
    bool const has_names = line.find_first_of(NO_NAMES) == line.npos && !text::contains(line, ", ");
    return has_comma && has_names && !text::trim_end(line).ends_with(',') ? ',' : 0;
}

uint32_t cut_password_columns(std::string& text)
{
    constexpr size_t LONGEST_HEADING = 400;
    std::string_view const all = text;
    std::string result;
    size_t done = 0;
    uint32_t count = 0;
    char table = 0; // its separator, while inside of one
    std::vector<size_t> columns;
    size_t width = 0; // of its heading
    for (size_t begin = 0, end = 0; begin < all.size(); begin = end + 1) {
        end = std::min(all.find('\n', begin), all.size());
        std::string_view const line = all.substr(begin, end - begin);
        if (table && !text::trim(line).empty()
            && line.find_first_not_of("|-+: \t\r") == line.npos) // a rule between rows
            continue;
        char const separator = separator_in(line, table);
        bool const is_heading = std::exchange(table, separator) != separator;
        if (is_heading)
            columns.clear();
        if (!separator || (is_heading ? line.size() > LONGEST_HEADING : columns.empty()))
            continue;
        auto const cells = text::split(line, std::string_view(&separator, 1));
        if (is_heading)
            width = cells.size();
        if (separator == ',' && cells.size() != width)
            continue;
        for (size_t i = 0; i < cells.size(); ++i) {
            std::string_view const cell = text::trim_chars(text::trim(cells[i]), "\"");
            if (is_heading && is_column_of_passwords(cell))
                columns.push_back(i);
            bool const is_password = !is_heading && is_one_of(i, columns) && cell.find_first_not_of("-:") != cell.npos;
            if (!is_password)
                continue;
            result.append(all, done, size_t(cell.data() - all.data()) - done);
            result += "[SECRET_REDACTED]";
            done = size_t(cell.data() - all.data()) + cell.size();
            ++count;
        }
    }
    if (count > 0) {
        result.append(all, done);
        text = std::move(result);
    }
    return count;
}

} // namespace vembra::rules
