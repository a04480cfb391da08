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
        uint32_t const* const steps = m_steps.data();
        uint32_t row = 0;
        for (size_t at = 0; at < text.size(); ++at) {
            row = steps[row + m_columns[uint8_t(text[at])]];
            for (uint32_t ending = steps[row]; ending != 0; ending = m_ends[ending].next)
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

    // A row for each beginning of a word. Its first column tells the words that end there, as the first of them in
    // m_ends; the others lead to the next row, by the next character. The second is for characters of no word.
    std::vector<uint32_t> m_steps;
    std::array<uint8_t, 256> m_columns {};
    uint32_t m_width = 2;
    std::vector<End> m_ends = std::vector<End>(1);
};

} // namespace vembra::rules
