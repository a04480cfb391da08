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
    for (auto const& [word, value] : words) {
        for (char const c : word) {
            uint8_t& known = m_classes[uint8_t(text::ascii_lower(c))];
            if (known == 0)
                known = uint8_t(m_width++);
        }
    }
    for (char c = 'A'; c <= 'Z'; ++c)
        m_classes[uint8_t(c)] = m_classes[uint8_t(text::ascii_lower(c))];
    m_next.resize(m_width);
    m_endings.resize(1);
    for (auto const& [word, value] : words)
        add(word, value);
    join();
}

void SignFinder::add(std::string_view word, uint16_t value)
{
    size_t state = 0;
    for (char const c : word) {
        size_t const step = state * m_width + m_classes[uint8_t(c)];
        if (m_next[step] == 0) {
            m_next[step] = uint16_t(m_endings.size());
            m_next.resize(m_next.size() + m_width);
            m_endings.push_back(0);
        }
        state = m_next[step];
    }
    m_ends.push_back({.next = m_endings[state], .length = uint16_t(word.size()), .value = value});
    m_endings[state] = uint16_t(m_ends.size() - 1);
}

SignFinder::End& SignFinder::last_of(size_t chain)
{
    while (m_ends[chain].next != 0)
        chain = m_ends[chain].next;
    return m_ends[chain];
}

// Where a word doesn't go on, another that began within it may: each state takes over the steps of the longest ending
// of its text that begins a word, too.
void SignFinder::join()
{
    std::vector<uint16_t> shorter(m_endings.size());
    std::vector<uint16_t> row; // of states, the nearest to the beginning first
    for (size_t c = 0; c < m_width; ++c) {
        if (m_next[c] != 0)
            row.push_back(m_next[c]);
    }
    for (size_t i = 0; i < row.size(); ++i) {
        uint16_t const state = row[i];
        uint16_t const other = shorter[state];
        if (m_endings[state] == 0)
            m_endings[state] = m_endings[other];
        else
            last_of(m_endings[state]).next = m_endings[other];
        for (size_t c = 0; c < m_width; ++c) {
            uint16_t& next = m_next[state * m_width + c];
            uint16_t const by_other = m_next[other * m_width + c];
            if (next == 0) {
                next = by_other;
                continue;
            }
            shorter[next] = by_other;
            row.push_back(next);
        }
    }
}

} // namespace vembra::rules
