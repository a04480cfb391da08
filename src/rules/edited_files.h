#pragma once

#include <string>
#include <string_view>

namespace vembra::rules {

// Whether a file name or window title is that of a source or text file that people edit.
bool is_edited_text_file_name(std::string_view name_or_title);

// The file that a work action changed, from its patch or else its summary ("Edited plan.md (+12/-3 lines)"); "code"
// when neither names one.
std::string edited_file_name(std::string_view summary, std::string_view patch);

} // namespace vembra::rules
