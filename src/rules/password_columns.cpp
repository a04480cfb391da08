#include "rules/password_columns.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"
#include "rules/made_up.h"
#include "rules/password_names.h"

#include <algorithm>

namespace vembra::rules {

bool is_column_of_passwords(std::string_view name)
{
    constexpr size_t LONGEST_ADDITION = 12; // "initial_password", "WLAN-Passwort"
    static std::vector<std::string> const& names = *new std::vector<std::string>([] {
        std::vector<std::string> result;
        for (std::string_view const name : PASSWORD_NAMES)
            result.push_back(text::folded(name));
        return result;
    }());
    if (has_any(name, "/`,.:()"))
        return false;
    std::string const folded = text::folded(name);
    return folded == "pw" || folded == "pwd" || std::ranges::any_of(names, [&](std::string_view known) {
        return folded.ends_with(known) && folded.size() <= known.size() + LONGEST_ADDITION;
    });
}

namespace {
constexpr char WIDE_BLANK = ' '; // two blanks and more part the cells

constexpr char ONE_BLANK = '_'; // as in the text of a PDF

// "Service User Password Note"
bool has_titles(std::string_view line)
{
    constexpr size_t FEWEST = 3;
    constexpr size_t LONGEST = 100;
    size_t const first = line.find_first_not_of(' ');
    if (line.size() > LONGEST || first == line.npos || !text::is_ascii_upper(line[first]))
        return false;
    auto const words = text::words(line);
    return words.size() >= FEWEST
        && std::ranges::all_of(words, [](std::string_view word) { return text::is_ascii_upper(word[0]); });
}

std::string_view line_at(std::string_view text, size_t begin)
{
    std::string_view const line = text.substr(begin, text.find('\n', begin) - begin);
    return line.ends_with('\r') ? line.substr(0, line.size() - 1) : line;
}

// Patterns in source text have "|", too, and all text has commas: a table with these begins with bare names.
char separator_in(std::string_view line)
{
    constexpr CharacterSet NO_NAMES = "(){}[]<>=:!?&*+/\\'#";
    for (auto const& [sign, separator] : {std::pair(" | ", '|'), std::pair("\t", '\t'), std::pair(";", ';')}) {
        if (text::contains(line, sign))
            return separator;
    }
    bool const has_names = !has_any(line, NO_NAMES);
    if (has_names && text::contains(line, ',') && !text::contains(line, ", ") && !text::trim_end(line).ends_with(','))
        return ',';
    if (has_names && text::contains(text::trim(line), "   "))
        return WIDE_BLANK;
    return has_names && has_titles(line) ? ONE_BLANK : 0;
}

std::vector<std::string_view> cells_of(std::string_view line, char separator)
{
    if (separator == ONE_BLANK)
        return text::words(line);
    if (separator != WIDE_BLANK)
        return text::split(line, std::string_view(&separator, 1));
    std::vector<std::string_view> cells;
    for (std::string_view const cell : text::split(text::trim(line), "  ")) {
        if (!text::trim(cell).empty())
            cells.push_back(text::trim(cell));
    }
    return cells;
}

// "-", "••••", "<see vault>", "$PASSWORD", and what names something in source text unless other rows have passwords.
bool stands_for_none(std::string_view cell, bool is_among_passwords)
{
    constexpr size_t SHORTEST = 4;
    bool const is_number = std::ranges::all_of(cell, text::is_ascii_digit); // "0000"
    bool const is_other = !is_number && cell.size() >= SHORTEST && !text::contains(cell, ' ')
        && looks_of(cell) == Looks::Other && (!is_among_passwords || has_any(cell, "${<%/([,"));
    return is_other || cell.find_first_not_of("-:*.?\u2013\u2022") == cell.npos
        || text::starts_with_any(cell, {"[REDACTED", "[SECRET", "${", "{{"})
        || (cell.starts_with('<') && cell.ends_with('>'));
}
} // namespace

// "secret" may be many things, and a "PIN" one of a plug.
static bool is_secret_of_login(std::string_view cell, bool is_pin)
{
    if (is_pin) // longer ones are India's postal codes
        return cell.size() >= 4 && cell.size() <= 5 && std::ranges::all_of(cell, text::is_ascii_digit);
    return looks_of(cell) >= Looks::Coined && !text::contains(cell, ' ');
}

size_t cut_password_columns(std::string_view text, size_t at, std::vector<Cut>& cuts)
{
    constexpr size_t LONGEST_HEADING = 400;
    size_t const begin = line_begin(text, at, LONGEST_HEADING);
    std::string_view const heading = text.substr(begin, line_end(text, at, LONGEST_HEADING) - begin);
    char const separator = heading.size() < LONGEST_HEADING ? separator_in(heading) : 0;
    if (!separator)
        return at;
    if (begin > 1) { // a row further down is no heading
        size_t const before = line_begin(text, begin - 1, LONGEST_HEADING);
        if (begin - before > 2 && separator != WIDE_BLANK
            && separator_in(text.substr(before, begin - before - 1)) == separator)
            return at;
    }
    std::vector<size_t> columns;
    size_t unsure = text.npos; // one of them, which is called something else
    bool is_pin = false;
    auto const names = cells_of(heading, separator);
    bool const has_logins =
        text::contains_any(text::ascii_lower(heading), {"login", "user", "benutzer", "mail", "χρήστη"});
    for (size_t i = 0; i < names.size(); ++i) {
        std::string_view const name = text::trim_chars(text::trim(names[i]), "\"*`");
        bool const is_of_goods = !has_logins && text::folded(name) == "κωδικος"; // it's any code
        if ((is_column_of_passwords(name) && !is_of_goods)
            || (has_logins && text::equals_ignoring_ascii_case(name, "pass")))
            columns.push_back(i);
        else if (name.data() == text.data() + at && !has_any(name, " ;:.()")) {
            is_pin = text::equals_ignoring_ascii_case(name, "pin");
            if (!has_logins && !is_pin)
                continue;
            columns.push_back(i);
            unsure = i;
        }
    }
    auto const is_empty = [](std::string_view name) { return text::trim(name).empty(); };
    if (columns.empty() || names.size() - size_t(std::ranges::count_if(names, is_empty)) < 2)
        return at;
    if (separator == ONE_BLANK && !has_logins)
        return at;
    bool const is_of_blanks = separator == WIDE_BLANK || separator == ONE_BLANK;
    size_t done = begin + heading.size();
    bool is_proven = false; // by a password that's nothing else
    for (size_t row = text.find('\n', done); row < text.size(); row = text.find('\n', row)) {
        std::string_view const line = line_at(text, ++row);
        bool const is_rule = !line.empty() && line.find_first_not_of("|-+: ") == line.npos; // between rows
        if (is_rule || (line.empty() && separator == ONE_BLANK)) // a PDF's rows are paragraphs
            continue;
        auto const cells = cells_of(line, separator);
        if (cells.size() < 2 || (separator == ',' && cells.size() != names.size())
            || (is_of_blanks && cells.size() != names.size()))
            break;
        for (size_t const column : columns) {
            std::string_view const cell =
                column < cells.size() ? text::trim_chars(text::trim(cells[column]), "\"`") : "";
            if (is_of_blanks && (looks_of(cell) < Looks::Coined || text::contains(cell, ' ')))
                continue;
            if (column == unsure && (is_pin || !is_proven) && !is_secret_of_login(cell, is_pin))
                continue;
            is_proven |= looks_of(cell) > Looks::Coined;
            if (stands_for_none(cell, is_proven))
                continue;
            size_t const from = size_t(cell.data() - text.data());
            cuts.push_back({from, from + cell.size(), SECRET_MARK});
        }
        done = row + line.size();
    }
    return done;
}

} // namespace vembra::rules
