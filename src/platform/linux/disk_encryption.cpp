#include "platform/disk_encryption.h"

#include "base/text.h"
#include "platform/files.h"

#include <algorithm>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <vector>

namespace fs = std::filesystem;

namespace vembra::platform {

// Btrfs and others give their folders numbers of no device. The list of mounts names it: "… 0:30 / /home rw - btrfs
// /dev/mapper/home …"
static fs::path device_of_mount(std::string_view number, fs::path const& system)
{
    auto const mounts = read_file(system / "proc/self/mountinfo");
    if (!mounts || !*mounts)
        return {};
    for (std::string_view line : text::lines(text_of(**mounts))) {
        std::vector<std::string_view> const parts = text::split(line, " ");
        auto const end = std::ranges::find(parts, "-");
        if (parts.size() < 3 || parts[2] != number || parts.end() - end < 3)
            continue;
        std::error_code error;
        fs::path const device = fs::canonical(system / fs::path(end[2]).relative_path(), error);
        return error ? fs::path() : system / "sys/class/block" / device.filename();
    }
    return {};
}

// One volume can lie on another, and on several disks.
static bool is_encrypted(fs::path const& device)
{
    auto const kind = read_file(device / "dm/uuid");
    if (kind && *kind && text_of(**kind).starts_with("CRYPT-"))
        return true;
    std::error_code error;
    std::vector<fs::path> below;
    for (fs::directory_iterator entry(device / "slaves", error), end; !error && entry != end; entry.increment(error))
        below.push_back(entry->path());
    return !error && !below.empty() && std::ranges::all_of(below, is_encrypted);
}

bool is_disk_encrypted(fs::path const& folder, fs::path const& system)
{
    struct stat about;
    if (::stat(folder.c_str(), &about) != 0)
        return false;
    std::string const number = fmt::format("{}:{}", major(about.st_dev), minor(about.st_dev));
    fs::path const device =
        major(about.st_dev) == 0 ? device_of_mount(number, system) : system / "sys/dev/block" / number;
    return !device.empty() && is_encrypted(device);
}

} // namespace vembra::platform
