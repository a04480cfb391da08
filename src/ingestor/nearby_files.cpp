#include "ingestor/nearby_files.h"

#include "ingestor/document_file.h"
#include "ingestor/folder.h"
#include "rules/privacy.h"

#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace vembra::ingestor {

// A folder in which its user keeps files: neither one that all share nor one in which disks appear.
static bool is_own(fs::path const& folder)
{
    struct stat status { };
    return folder.has_relative_path() && ::stat(folder.c_str(), &status) == 0 && status.st_uid == ::geteuid()
        && !(status.st_mode & S_ISVTX);
}

bool is_gone(fs::path const& path)
{
    std::error_code error;
    if (fs::exists(path, error) || error)
        return false;
    fs::path folder = path.parent_path();
    while (folder.has_relative_path() && !fs::exists(folder, error))
        folder = folder.parent_path();
    return is_own(folder);
}

std::optional<fs::path> NearbyFiles::find(fs::path const& earlier, uint64_t size, std::string_view content_blake3)
{
    constexpr size_t MOST_ENTRIES = 10'000; // some milliseconds
    auto found = find_known(earlier, size, content_blake3);
    for (fs::path around = earlier.parent_path(); !found && is_own(around); around = around.parent_path()) {
        if (m_known.insert(around).second)
            m_unseen.push_front(around);
        while (!found && !m_unseen.empty() && m_seen < MOST_ENTRIES) {
            fs::path const folder = std::move(m_unseen.front());
            m_unseen.pop_front();
            look_into(folder);
            found = find_known(earlier, size, content_blake3);
        }
    }
    return found;
}

std::optional<fs::path> NearbyFiles::find_known(fs::path const& earlier, uint64_t size, std::string_view content_blake3)
{
    for (auto [one, end] = m_files.equal_range(size); one != end; ++one) {
        File& file = one->second;
        // Editors leave what a file said before beside it: "plan.md~".
        if (file.path.native().starts_with(earlier.native()))
            continue;
        if (file.blake3.empty()) {
            auto const content = read_document_file(file.path, "");
            file.blake3 = content ? content->blake3 : "unreadable";
        }
        if (file.blake3 == content_blake3)
            return file.path;
    }
    return std::nullopt;
}

void NearbyFiles::look_into(fs::path const& folder)
{
    each_document(
        folder,
        [&](fs::directory_entry const& file) {
            std::error_code error;
            uint64_t const size = file.file_size(error);
            ++m_seen;
            if (!error && !rules::is_file_blocked(file.path()))
                m_files.emplace(size, File {file.path(), {}});
        },
        [&](fs::directory_entry const& below) {
            std::error_code error;
            ++m_seen;
            if (!below.is_symlink(error) && m_known.insert(below.path()).second)
                m_unseen.push_back(below.path());
        });
}

} // namespace vembra::ingestor
