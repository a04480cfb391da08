#include "ingestor/edit_action.h"

#include "base/identifiers.h"
#include "base/text.h"
#include "ingestor/line_diff.h"
#include "rules/secrets.h"

#include <fmt/format.h>

namespace vembra::ingestor {

std::optional<records::WorkAction> edit_action(
    std::string_view path, std::string_view previous_text, std::string_view new_text)
{
    LineDiff diff = compare_lines(previous_text, new_text);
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
