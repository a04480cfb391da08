#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::rules {

// Finds the words of a list in one pass over a text, however many they are and whatever their case.
class SignFinder {
public:
    struct Sign {
        std::string_view text; // in small letters
        uint16_t value; // the caller's own
    };
    explicit SignFinder(std::span<Sign const>);

    // Calls found(begin, end, value) for each, in the order of their ends.
    template <typename Found> void find_all(std::string_view text, Found const& found) const
    {
        uint32_t state = 0;
        for (size_t at = 0; at < text.size(); ++at) {
            state = m_next[state * m_width + m_classes[uint8_t(text[at])]];
            for (uint32_t ending = m_endings[state]; ending != 0; ending = m_ends[ending].next)
                found(at + 1 - m_ends[ending].length, at + 1, m_ends[ending].value);
        }
    }

private:
    struct End {
        uint32_t next; // another word that ends at the same place; 0 is none
        uint16_t length;
        uint16_t value;
    };
    void add(std::string_view word, uint16_t value);
    End& last_of(size_t chain);
    void join();

    std::array<uint8_t, 256> m_classes {}; // 0: in none of the words
    size_t m_width = 1;
    std::vector<uint16_t> m_next; // for each state, by class
    std::vector<uint16_t> m_endings; // for each state, the first in m_ends
    std::vector<End> m_ends = std::vector<End>(1);
};

} // namespace vembra::rules
