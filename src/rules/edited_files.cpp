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

static std::string_view file_in_patch(std::string_view patch)
{
    constexpr std::string_view NEW_FILE = "+++ b/";
    for (std::string_view line : text::lines(patch)) {
        if (line.starts_with(NEW_FILE))
            return text::file_name(text::trim(line.substr(NEW_FILE.size())));
    }
    return {};
}

static std::string_view file_in_summary(std::string_view summary)
{
    for (std::string_view const verb : {"Edited ", "Modified "}) {
        if (!summary.starts_with(verb))
            continue;
        std::string_view const rest = summary.substr(verb.size());
        std::string_view const name = text::trim(rest.substr(0, rest.find(" (+")));
        if (text::contains(name, '.') && !name.ends_with('.'))
            return text::file_name(name);
    }
    for (std::string_view word : text::words(summary)) {
        word = text::trim_chars(word, "\"'`()[]{}<>,;:!?");
        if (word.size() >= 3 && text::contains(word, '.') && !word.starts_with('.') && !word.ends_with('.'))
            return text::file_name(word);
    }
    return {};
}

std::string edited_file_name(std::string_view summary, std::string_view patch)
{
    std::string_view name = file_in_patch(patch);
    if (name.empty())
        name = file_in_summary(summary);
    return std::string(name.empty() ? "code" : name);
}

} // namespace vembra::rules
