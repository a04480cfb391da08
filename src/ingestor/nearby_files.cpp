#include "ingestor/nearby_files.h"

#include "ingestor/document_file.h"
#include "ingestor/folder.h"
#include "rules/privacy.h"

#include <fcntl.h>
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

// A file that was moved is older than the last sight of it, and has got its name since. The system keeps its times some
// milliseconds behind the clock.
static bool was_moved_since(fs::path const& path, int64_t last_seen_ms)
{
    constexpr int64_t BEHIND_MS = 20;
    struct statx about { };
    if (::statx(AT_FDCWD, path.c_str(), 0, STATX_BTIME | STATX_CTIME, &about) != 0)
        return false;
    auto const ms = [](statx_timestamp const& time) { return time.tv_sec * 1'000 + time.tv_nsec / 1'000'000; };
    bool const is_older = !(about.stx_mask & STATX_BTIME) || ms(about.stx_btime) <= last_seen_ms;
    return is_older && ms(about.stx_ctime) + BEHIND_MS >= last_seen_ms;
}

std::optional<fs::path> NearbyFiles::find(Earlier const& earlier)
{
    constexpr size_t MOST_ENTRIES = 10'000; // some milliseconds
    if (earlier.size == 0) // all empty files are alike, and some of the system's never end
        return std::nullopt;
    auto found = find_known(earlier);
    for (fs::path around = earlier.path.parent_path(); !found && is_own(around); around = around.parent_path()) {
        if (m_known.insert(around).second)
            m_unseen.push_front(around);
        while (!found && !m_unseen.empty() && m_seen < MOST_ENTRIES) {
            fs::path const folder = std::move(m_unseen.front());
            m_unseen.pop_front();
            look_into(folder);
            found = find_known(earlier);
        }
    }
    return found;
}

std::optional<fs::path> NearbyFiles::find_known(Earlier const& earlier)
{
    for (auto [one, end] = m_files.equal_range(earlier.size); one != end; ++one) {
        File& file = one->second;
        // Editors leave what a file said before beside it: "plan.md~".
        if (file.path.native().starts_with(earlier.path.native()) || !was_moved_since(file.path, earlier.last_seen_ms))
            continue;
        if (file.blake3.empty()) {
            auto const content = read_document_file(file.path, "");
            file.blake3 = content ? content->blake3 : "unreadable";
        }
        if (file.blake3 == earlier.blake3)
            return file.path;
    }
    return std::nullopt;
}

static dev_t disk_of(fs::path const& folder)
{
    struct stat status { };
    return ::stat(folder.c_str(), &status) == 0 ? status.st_dev : 0;
}

// Other disks begin below it, too. What comes from there is a copy.
void NearbyFiles::look_into(fs::path const& folder)
{
    dev_t const disk = disk_of(folder);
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
            if (!below.is_symlink(error) && disk_of(below.path()) == disk && m_known.insert(below.path()).second)
                m_unseen.push_back(below.path());
        });
}

} // namespace vembra::ingestor
