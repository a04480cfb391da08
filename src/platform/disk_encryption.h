#pragma once

#include <filesystem>

namespace vembra::platform {

// Whether all disks that a folder lies on are encrypted as a whole, as Linux installers do it (LUKS). False also when
// nobody can tell.
bool is_disk_encrypted(std::filesystem::path const& folder, std::filesystem::path const& system = "/");

} // namespace vembra::platform
