#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Privacy rules that go by files. They are kept among the words of titles.
namespace vembra::rules {

// "/home/me/diary", "C:\Diary": a file, or a folder with all that lies in it.
bool is_place(std::string_view pattern);
// Whether the title names it or something in it, the home folder also written as "~".
bool names_place(std::string_view title, std::string_view place);

// Where a file lies. Links lead there by several ways, and the disk is read for them at most once, when a place is
// asked for that the path doesn't name.
class Whereabouts {
public:
    explicit Whereabouts(std::filesystem::path path)
        : m_path(std::move(path))
    {
    }
    bool lies_in(std::string_view place, std::string_view mark_of_place = {});
    // Its own name and those of all folders around it, up to the user's home: "letters/2027/ada.txt". Where links lead
    // there, a second line has those behind them.
    std::string names();

private:
    std::string const& without_links();
    bool has_mark(std::string_view); // or a folder around it

    std::filesystem::path m_path;
    std::optional<std::string> m_without_links;
    std::vector<std::string> m_marks;
};

// Something that has one of the names in one of the places. They are searched by a thread of its own, and who asks
// waits a moment at most: a place that hasn't been searched by then may hold it. A later question gets the answer.
std::optional<std::filesystem::path> find_in_places(
    std::vector<std::filesystem::path> const& places, std::vector<std::string> const& names);

// What may be names of files in a title: "Old lamps.png" and "lamps.png" in "Old lamps.png — Viewer". Titles of file
// managers begin with the name of a folder.
std::vector<std::string> file_names_in(std::string_view title);
std::vector<std::string> folder_names_in(std::string_view title);

bool begins_with_name(std::string_view title, std::string_view place); // its last part: "diary - Files"

// "*.pdf": what is called so.
bool is_ending(std::string_view pattern);
bool names_ending(std::string_view text, std::string_view pattern);

} // namespace vembra::rules
