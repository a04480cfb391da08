#include "rules/places.h"

#include "base/text.h"
#include "platform/data_folders.h"

#include <algorithm>
#include <string>

namespace vembra::rules {

namespace fs = std::filesystem;

bool is_place(std::string_view pattern)
{
    bool const has_drive = pattern.size() > 2 && text::is_ascii_letter(pattern[0]) && pattern[1] == ':';
    return pattern.starts_with('/') || (has_drive && text::contains("/\\", pattern[2]));
}

static std::string folded_path(std::string_view path)
{
    return text::folded(text::replace_all(path, "\\", "/"));
}

// "~/diary" stands in "a.txt (~/diary/2027)" and not in "~/diary2".
static bool holds_name(std::string_view text, std::string_view name)
{
    for (size_t at = 0; (at = text.find(name, at)) != text.npos; ++at) {
        size_t const end = at + name.size();
        if (end == text.size() || !text::is_letter_or_number(text::character_at(text, end).value))
            return true;
    }
    return false;
}

bool names_place(std::string_view title, std::string_view place)
{
    std::string const shown = folded_path(title);
    std::string const whole = folded_path(place);
    std::string const home = folded_path(platform::home_folder().value_or("").native()) + "/";
    return holds_name(shown, whole) || (whole.starts_with(home) && holds_name(shown, "~/" + whole.substr(home.size())));
}

bool begins_with_name(std::string_view title, std::string_view place)
{
    std::string const shown = text::folded(title);
    std::string const name = text::folded(text::file_name(place));
    return shown == name || shown.starts_with(name + " - ") || shown.starts_with(name + " — ");
}

// Links lead to a place by several ways.
bool lies_in(fs::path const& path, std::string_view place)
{
    std::error_code error;
    std::string const outer = folded_path(place) + "/";
    return std::ranges::any_of(std::initializer_list<fs::path> {path, fs::weakly_canonical(path, error)},
        [&](fs::path const& way) { return (folded_path(way.native()) + "/").starts_with(outer); });
}

bool is_ending(std::string_view pattern)
{
    return pattern.starts_with("*.");
}

bool names_ending(std::string_view text, std::string_view pattern)
{
    return holds_name(text::folded(text), text::folded(pattern.substr(1)));
}

} // namespace vembra::rules
