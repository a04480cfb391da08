#pragma once

#include "base/text.h"

#include <string_view>
#include <vector>

namespace vembra::rag {

// The characters of a question, to look at by number; outside of it there is U+0000.
class QuestionCharacters {
public:
    explicit QuestionCharacters(std::string_view question);
    size_t size() const { return m_characters.size(); }
    char32_t operator[](size_t i) const { return i < m_characters.size() ? m_characters[i].value : 0; }
    size_t offset(size_t i) const { return i < m_characters.size() ? m_characters[i].at : m_length; }
    // How many of this character follow behind the i-th.
    size_t later(char32_t quote, size_t i) const;

private:
    std::vector<text::Character> m_characters;
    std::vector<size_t> m_double_quotes; // positions
    std::vector<size_t> m_single_quotes;
    size_t m_length;
};

// What stands between quotation marks of any kind, trimmed; apostrophes open nothing.
std::vector<std::string_view> extract_quoted_phrases(std::string_view text);

} // namespace vembra::rag
