#pragma once

#include <string_view>

namespace vembra::rules {

// Whether a file name or window title is that of a source or text file that people edit.
bool is_edited_text_file_name(std::string_view name_or_title);

} // namespace vembra::rules
