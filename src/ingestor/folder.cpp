#include "ingestor/folder.h"

#include "base/lists.h"
#include "base/text.h"
#include "resolver/document_path.h"

#include <algorithm>

namespace vembra::ingestor {

namespace fs = std::filesystem;

std::vector<fs::path> list_documents(fs::path const& file_or_folder)
{
    constexpr std::string_view OF_PROGRAMS[] = {"node_modules", "__pycache__"};
    std::error_code error;
    if (!fs::is_directory(file_or_folder, error))
        return {file_or_folder};
    std::vector<fs::path> files;
    fs::recursive_directory_iterator entry(file_or_folder, fs::directory_options::skip_permission_denied, error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
        std::string const name = entry->path().filename().string();
        std::error_code unreadable; // a file that is gone meanwhile is none
        if (name.starts_with('.') || is_one_of(name, OF_PROGRAMS))
            entry.disable_recursion_pending();
        else if (entry->is_regular_file(unreadable) && !resolver::is_ignored_path(text::lower(entry->path().string())))
            files.push_back(entry->path());
    }
    std::ranges::sort(files);
    return files;
}

} // namespace vembra::ingestor
