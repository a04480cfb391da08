#include "resolver/document_search.h"

#include "base/lists.h"
#include "base/text.h"

namespace vembra::resolver::document_path {

namespace fs = std::filesystem;

static constexpr std::string_view DOCUMENT_ENDINGS[] = {
    ".docx", ".doc", ".pptx", ".ppt", ".xlsx", ".xls", ".txt", ".md", ".rs", ".ts", ".tsx", ".py"};
static constexpr std::string_view SKIPPED_FOLDERS[] = {"node_modules", "target", "appdata", "windows", "__pycache__"};

std::optional<fs::path> entry_below(fs::path const& folder, std::string_view name)
{
    fs::path const relative = fs::path(name).lexically_normal();
    if (name.empty() || text::contains(name, '\0') || relative.is_absolute() || *relative.begin() == "..")
        return std::nullopt;
    std::error_code ignored;
    fs::path path = folder / relative;
    return fs::exists(path, ignored) ? std::optional(std::move(path)) : std::nullopt;
}

std::optional<fs::path> file_below(fs::path const& folder, std::string_view name)
{
    auto path = entry_below(folder, name);
    std::error_code ignored;
    return path && fs::is_regular_file(*path, ignored) ? path : std::nullopt;
}

void find_file_in_tree(fs::path const& folder, std::string_view name, std::optional<std::string_view> alternative,
    size_t most_depth, std::vector<fs::path>& found)
{
    auto const add = [&](std::string_view candidate) {
        if (auto path = file_below(folder, candidate))
            add_new(found, std::move(*path));
    };
    add(name);
    if (alternative)
        add(*alternative);
    if (!text::contains(name, '.')) {
        for (std::string_view const ending : DOCUMENT_ENDINGS)
            add(std::string(name) += ending);
    }
    if (most_depth == 0)
        return;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code ignored;
        std::string const folder_name = text::ascii_lower(entry->path().filename().native());
        // Links would lead out of the folder, or round in it.
        if (!entry->is_symlink(ignored) && entry->is_directory(ignored) && !folder_name.starts_with('.')
            && !is_one_of(folder_name, SKIPPED_FOLDERS))
            find_file_in_tree(entry->path(), name, alternative, most_depth - 1, found);
    }
}

bool order_found_files(fs::path const& first, fs::path const& second, std::string_view title)
{
    auto const is_shown = [&](fs::path const& path) {
        std::string const folder = text::ascii_lower(path.parent_path().filename().native());
        return !folder.empty() && text::contains(title, folder);
    };
    if (is_shown(first) != is_shown(second))
        return is_shown(first);
    std::error_code error;
    auto const first_time = fs::last_write_time(first, error);
    if (error)
        return false;
    auto const second_time = fs::last_write_time(second, error);
    return error || first_time > second_time;
}

} // namespace vembra::resolver::document_path
