#include "llm/engines/local_answer.h"

#include "base/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::llm {

static constexpr std::string_view REFUSALS[] = {"i'm sorry, but i don't have", "i am sorry, but i do not have",
    "i'm sorry, i don't have", "i am sorry, i do not have", "i'm sorry, for any confusion, but i don't have",
    "i'm sorry for any confusion, but i don't have", "i am sorry for any confusion, but i do not have",
    "i don't have access to", "i do not have access to", "i don't have any specific information",
    "i do not have any specific information", "i don't have any information", "i do not have any information",
    "i don't have direct knowledge or citations", "i do not have direct knowledge or citations",
    "as an ai, i don't have access", "as an ai, i do not have access", "the provided citations do not contain",
    "the provided passages do not contain", "the provided context does not contain",
    "the provided documents do not contain", "based on the provided citations, there is no",
    "based on the provided context, there is no"};

std::optional<size_t> repetition_cut(std::string_view text)
{
    constexpr size_t SHORTEST_TEXT = 320, ENDING = 80, SHORTEST_ENDING = 40;
    if (text.size() < SHORTEST_TEXT)
        return std::nullopt;
    std::string_view const ending = text::trim(text.substr(text::next_char_boundary(text, text.size() - ENDING)));
    if (ending.size() < SHORTEST_ENDING)
        return std::nullopt;
    size_t const first = text.find(ending);
    size_t const second = text.find(ending, first + ending.size());
    if (second == text.npos || text.find(ending, second + ending.size()) == text.npos)
        return std::nullopt;
    return second;
}

bool exceeds_token_cap(std::string_view text, uint32_t token_cap)
{
    if (text.size() > std::max<size_t>(512, size_t(token_cap) * 6))
        return true;
    size_t const most_words = std::max<size_t>(64, size_t(token_cap) * 4 / 3);
    size_t words = 0;
    for (std::string_view rest = text; words <= most_words && !text::next_word(rest).empty();)
        ++words;
    return words > most_words;
}

bool has_citation_marker(std::string_view text)
{
    for (int number = 1; number <= 20; ++number) {
        if (text::contains(text, fmt::format("[{}]", number)))
            return true;
    }
    return false;
}

bool is_false_refusal(std::string_view text)
{
    constexpr size_t LOOKED_AT = 220;
    if (has_citation_marker(text))
        return false;
    std::string const lowered = text::lower(text::trim(text));
    return text::contains_any(text::first_chars(lowered, LOOKED_AT), REFUSALS);
}

Result<bool> LocalAnswer::take(std::string_view delta)
{
    size_t const before = m_text.size();
    m_text += delta;
    if (auto const cut = repetition_cut(m_text)) {
        m_text.resize(*cut);
        if (*cut > before)
            TRY(release(std::string_view(m_text).substr(before)));
        return false;
    }
    if (m_limits.token_cap && exceeds_token_cap(m_text, *m_limits.token_cap)) {
        m_text.resize(before);
        return false;
    }
    TRY(release(delta));
    return !m_is_refusal;
}

Result<void> LocalAnswer::release(std::string_view delta)
{
    constexpr size_t HELD_CHARACTERS = 180;
    if (!m_holds_back)
        return m_emit(delta);
    m_held += delta;
    m_is_refusal = is_false_refusal(m_held);
    if (m_is_refusal || text::char_len(m_held) < HELD_CHARACTERS)
        return {};
    m_holds_back = false;
    return m_emit(m_held);
}

Result<void> LocalAnswer::finish()
{
    if (!m_holds_back || m_held.empty() || m_is_refusal)
        return {};
    m_holds_back = false;
    return m_emit(m_held);
}

} // namespace vembra::llm
