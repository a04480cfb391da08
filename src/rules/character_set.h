#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace vembra::rules {

// Some ASCII characters, put together when the program is built. Asking is far cheaper than searching a text for one.
class CharacterSet {
public:
    template <size_t Size> consteval CharacterSet(char const (&characters)[Size])
    {
        for (size_t i = 0; i + 1 < Size; ++i)
            m_bits[uint8_t(characters[i]) / 64] |= uint64_t(1) << (uint8_t(characters[i]) % 64);
    }
    constexpr bool has(char c) const { return uint8_t(c) < 128 && (m_bits[uint8_t(c) / 64] >> (uint8_t(c) % 64) & 1); }

private:
    uint64_t m_bits[2] {};
};

constexpr bool is_any(char c, CharacterSet set)
{
    return set.has(c);
}

constexpr bool has_any(std::string_view text, CharacterSet set)
{
    for (char const c : text) {
        if (set.has(c))
            return true;
    }
    return false;
}

// How many characters at the beginning belong to it.
constexpr size_t count_first(std::string_view text, CharacterSet set)
{
    size_t count = 0;
    while (count < text.size() && set.has(text[count]))
        ++count;
    return count;
}

// How many characters stand before the first of them.
constexpr size_t count_until(std::string_view text, CharacterSet set)
{
    size_t count = 0;
    while (count < text.size() && !set.has(text[count]))
        ++count;
    return count;
}

// Tells cheaply of most words that they are none of those in a list.
class WordFilter {
public:
    template <typename Words> explicit WordFilter(Words const& words)
    {
        for (std::string_view const word : words)
            m_lengths[ends_of(word)] |= uint64_t(1) << word.size();
    }
    bool may_have(std::string_view word) const // in any case
    {
        if (word.empty() || word.size() >= 64)
            return false;
        return uint8_t(word[0]) >= 0x80 || (m_lengths[ends_of(word)] >> word.size() & 1);
    }

private:
    // The first and the last letter, whatever their case.
    static size_t ends_of(std::string_view word)
    {
        size_t const last = uint8_t(word.back()) >= 0x80 ? 0 : uint8_t(word.back()) & 31;
        return (uint8_t(word[0]) & 31) * 32 + last;
    }

    std::array<uint64_t, 1024> m_lengths {}; // of the words that begin and end so, a bit each
};

} // namespace vembra::rules
