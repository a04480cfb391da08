#pragma once

#include <string>
#include <string_view>

namespace vembra::rules {

// The name by which the program of a window is known: "C:\Apps\Code.exe", "/usr/share/code/code" and "code" are one
// program, and so are "firefox-esr" and "firefox".
std::string normalize_app_name(std::string_view name_or_path);

// What kind of program it is.
enum class ProgramFamily {
    CodeEditor,
    JetBrains,
    OtherEditor,
    Terminal,
    Design,
    Communication,
    Media,
    DeveloperTool,
    DataTool,
    Writing,
    Reader,
    Browser,
    FileManager,
    None,
};
ProgramFamily family_of(std::string_view normalized_name);

bool is_browser(std::string_view name_or_path); // one whose address bar can be read

} // namespace vembra::rules
