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

    struct Found {
        size_t begin;
        size_t end;
        uint16_t value;
    };
    std::vector<Found> find_all(std::string_view text) const; // in the order of their ends

private:
    struct End {
        uint32_t next; // another word that ends at the same place; 0 is none
        uint16_t length;
        uint16_t value;
    };
    using Row = uint16_t; // small, so that what texts need most stays in the processor's cache
    static constexpr Row NO_ROW = Row(~0);
    struct Step {
        Row row = NO_ROW; // whose it is
        Row next = 0;
    };
    struct Place {
        size_t at = 0;
        Row row = 0;
        size_t last = 0; // character's column
    };
    bool next_ending(std::string_view text, Place&) const;

    struct Node;
    void join(std::vector<Node>&);
    void place(std::vector<Node> const&, std::span<uint32_t const> order);

    // A row for each beginning of a word, by the columns of the next character. Most are nearly empty, so they lie in
    // each other's gaps; what isn't in a row depends on the last two characters alone. The first column leads to the
    // words that end there, in m_ends, the second is for characters of no word.
    std::vector<Step> m_steps;
    std::vector<Row> m_pairs;
    std::array<uint8_t, 256> m_columns {};
    uint32_t m_width = 2;
    std::vector<End> m_ends = std::vector<End>(1);
};

} // namespace vembra::rules
