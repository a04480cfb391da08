#pragma once

#include <string_view>

namespace vembra::resolver {

// Whether a text from a window or a path can name a project: no file, no dialog, no drive, no folder that everybody
// has.
bool is_plausible_project_name(std::string_view);

} // namespace vembra::resolver
