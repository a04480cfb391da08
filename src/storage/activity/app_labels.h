#pragma once

#include <string>
#include <string_view>

namespace vembra::storage {

// The name under which a program is shown: "Microsoft Word" for "WINWORD.EXE".
std::string activity_label_for_app(std::string_view app_name);

} // namespace vembra::storage
