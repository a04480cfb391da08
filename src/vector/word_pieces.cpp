#include "vector/word_pieces.h"

#include "base/text.h"

#include <algorithm>
#include <unicode/uchar.h>

namespace vembra::vector {

WordPieces::WordPieces(Ids ids, int64_t unknown, std::string continuation_prefix, bool lower_case)
    : m_ids(std::move(ids))
    , m_unknown(unknown)
    , m_continuation_prefix(std::move(continuation_prefix))
    , m_lower_case(lower_case)
{
}

// Written without blanks, so each stands for itself.
static bool is_han(char32_t c)
{
    static constexpr text::CharacterRange RANGES[] = {
        {0x3400, 0x4DBF},
        {0x4E00, 0x9FFF},
        {0xF900, 0xFAFF},
        {0x20000, 0x2A6DF},
        {0x2A700, 0x2B73F},
        {0x2B740, 0x2B81F},
        {0x2B920, 0x2CEAF},
        {0x2F800, 0x2FA1F},
    };
    return text::is_in_any(c, RANGES);
}

static bool stands_alone(char32_t c)
{
    if (c < 0x80)
        return c > ' ' && c != 0x7F && !text::is_ascii_letter_or_digit(char(c));
    return u_ispunct(UChar32(c)) || is_han(c);
}

static bool is_dropped(char32_t c)
{
    constexpr uint32_t OTHER = U_GC_CC_MASK | U_GC_CF_MASK | U_GC_CO_MASK | U_GC_CS_MASK;
    return c == 0xFFFD || (U_GET_GC_MASK(UChar32(c)) & OTHER);
}

std::vector<int64_t> WordPieces::pieces(std::string_view text, size_t most) const
{
    std::vector<int64_t> result;
    std::string word;
    auto const end_word = [&] {
        if (!word.empty())
            append_word(word, result);
        word.clear();
    };
    for (text::Character const character : text::characters(text)) {
        if (result.size() >= most)
            break;
        char32_t const c = character.value;
        bool const alone = stands_alone(c);
        if (alone || text::is_white_space(c))
            end_word();
        else if (is_dropped(c))
            continue;
        if (text::is_white_space(c))
            continue;
        if (m_lower_case)
            text::append_folded(word, c);
        else
            text::append(word, c);
        if (alone)
            end_word();
    }
    end_word();
    result.resize(std::min(result.size(), most));
    return result;
}

void WordPieces::append_word(std::string const& word, std::vector<int64_t>& result) const
{
    constexpr size_t LONGEST_WORD = 100; // characters
    size_t const before = result.size();
    bool known = text::char_len(word) <= LONGEST_WORD;
    for (size_t start = 0; known && start < word.size();) {
        std::string piece = start ? m_continuation_prefix : "";
        size_t const prefix = piece.size();
        piece.append(word, start);
        auto found = m_ids.find(piece);
        while (found == m_ids.end() && piece.size() > prefix) {
            piece.resize(text::char_boundary(piece, piece.size() - 1));
            found = piece.size() > prefix ? m_ids.find(piece) : m_ids.end();
        }
        known = found != m_ids.end();
        if (known)
            result.push_back(found->second);
        start += piece.size() - prefix;
    }
    if (!known) {
        result.resize(before);
        result.push_back(m_unknown);
    }
}

} // namespace vembra::vector
