#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats {

// Whether declarations as "display: none" leave nothing of an element to be seen.
bool declarations_hide(std::string_view);

// What the style sheets within a page let nobody see, as far as that can be told without laying it out. Where a sheet
// or a script also has a way to show it, as for a menu that opens or in a wider window, it is there to be read.
class PageStyles {
public:
    explicit PageStyles(std::string_view html);

    bool hide_something() const { return m_hide_something; }
    bool hide(std::string_view tag, std::string_view classes, std::string_view id) const;

private:
    enum class Applies : char { Always, Sometimes, Never };
    struct Wish {
        bool hides = false;
        bool is_important = false;
        bool can_be_shown = false; // by a rule that also asks for other things than this name
        size_t place = 0; // later ones win; 0 when there is none
    };

    void read_sheet(std::string_view, Applies);
    void add_rule(std::string_view selectors, std::string_view declarations, Applies);
    void note_what_scripts_show(std::span<std::string_view const> scripts);
    static Applies condition_of(std::string_view group);

    std::map<std::string, Wish, std::less<>> m_wishes; // by "aside", ".note" or "#note"
    struct Combination {
        std::vector<std::string> names; // all of "p.note"
        Wish wish;
    };
    std::map<std::string, std::vector<Combination>, std::less<>> m_combinations; // by their last name
    size_t m_rules = 0;
    bool m_hide_something = false;
};

} // namespace vembra::formats
