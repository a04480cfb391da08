#include "rag/query/quoted_phrases.h"

#include <algorithm>

namespace vembra::rag {

QuestionCharacters::QuestionCharacters(std::string_view question)
    : m_length(question.size())
{
    m_characters.reserve(question.size());
    for (text::Character const& character : text::characters(question)) {
        if (character.value == '"')
            m_double_quotes.push_back(m_characters.size());
        if (character.value == '\'')
            m_single_quotes.push_back(m_characters.size());
        m_characters.push_back(character);
    }
}

size_t QuestionCharacters::later(char32_t quote, size_t i) const
{
    auto const& positions = quote == '"' ? m_double_quotes : m_single_quotes;
    return size_t(positions.end() - std::upper_bound(positions.begin(), positions.end(), i));
}

namespace {
struct QuotationMarks {
    char32_t opener;
    char32_t closer;
    bool needs_room; // it is also an apostrophe
};
constexpr QuotationMarks MARKS[] = {
    {'"', '"', false},
    {'\'', '\'', true},
    {0x2018, 0x2019, true},
    {0x201c, 0x201d, false},
};
constexpr std::u32string_view BEFORE_OPENER = U"(:[";
constexpr std::u32string_view AFTER_CLOSER = U"!\"),.:;?]";
constexpr std::u32string_view BEFORE_NESTED = U" (:";
constexpr size_t NONE = std::string_view::npos;
constexpr size_t LONGEST_PHRASE = 1000; // nobody quotes more than that to name something

size_t closer_of(QuestionCharacters const& text, size_t opener, QuotationMarks const& marks)
{
    size_t depth = 1;
    for (size_t i = opener + 1; i < std::min(text.size(), opener + LONGEST_PHRASE); ++i) {
        if (marks.opener == marks.closer && text[i] == marks.opener && BEFORE_NESTED.find(text[i - 1]) != NONE
            && text::is_letter_or_number(text[i + 1]) && text.later(marks.opener, i) >= depth) {
            ++depth;
            continue;
        }
        if (text[i] != marks.closer)
            continue;
        char32_t const next = text[i + 1];
        if (marks.needs_room && i + 1 < text.size() && !text::is_white_space(next) && AFTER_CLOSER.find(next) == NONE)
            continue;
        if (depth < 2)
            return i;
        --depth;
    }
    return NONE;
}
} // namespace

std::vector<std::string_view> extract_quoted_phrases(std::string_view text)
{
    QuestionCharacters const characters(text);
    std::vector<std::string_view> phrases;
    for (size_t i = 0; i < characters.size(); ++i) {
        auto const marks = std::find_if(
            std::begin(MARKS), std::end(MARKS), [&](QuotationMarks const& one) { return one.opener == characters[i]; });
        if (marks == std::end(MARKS))
            continue;
        char32_t const before = i > 0 ? characters[i - 1] : U' ';
        if (marks->needs_room && !text::is_white_space(before) && BEFORE_OPENER.find(before) == NONE)
            continue;
        size_t const closer = closer_of(characters, i, *marks);
        if (closer == NONE)
            continue;
        size_t const from = characters.offset(i + 1);
        std::string_view const phrase = text::trim(text.substr(from, characters.offset(closer) - from));
        if (!phrase.empty())
            phrases.push_back(phrase);
        i = closer;
    }
    return phrases;
}

} // namespace vembra::rag
