#include "ingestor/edit_action.h"

#include "base/identifiers.h"
#include "base/pattern.h"
#include "base/text.h"
#include "ingestor/line_diff.h"
#include "rules/secrets.h"

#include <fmt/format.h>
#include <unordered_map>
#include <vector>

namespace vembra::ingestor {

// A clause that comes into a document of a word processor changes the numbers of all behind it. Nobody edited those, so
// the earlier text gets the new numbers, too.
static std::string renumbered(std::string_view text, std::string_view new_text)
{
    static Pattern const number(R"(^(?:#{1,6} )?(?:§ ?\d+|\d+(?:\.\d+)*\.|\d+(?:\.\d+)+|\(?[0-9A-Za-z]{1,5}[.)]) +)");
    auto const behind_number = [&](std::string_view line) {
        auto const found = number.find(line);
        return found ? line.substr(found->end(line)) : std::string_view();
    };
    std::unordered_map<std::string_view, std::string_view> numbered;
    for (std::string_view const line : text::each_line(new_text)) {
        if (std::string_view const clause = behind_number(line); !clause.empty())
            numbered.emplace(clause, line);
    }
    std::vector<std::string_view> lines;
    for (std::string_view const line : text::each_line(text)) {
        auto const known = numbered.find(behind_number(line));
        lines.push_back(known == numbered.end() ? line : known->second);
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
