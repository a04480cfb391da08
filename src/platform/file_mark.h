#pragma once

#include <filesystem>
#include <string>

namespace vembra::platform {

// What a file or folder keeps when it is renamed, moved on its disk or mounted elsewhere, and no other one ever has.
// Empty where the disk tells nothing of the kind.
std::string lasting_mark(std::filesystem::path const&);

} // namespace vembra::platform
