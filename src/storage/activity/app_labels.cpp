#include "storage/activity/app_labels.h"

#include "base/text.h"

#include <vector>

namespace vembra::storage {

std::string activity_label_for_app(std::string_view app_name)
{
    struct Label {
        std::vector<std::string_view> parts;
        std::string_view name;
    };
    static std::vector<Label> const LABELS = {
        {{"acrobat", "acrord"}, "Adobe Acrobat"},
        {{"sumatra"}, "SumatraPDF"},
        {{"code", "visual studio code"}, "VS Code"},
        {{"cursor"}, "Cursor"},
        {{"windsurf"}, "Windsurf"},
        {{"chrome"}, "Google Chrome"},
        {{"edge"}, "Microsoft Edge"},
        {{"firefox"}, "Mozilla Firefox"},
        {{"winword", "word"}, "Microsoft Word"},
        {{"powerpnt", "powerpoint"}, "Microsoft PowerPoint"},
        {{"excel"}, "Microsoft Excel"},
        {{"notepad++"}, "Notepad++"},
        {{"notepad"}, "Notepad"},
    };
    std::string_view name = text::trim(app_name);
    std::string const lowered = text::lower(name);
    for (auto const& [parts, label] : LABELS) {
        if (text::contains_any(lowered, parts))
            return std::string(label);
    }
    if (text::ends_with_any(name, {".exe", ".EXE"}))
        name.remove_suffix(4);
    return std::string(name.empty() ? "Application" : name);
}

} // namespace vembra::storage
