#include "resolver/document_path.h"

#include "base/text.h"

#include <algorithm>

namespace vembra::resolver {

namespace {
constexpr std::string_view IGNORED_FOLDERS[] = {
    "/logs/",
    "/cache/",
    "/.cache/",
    "/crashdumps/",
    "/workspacestorage/",
    "/globalstorage/",
    "/appdata/roaming/",
    "/.config/",
    "/.local/share/",
    "/.local/state/",
    "/.gemini/",
    "/~$", // begins the name of an office program's lock file
    "/.~lock.",
};
constexpr std::string_view LOCAL_DATA = "/appdata/local/";
constexpr std::string_view LOCAL_TEMPORARY = "/appdata/local/temp/";
constexpr std::string_view IGNORED_ENDINGS[] = {".vscdb", "workspace.json", ".tmp", ".lock", ".etl", ".ico", ".gif",
    ".woff", ".woff2", ".ttf", ".eot", ".dll", ".exe"};
constexpr std::string_view LOG_AND_PICTURE_ENDINGS[] = {
    ".log", ".png", ".jpg", ".jpeg", ".webp", ".bmp", ".tif", ".tiff"};

// A folder may be written with either slash, but with the same one on both sides.
bool lies_in(std::string_view path, std::string_view folder)
{
    return text::contains(path, folder) || text::contains(path, text::replace_all(folder, "/", "\\"));
}
} // namespace

bool is_ignored_path(std::string_view path)
{
    return text::contains(path, "windowsapps")
        || std::ranges::any_of(IGNORED_FOLDERS, [&](std::string_view folder) { return lies_in(path, folder); })
        || (lies_in(path, LOCAL_DATA) && !lies_in(path, LOCAL_TEMPORARY)) || text::ends_with_any(path, IGNORED_ENDINGS);
}

bool is_document_path(std::string_view path)
{
    std::string const lowered = text::ascii_lower(path);
    return !text::ends_with_any(lowered, LOG_AND_PICTURE_ENDINGS) && !is_ignored_path(lowered);
}

} // namespace vembra::resolver
