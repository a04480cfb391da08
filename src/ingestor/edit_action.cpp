#include "ingestor/edit_action.h"

#include "base/identifiers.h"
#include "base/pattern.h"
#include "base/text.h"
#include "ingestor/line_diff.h"
#include "rules/secrets.h"

#include <deque>
#include <fmt/format.h>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace vembra::ingestor {

// What a line says behind the number of a clause; nothing without one. "12.50 per hour" begins with none.
static std::string_view behind_number(std::string_view line)
{
    static Pattern const number(
        R"(^(?:#{1,6} )?(?:§ ?\d+|\(?(?:\d{1,3}|[A-Za-z]|[ivxlcdm]+|[IVXLCDM]+)[.)]|((?:[1-9]\d?\.)+[1-9]\d?)\.?) +)");
    auto const found = number.find(line);
    std::string_view const rest = found ? line.substr(found->end(line)) : "";
    bool const is_amount = found && !(*found)[1].empty()
        && (text::is_lower(text::character_at(rest, 0).value) || text::starts_with_any(rest, {"%", "€", "$", "£"}));
    return is_amount ? "" : rest;
}

// A clause that comes into a document of a word processor changes the numbers of all behind it. Nobody edited those, so
// the earlier text gets the new numbers, too.
static std::string renumbered(std::string_view text, std::string_view new_text)
{
    auto const set_of_lines = [](std::string_view of) {
        std::unordered_set<std::string_view> lines;
        for (std::string_view const line : text::each_line(of))
            lines.insert(line);
        return lines;
    };
    auto const earlier = set_of_lines(text), now = set_of_lines(new_text);
    std::unordered_map<std::string_view, std::deque<std::string_view>> numbered; // several clauses may say the same
    for (std::string_view const line : text::each_line(new_text)) {
        if (std::string_view const clause = behind_number(line); !clause.empty() && !earlier.contains(line))
            numbered[clause].push_back(line);
    }
    std::vector<std::string_view> lines;
    for (std::string_view const line : text::each_line(text)) {
        lines.push_back(line);
        auto const known = now.contains(line) ? numbered.end() : numbered.find(behind_number(line));
        if (known == numbered.end() || known->second.empty())
            continue;
        lines.back() = known->second.front();
        known->second.pop_front();
    }
    return text::join(lines, "\n");
}

std::optional<records::WorkAction> edit_action(
    std::string_view path, std::string_view previous_text, std::string_view new_text)
{
    bool const has_numbers = text::ends_with_any(text::ascii_lower(path), {".docx", ".odt"});
    LineDiff diff = compare_lines(has_numbers ? renumbered(previous_text, new_text) : previous_text, new_text);
    if (diff.lines_added == 0 && diff.lines_removed == 0)
        return std::nullopt;
    std::string_view name = text::file_name(path);
    if (name.empty())
        name = "file";
    records::WorkAction action;
    action.action_id = "act_" + text::replace_all(random_uuid(), "-", "");
    action.action_kind = records::WorkActionKind::EditedFile;
    action.summary = fmt::format("Edited {} (+{}/-{} lines)", name, diff.lines_added, diff.lines_removed);
    if (diff.signature)
        action.summary += ": " + rules::redact_secrets(*diff.signature);
    action.lines_added = uint32_t(diff.lines_added);
    action.lines_removed = uint32_t(diff.lines_removed);
    if (diff.patch)
        action.diff_patch = rules::redact_secrets(*diff.patch);
    return action;
}

} // namespace vembra::ingestor
