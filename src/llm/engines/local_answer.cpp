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

static constexpr size_t LOOKED_AT = 220; // characters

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

// Only a beginning that may still turn into a claim to know nothing waits, so that all others are read as they come.
static bool may_become_refusal(std::string_view text)
{
    std::string const lowered = text::lower(text::trim(text));
    return std::ranges::any_of(REFUSALS, [&](std::string_view refusal) { return refusal.starts_with(lowered); });
}

Result<void> LocalAnswer::release(std::string_view delta)
{
    if (!m_watches_beginning)
        return m_emit(delta);
    m_beginning += delta;
    m_is_refusal = is_false_refusal(m_beginning);
    m_watches_beginning = !m_is_refusal && text::char_len(m_beginning) < LOOKED_AT;
    if (m_is_refusal || (m_shown == 0 && may_become_refusal(m_beginning)))
        return {};
    return show_beginning();
}

Result<void> LocalAnswer::show_beginning()
{
    std::string_view const new_part = std::string_view(m_beginning).substr(m_shown);
    m_shown = m_beginning.size();
    return new_part.empty() ? Result<void>() : m_emit(new_part);
}

Result<void> LocalAnswer::finish()
{
    return m_is_refusal ? Result<void>() : show_beginning();
}

} // namespace vembra::llm
