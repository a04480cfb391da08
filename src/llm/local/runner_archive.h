#pragma once

#include "base/result.h"

#include <filesystem>
#include <string_view>

namespace vembra::llm {

bool is_shared_library_name(std::string_view name);

// Unpacks the model server with its libraries out of a release (.tar.gz, .zip) or a compressed copy (.zst) into a
// folder, all side by side; everything else in it is left. An archive that can't be read to its end is an error.
Result<void> unpack_runner(std::filesystem::path const& archive, std::filesystem::path const& folder);

} // namespace vembra::llm
