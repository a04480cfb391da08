#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra {

// A search pattern that takes linear time on any text. \s, \d and \w (and their opposites outside brackets) cover all
// of Unicode; \b knows ASCII words only. Write "(?i)" in front to ignore case. A pattern is a constant of the program:
// a broken one ends it at once. It is built without what lies beyond ASCII first, which takes a tenth of the time; the
// rest follows with the first text that has such characters.
class Pattern {
public:
    explicit Pattern(std::string_view expression);
    ~Pattern();
    Pattern(Pattern&&) noexcept;

    struct Match {
        std::vector<std::string_view> groups; // 0 is the whole match; a group that took no part has no data()
        std::string_view operator[](size_t group) const { return groups[group]; }
        size_t begin(std::string_view text) const { return size_t(groups[0].data() - text.data()); }
        size_t end(std::string_view text) const { return begin(text) + groups[0].size(); }
    };

    bool found_in(std::string_view text) const;
    bool matches_all_of(std::string_view text) const;
    std::optional<Match> find(std::string_view text, size_t from = 0) const;
    std::vector<Match> find_all(std::string_view text) const;
    std::string replace_all(std::string_view text, std::string_view replacement) const; // taken literally
    std::string replace_all(std::string_view text, std::function<std::string(Match const&)> const& replacement) const;

private:
    struct Forms;
    std::unique_ptr<Forms> m_forms;
};

} // namespace vembra
