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
        uint32_t row = 0;
        size_t last = 0;
        for (size_t at = 0; at < text.size(); ++at) {
            size_t const column = m_columns[uint8_t(text[at])];
            Step const step = m_steps[row + column];
            row = step.row == row ? step.next : m_pairs[last + column];
            last = column * m_width;
            for (uint32_t ending = m_steps[row].next; ending != 0; ending = m_ends[ending].next)
                found(at + 1 - m_ends[ending].length, at + 1, m_ends[ending].value);
        }
    }

private:
    struct End {
        uint32_t next; // another word that ends at the same place; 0 is none
        uint16_t length;
        uint16_t value;
    };
    static constexpr uint32_t NO_ROW = ~uint32_t(0);
    struct Step {
        uint32_t row = NO_ROW; // whose it is
        uint32_t next = 0;
    };
    struct Node;
    void join(std::vector<Node>&);
    void place(std::vector<Node> const&);

    // A row for each beginning of a word, by the columns of the next character. Most are nearly empty, so they lie in
    // each other's gaps; what isn't in a row depends on the last two characters alone. The first column leads to the
    // words that end there, in m_ends, the second is for characters of no word.
    std::vector<Step> m_steps;
    std::vector<uint32_t> m_pairs;
    std::array<uint8_t, 256> m_columns {};
    uint32_t m_width = 2;
    std::vector<End> m_ends = std::vector<End>(1);
};

} // namespace vembra::rules
