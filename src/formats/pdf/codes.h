#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::formats::pdf {

// Something for each character code from 0 to 0xFFFF; a font uses few of them, close together.
template <typename T> class CodeTable {
public:
    T const* find(uint32_t code) const
    {
        auto const* block = code <= 0xFFFF ? m_blocks[code >> 8].get() : nullptr;
        return block ? &(*block)[code & 0xFF] : nullptr;
    }
    void set(uint32_t code, T value)
    {
        if (code > 0xFFFF)
            return;
        auto& block = m_blocks[code >> 8];
        if (!block)
            block = std::make_unique<std::array<T, 256>>();
        (*block)[code & 0xFF] = value;
    }

private:
    std::array<std::unique_ptr<std::array<T, 256>>, 256> m_blocks;
};

// What the codes of a font mean as text.
class ToUnicodeMap {
public:
    void insert(uint32_t code, char32_t);
    void insert(uint32_t code, std::string text); // none for an empty one
    void merge(ToUnicodeMap const&); // its entries hold over those here
    bool empty() const { return m_empty; }
    bool append(std::string& text, uint32_t code) const; // false when the code has no text

private:
    // A character, or the place of a longer text counted from FIRST_TEXT. Most entries are single characters.
    static constexpr uint32_t FIRST_TEXT = 0x110000;
    CodeTable<uint32_t> m_entries;
    std::vector<std::string> m_texts;
    bool m_empty = true;
};

ToUnicodeMap parse_tounicode_cmap(std::string_view cmap);

} // namespace vembra::formats::pdf
