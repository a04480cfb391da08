#include "ingestor/folder.h"

#include "base/lists.h"
#include "base/text.h"
#include "resolver/document_path.h"

#include <algorithm>

namespace vembra::ingestor {

namespace fs = std::filesystem;

static bool is_ignored(fs::path const& path)
{
    return resolver::is_ignored_path(text::lower(path.string()));
}

std::error_code each_document(fs::path const& folder,
    std::function<void(fs::directory_entry const&)> const& visit_document,
    std::function<void(fs::directory_entry const&)> const& visit_folder)
{
    constexpr std::string_view OF_PROGRAMS[] = {"node_modules", "__pycache__"};
    std::error_code error;
    for (fs::directory_iterator entry(folder, error); !error && entry != fs::directory_iterator();
         entry.increment(error)) {
        std::string const name = entry->path().filename().string();
        std::error_code unreadable; // a file that is gone meanwhile is none
        if (name.starts_with('.') || is_one_of(name, OF_PROGRAMS))
            continue;
        if (entry->is_directory(unreadable))
            visit_folder(*entry);
        else if (entry->is_regular_file(unreadable) && !is_ignored(entry->path()))
            visit_document(*entry);
    }
    return error;
}

FolderContent list_documents(fs::path const& file_or_folder)
{
    std::error_code error;
    if (!fs::is_directory(file_or_folder, error))
        return {{file_or_folder}, {}};
    FolderContent content;
    std::vector<fs::path> folders {file_or_folder};
    for (size_t i = 0; i < folders.size(); ++i) {
        fs::path const folder = folders[i];
        if (is_ignored(folder / "")) {
            content.left_out.push_back({folder, "folders of this name hold what programs keep for themselves"});
            continue;
        }
        std::error_code const failed = each_document(
            folder, [&](fs::directory_entry const& file) { content.documents.push_back(file.path()); },
            [&](fs::directory_entry const& below) {
                std::error_code unreadable;
                if (below.is_symlink(unreadable)) // it may lead back here
                    content.left_out.push_back({below.path(), "a link to another folder"});
                else
                    folders.push_back(below.path());
            });
        if (failed)
            content.left_out.push_back({folder, failed.message()});
    }
    std::ranges::sort(content.documents);
    return content;
}

} // namespace vembra::ingestor
