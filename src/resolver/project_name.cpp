#include "resolver/project_name.h"

#include "base/lists.h"
#include "base/text.h"
#include "platform/data_folders.h"

#include <algorithm>
#include <cstdlib>

namespace vembra::resolver {

static constexpr std::string_view FILE_ENDINGS[] = {".exe", ".dll", ".sys", ".bat", ".cmd", ".sh", ".ps1", ".vscdb",
    ".db", ".log", ".tmp", ".bin", ".ini", " properties"};

static constexpr std::string_view OTHER_NAMES[] = {
    // dialogs and empty pages
    "properties", "task manager", "settings", "select folder", "save as", "open", "browse", "run",
    "untitled conversation", "new conversation", "agent manager", "untitled", "walkthrough", "welcome", "get started",
    "new tab", "new chat", "chat",
    // folders and shells that everybody has
    "desktop", "downloads", "documents", "pictures", "music", "videos", "users", "this pc", "file explorer", "home",
    "quick access", "network", "recycle bin", "trash", "windows", "program files", "program files (x86)", "system32",
    "syswow64", "appdata", "local", "roaming", "locallow", ".local", "temp", "recent", "favorites", "cmd.exe",
    "vembra.exe", "powershell.exe", "windowsterminal.exe", "benchmark", "benchmarks",
    // what tools make
    "snapshots", "cache", "caches", "__pycache__", "node_modules", "target", "dist", "build", "pca_plots"};

static bool is_shared_folder(std::string_view name)
{
    auto const shared = platform::names_of_shared_folders();
    return std::ranges::any_of(
        shared, [&](std::string const& folder) { return text::equals_ignoring_ascii_case(folder, name); });
}

static bool is_drive(std::string_view name)
{
    return (name.size() <= 3 && name.ends_with(':')) || (name.size() <= 4 && text::contains(name, ":\\"));
}

static std::string name_of_home()
{
    return text::ascii_lower(text::repaired(platform::home_folder().value_or("").filename().native()));
}

static std::string user_name()
{
    char const* name = std::getenv("USERNAME");
    if (!name)
        name = std::getenv("USER");
    return text::ascii_lower(text::trim(name ? name : ""));
}

static bool is_commit(std::string_view name)
{
    return name.size() == 40 && name.find_first_not_of("0123456789abcdef") == name.npos;
}

// "Report (2)"
static bool has_copy_counter(std::string_view name)
{
    size_t const open = name.rfind('(');
    if (!name.ends_with(')') || open == name.npos)
        return false;
    std::string_view const count = name.substr(open + 1, name.size() - open - 2);
    return !count.empty() && std::ranges::all_of(count, text::is_ascii_digit);
}

bool is_plausible_project_name(std::string_view text)
{
    std::string const name = text::ascii_lower(text::trim(text));
    if (name.size() < 2 || is_drive(name) || is_commit(name) || has_copy_counter(name) || name == user_name()
        || name == name_of_home())
        return false;
    return !text::starts_with_any(name, {"local disk", "new volume", "models--"}) && !is_one_of(name, OTHER_NAMES)
        && !is_shared_folder(name) && !text::ends_with_any(name, FILE_ENDINGS);
}

} // namespace vembra::resolver
