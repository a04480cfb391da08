#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace vembra::ingestor::extractors {

// What the styles of a Word document make of its paragraphs: headings, and the numbers before them. Those are nowhere
// in the text, but "clause 4.2" is what people ask for.
class WordStyles {
public:
    WordStyles(std::string_view styles_part, std::string_view numbering_part);

    bool is_heading(std::string_view style) const;

    // How a paragraph refers to a list. What it leaves out, its style tells.
    struct ListItem {
        std::optional<uint32_t> list;
        std::optional<uint32_t> level;
    };
    // The number of the next paragraph, "4.2". Empty without one, and in plain lists: there, every item that comes in
    // would change the text of all behind it.
    std::string next_number(std::string_view style, ListItem);

private:
    static constexpr size_t LEVELS = 9;

    struct Style {
        std::string name;
        std::string parent;
        ListItem item;
    };
    struct Level {
        std::string form; // "%1.%2"
        char first = '1'; // of its numbers; 0 without any
        std::string style; // that its paragraphs have
        uint32_t start = 1;
    };
    struct Outline {
        std::array<Level, LEVELS> levels;
        std::array<std::optional<uint32_t>, LEVELS> counts;
    };
    struct List {
        uint32_t outline = 0;
        std::map<uint32_t, uint32_t> starts; // by level; where it begins anew
    };

    void read_styles(std::string_view part);
    void read_numbering(std::string_view part);
    ListItem item_of(std::string_view style) const;
    bool is_plain_list(Outline const&) const;

    std::map<std::string, Style, std::less<>> m_styles;
    std::map<uint32_t, Outline> m_outlines;
    std::map<uint32_t, List> m_lists;
    std::set<uint32_t> m_begun; // lists
};

} // namespace vembra::ingestor::extractors
