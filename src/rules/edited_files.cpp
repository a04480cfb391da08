#include "rules/edited_files.h"

#include "base/text.h"

#include <algorithm>
#include <iterator>

namespace vembra::rules {

namespace {
constexpr std::string_view EDITOR_STATUS[] = {"ln ", "col ", "line "};
constexpr std::string_view OTHER_WINDOWS[] = {" - notepad", "powershell", "cmd.exe", "command prompt"};
constexpr std::string_view EXTENSIONS[] = {".rs", ".ts", ".tsx", ".js", ".jsx", ".py", ".go", ".c", ".cpp", ".h",
    ".hpp", ".cs", ".java", ".kt", ".swift", ".rb", ".php", ".html", ".css", ".scss", ".json", ".toml", ".yaml", ".yml",
    ".md", ".markdown", ".sql", ".sh", ".bash", ".ps1", ".xml", ".vue", ".svelte", ".dart", ".txt", ".text", ".tex",
    ".latex", ".csv", ".tsv", ".log", ".env", ".ini", ".conf", ".cfg", ".rst", ".org", ".bib"};
static_assert(std::size(EXTENSIONS) == 48);

template <size_t Size, typename Predicate> bool any(std::string_view const (&list)[Size], Predicate const& predicate)
{
    return std::any_of(std::begin(list), std::end(list), predicate);
}
} // namespace

bool is_edited_text_file_name(std::string_view name_or_title)
{
    std::string const name = text::ascii_lower(text::trim(name_or_title));
    return !any(EDITOR_STATUS, [&](std::string_view status) { return name.starts_with(status); })
        && !any(OTHER_WINDOWS, [&](std::string_view part) { return text::contains(name, part); })
        && any(EXTENSIONS, [&](std::string_view extension) { return name.ends_with(extension); });
}

} // namespace vembra::rules
