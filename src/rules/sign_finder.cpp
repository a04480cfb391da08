#include "rules/sign_finder.h"

#include "base/lists.h"
#include "base/text.h"

namespace vembra::rules {

// ASCII letters share a class with their capitals; words in other alphabets come as they are, capitalised and in
// capitals.
static std::vector<std::string> forms_of(std::string_view word)
{
    std::vector<std::string> forms {std::string(word)};
    if (text::is_ascii(word))
        return forms;
    size_t const first = text::character_at(word, 0).length;
    add_new(forms, text::upper(word.substr(0, first)) + std::string(word.substr(first)));
    add_new(forms, text::upper(word));
    return forms;
}

SignFinder::SignFinder(std::span<Sign const> signs)
{
    std::vector<std::pair<std::string, uint16_t>> words;
    for (Sign const& sign : signs) {
        for (std::string& form : forms_of(sign.text))
            words.emplace_back(std::move(form), sign.value);
    }
    m_columns.fill(1);
    for (auto const& [word, value] : words) {
        for (char const c : word) {
            uint8_t& column = m_columns[uint8_t(text::ascii_lower(c))];
            if (column == 1)
                column = uint8_t(m_width++);
        }
    }
    for (char c = 'A'; c <= 'Z'; ++c)
        m_columns[uint8_t(c)] = m_columns[uint8_t(text::ascii_lower(c))];
    m_steps.resize(m_width);
    for (auto const& [word, value] : words)
        add(word, value);
    join();
}

void SignFinder::add(std::string_view word, uint16_t value)
{
    size_t row = 0;
    for (char const c : word) {
        size_t const step = row + m_columns[uint8_t(c)];
        if (m_steps[step] == 0) {
            m_steps[step] = uint32_t(m_steps.size());
            m_steps.resize(m_steps.size() + m_width);
        }
        row = m_steps[step];
    }
    m_ends.push_back({.next = m_steps[row], .length = uint16_t(word.size()), .value = value});
    m_steps[row] = uint32_t(m_ends.size() - 1);
}

SignFinder::End& SignFinder::last_of(size_t chain)
{
    while (m_ends[chain].next != 0)
        chain = m_ends[chain].next;
    return m_ends[chain];
}

// Where a word doesn't go on, another that began within it may: each row takes over the steps of the longest ending of
// its text that begins a word, too.
void SignFinder::join()
{
    std::vector<uint32_t> shorter(m_steps.size() / m_width);
    std::vector<uint32_t> rows; // the nearest to the beginning first
    for (size_t column = 1; column < m_width; ++column) {
        if (m_steps[column] != 0)
            rows.push_back(m_steps[column]);
    }
    for (size_t i = 0; i < rows.size(); ++i) {
        uint32_t const row = rows[i];
        uint32_t const other = shorter[row / m_width];
        (m_steps[row] == 0 ? m_steps[row] : last_of(m_steps[row]).next) = m_steps[other];
        for (size_t column = 1; column < m_width; ++column) {
            uint32_t& next = m_steps[row + column];
            uint32_t const by_other = m_steps[other + column];
            if (next == 0) {
                next = by_other;
                continue;
            }
            shorter[next / m_width] = by_other;
            rows.push_back(next);
        }
    }
}

} // namespace vembra::rules
