#include "ingestor/line_diff.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <unordered_set>

namespace vembra::ingestor {

namespace {
using Lines = std::vector<std::string_view>;

constexpr size_t MOST_SHOWN_LINES = 40;
constexpr std::string_view SIGNATURE_PREFIXES[] = {
    "pub fn ", "fn ", "def ", "class ", "pub struct ", "struct ", "impl ", "interface ", "export function "};

// Counts the lines that `others` lack, and notes the first declaration among them.
size_t count_missing(Lines const& lines, Lines const& others, std::optional<std::string>& signature)
{
    std::unordered_set<std::string_view> known;
    for (std::string_view const line : others)
        known.insert(text::trim(line));
    size_t count = 0;
    for (std::string_view const line : lines) {
        std::string_view const trimmed = text::trim(line);
        if (trimmed.empty() || known.contains(trimmed))
            continue;
        ++count;
        if (!signature && text::starts_with_any(trimmed, SIGNATURE_PREFIXES))
            signature = text::trim(trimmed.substr(0, trimmed.find_first_of("({:")));
    }
    return count;
}

void show(std::string& patch, char sign, Lines const& lines, size_t first, size_t end, std::string_view what)
{
    for (size_t i = first; i < std::min(end, first + MOST_SHOWN_LINES); ++i)
        fmt::format_to(std::back_inserter(patch), "\n{}{}", sign, lines[i]);
    if (end - first > MOST_SHOWN_LINES)
        fmt::format_to(
            std::back_inserter(patch), "\n{} ... ({} more lines {})", sign, end - first - MOST_SHOWN_LINES, what);
}

std::string patch_of(Lines const& before, Lines const& after)
{
    size_t const shorter = std::min(before.size(), after.size());
    size_t prefix = 0;
    while (prefix < shorter && before[prefix] == after[prefix])
        ++prefix;
    size_t suffix = 0;
    while (prefix + suffix < shorter && before[before.size() - 1 - suffix] == after[after.size() - 1 - suffix])
        ++suffix;
    size_t const old_end = before.size() - suffix;
    size_t const new_end = after.size() - suffix;

    // One line before and one line after the change are shown with it.
    size_t const context = prefix > 0 ? prefix - 1 : 0;
    size_t const trailing = suffix > 0 ? 1 : 0;
    size_t const start = std::max<size_t>(prefix, 1);
    std::string patch =
        fmt::format("@@ -{},{} +{},{} @@", start, old_end + trailing - context, start, new_end + trailing - context);
    if (prefix > 0)
        (patch += "\n ") += before[prefix - 1];
    show(patch, '-', before, prefix, old_end, "removed");
    show(patch, '+', after, prefix, new_end, "added");
    if (suffix > 0)
        (patch += "\n ") += before[old_end];
    return patch;
}
} // namespace

LineDiff compare_lines(std::string_view old_text, std::string_view new_text)
{
    Lines const before = text::lines(old_text);
    Lines const after = text::lines(new_text);
    LineDiff diff;
    if (before == after)
        return diff;
    diff.lines_added = count_missing(after, before, diff.signature);
    diff.lines_removed = count_missing(before, after, diff.signature);
    diff.patch = patch_of(before, after);
    return diff;
}

} // namespace vembra::ingestor
