#include "rules/edited_files.h"

#include "base/text.h"

#include <iterator>

namespace vembra::rules {

namespace {
constexpr std::string_view EDITOR_STATUS[] = {"ln ", "col ", "line "};
constexpr std::string_view OTHER_WINDOWS[] = {" - notepad", "powershell", "cmd.exe", "command prompt"};
constexpr std::string_view EXTENSIONS[] = {".rs", ".ts", ".tsx", ".js", ".jsx", ".py", ".go", ".c", ".cpp", ".h",
    ".hpp", ".cs", ".java", ".kt", ".swift", ".rb", ".php", ".html", ".css", ".scss", ".json", ".toml", ".yaml", ".yml",
    ".md", ".markdown", ".sql", ".sh", ".bash", ".ps1", ".xml", ".vue", ".svelte", ".dart", ".txt", ".text", ".tex",
    ".latex", ".csv", ".tsv", ".log", ".env", ".ini", ".conf", ".cfg", ".rst", ".org", ".bib"};

} // namespace

bool is_edited_text_file_name(std::string_view name_or_title)
{
    std::string const name = text::ascii_lower(text::trim(name_or_title));
    return !text::starts_with_any(name, EDITOR_STATUS) && !text::contains_any(name, OTHER_WINDOWS)
        && text::ends_with_any(name, EXTENSIONS);
}

} // namespace vembra::rules
