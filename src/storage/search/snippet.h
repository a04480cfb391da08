#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage::documents {

// Cuts the place that answers a question out of a passage, the words it asks for between <b> and </b>. The rest is the
// passage's own text, unchanged: whoever shows it makes elements of the marks and plain text of everything else.
class Highlighter {
public:
    explicit Highlighter(std::string_view question);
    std::string snippet(std::string_view passage) const;

private:
    std::vector<std::string> marked_terms(std::string_view lower_window) const;

    std::vector<std::string> m_phrases;
    std::vector<std::string> m_keywords;
    std::vector<std::string> m_needles; // what the place is found by, in this order
    std::vector<std::string> m_stems; // where none of them occurs
};

std::string build_highlighted_snippet(std::string_view passage, std::string_view question);

} // namespace vembra::storage::documents
