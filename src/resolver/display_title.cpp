#include "resolver/display_title.h"

#include "base/lists.h"
#include "base/text.h"
#include "resolver/title_parts.h"
#include "resolver/window_classifier.h"

#include <fmt/format.h>

namespace vembra::resolver::window_parser {

namespace {

constexpr std::string_view HYPHEN = " - ";
constexpr std::string_view EM_DASH = " — ";
constexpr std::string_view EN_DASH = " – ";

// A program's name at the end of a title, and the dashes that it is known to write before it.
struct ProgramEnding {
    std::string_view name;
    std::initializer_list<std::string_view> dashes;
};

// A longer name stands before the one that it ends with or contains.
constexpr ProgramEnding PROGRAM_ENDINGS[] = {
    {"Visual Studio Code - Insiders", {HYPHEN, EM_DASH, EN_DASH}},
    {"Visual Studio Code", {HYPHEN, EM_DASH, EN_DASH}},
    {"Code - Insiders", {HYPHEN, EM_DASH}},
    {"Code", {HYPHEN}},
    {"VSCodium", {HYPHEN, EM_DASH, EN_DASH}},
    {"Cursor", {HYPHEN, EM_DASH, EN_DASH}},
    {"Windsurf", {HYPHEN, EM_DASH, EN_DASH}},
    {"Antigravity", {HYPHEN, EM_DASH, EN_DASH}},
    {"Visual Studio", {HYPHEN, EM_DASH, EN_DASH}},
    {"RustRover", {HYPHEN, EM_DASH, EN_DASH}},
    {"IntelliJ IDEA Ultimate", {HYPHEN}},
    {"IntelliJ IDEA Community Edition", {HYPHEN}},
    {"IntelliJ IDEA", {HYPHEN, EM_DASH, EN_DASH}},
    {"PyCharm Professional Edition", {HYPHEN}},
    {"PyCharm Community Edition", {HYPHEN}},
    {"PyCharm", {HYPHEN, EM_DASH, EN_DASH}},
    {"WebStorm", {HYPHEN, EM_DASH, EN_DASH}},
    {"CLion", {HYPHEN, EM_DASH, EN_DASH}},
    {"GoLand", {HYPHEN, EM_DASH, EN_DASH}},
    {"Rider", {HYPHEN, EM_DASH, EN_DASH}},
    {"Android Studio", {HYPHEN, EM_DASH, EN_DASH}},
    {"Sublime Text", {HYPHEN, EM_DASH, EN_DASH}},
    {"Zed", {HYPHEN, EM_DASH, EN_DASH}},
    {"Notepad++", {HYPHEN, EM_DASH, EN_DASH}},
    {"Notepad", {HYPHEN, EM_DASH, EN_DASH}},
    {"Google Chrome", {HYPHEN, EM_DASH, EN_DASH}},
    {"Chromium", {HYPHEN, EM_DASH, EN_DASH}},
    {"Mozilla Firefox (Private Browsing)", {EM_DASH, HYPHEN}},
    {"Mozilla Firefox", {EM_DASH, HYPHEN, EN_DASH}},
    {"Microsoft\u200b Edge", {HYPHEN}},
    {"Microsoft Edge", {HYPHEN, EM_DASH, EN_DASH}},
    {"Brave", {HYPHEN, EM_DASH, EN_DASH}},
    {"Safari", {HYPHEN, EM_DASH}},
    {"Neovim", {HYPHEN, EM_DASH}},
    {"Opera", {HYPHEN, EM_DASH}},
    {"Vivaldi", {HYPHEN, EM_DASH}},
    {"Waterfox", {HYPHEN, EM_DASH}},
    {"Zen Browser", {HYPHEN, EM_DASH}},
    {"Arc", {HYPHEN, EM_DASH}},
    // as Linux has them
    {"gedit", {HYPHEN}},
    {"Text Editor", {HYPHEN}},
    {"Mousepad", {HYPHEN}},
    {"Kate", {EM_DASH}},
    {"Okular", {EM_DASH}},
    {"Konsole", {EM_DASH}},
    {"LibreOffice Writer", {HYPHEN, EM_DASH}},
    {"LibreOffice Calc", {HYPHEN, EM_DASH}},
    {"LibreOffice Impress", {HYPHEN, EM_DASH}},
    {"Mozilla Thunderbird", {HYPHEN, EM_DASH}},
    {"Thunderbird", {HYPHEN, EM_DASH}},
};

constexpr std::string_view PLACE_MARKS[] = {" (Workspace)", " [Administrator]", " (Administrator)"};
constexpr std::string_view REMOTE_MARKS[] = {" [WSL:", " [SSH:", " [Dev Container:", " [Codespaces:"};
constexpr std::string_view PROGRAM_NAMES[] = {
    "visual studio code", "google chrome", "microsoft edge", "mozilla firefox"};

std::string_view without_program_endings(std::string_view title)
{
    for (ProgramEnding const& ending : PROGRAM_ENDINGS) {
        for (std::string_view dash : ending.dashes) {
            if (text::ends_with_ignoring_ascii_case(title, ending.name)
                && title.substr(0, title.size() - ending.name.size()).ends_with(dash))
                title = text::trim(title.substr(0, title.size() - ending.name.size() - dash.size()));
        }
    }
    return title;
}

// "main.py [SSH: box]" without the machine. A mark that doesn't end takes the rest with it.
void remove_remote_mark(std::string& title, std::string_view mark)
{
    for (size_t at = title.find(mark); at != title.npos; at = title.find(mark)) {
        size_t const end = title.find(']', at);
        title.erase(at, end == title.npos ? end : end + 1 - at);
    }
}

std::string meaningful_title(std::string_view title)
{
    title = text::trim_unless(text::trim(title), [](char32_t c) { return c != U'●' && c != U'•' && c != U'*'; });
    std::string const shown = strip_browser_suffix(text::trim(title));
    std::vector<std::string> kept;
    for (std::string_view part : text::split(shown, HYPHEN)) {
        std::string const clean = clean_title_part(part);
        if (!clean.empty() && !is_editor_name(clean) && !is_one_of(text::ascii_lower(clean), PROGRAM_NAMES))
            kept.push_back(clean);
    }
    return kept.empty() ? std::string(text::trim(shown)) : text::join(kept, HYPHEN);
}

} // namespace

std::string strip_title_markers(std::string_view title)
{
    std::string_view const whole = text::trim(title);
    std::string_view rest = whole;
    constexpr std::u32string_view NOISE = U"●•*○⚬ \t";
    while (!rest.empty() && NOISE.find(text::character_at(rest, 0).value) != NOISE.npos)
        rest.remove_prefix(text::character_at(rest, 0).length);

    std::string shown(without_program_endings(rest));
    for (std::string_view mark : PLACE_MARKS)
        shown = text::replace_all(shown, mark, "");
    for (std::string_view mark : REMOTE_MARKS)
        remove_remote_mark(shown, mark);
    shown = without_program_endings(text::trim(shown));
    return shown.empty() ? std::string(whole) : shown;
}

std::vector<std::string> meaningful_titles(std::span<std::string const> titles)
{
    std::vector<std::string> meaningful;
    for (std::string const& title : titles) {
        if (std::string shown = meaningful_title(title); !shown.empty())
            meaningful.push_back(std::move(shown));
    }
    return meaningful;
}

} // namespace vembra::resolver::window_parser
