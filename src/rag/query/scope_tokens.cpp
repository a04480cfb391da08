#include "rag/query/scope_tokens.h"

#include "base/text.h"
#include "rag/query/quoted_phrases.h"

#include <algorithm>

namespace vembra::rag {

namespace {
constexpr std::string_view TRAILING_OF_TOKEN = "()[]{},.?!;";
constexpr std::string_view TRAILING_OF_OPERAND = "()[]{},.?!;:\"'";
constexpr std::u32string_view OPENERS = U"([{";

bool is_in(char32_t c, std::u32string_view set)
{
    return set.find(c) != set.npos;
}

// Where a single quote may close a span. Whether one comes later is asked at every opener and possessive, so it is
// worked out once, from the end.
class SingleQuotes {
public:
    explicit SingleQuotes(QuestionCharacters const& text)
        : m_closer_later(text.size() + 1)
        , m_span_goes_on(text.size() + 1)
    {
        for (size_t i = text.size(); i-- > 0;) {
            bool const quote = text[i] == '\'';
            m_closer_later[i] = m_closer_later[i + 1] || (quote && !text::is_letter_or_number(text[i + 1]));
            char32_t const before = i > 0 ? text[i - 1] : 0;
            if (text[i] == '@' && (text::is_white_space(before) || is_in(before, U"\"'([{")))
                m_span_goes_on[i] = false;
            else
                m_span_goes_on[i] = m_span_goes_on[i + 1] || (quote && closes(text, i));
        }
    }

    bool closer_after(size_t i) const { return m_closer_later[i + 1]; }
    bool span_goes_on_after(size_t i) const { return m_span_goes_on[i + 1]; }

private:
    static bool closes(QuestionCharacters const& text, size_t i)
    {
        char32_t const before = i > 0 ? text[i - 1] : 0;
        char32_t const after = text[i + 1];
        bool const inside_word = text::is_letter_or_number(before) && text::is_letter_or_number(after);
        bool const opens = (text::is_white_space(before) || is_in(before, U"(,:[{")) && i + 1 < text.size()
            && !text::is_white_space(after);
        return !inside_word && !opens;
    }

    std::vector<bool> m_closer_later;
    std::vector<bool> m_span_goes_on;
};

bool directive_follows_comma(QuestionCharacters const& text, size_t comma)
{
    size_t i = comma + 1;
    while (is_in(text[i], U"\"'([{") && i < text.size())
        ++i;
    return text[i] == '@';
}

std::string_view strip_enclosing(std::string_view text, char quote)
{
    if (text.size() > 1 && text.front() == quote && text.back() == quote)
        return text.substr(1, text.size() - 2);
    return text;
}

// Whether a directive stands behind all the punctuation and quotes.
bool holds_directive(std::string_view text)
{
    for (size_t before = text.size() + 1; text.size() < before;) {
        before = text.size();
        text = strip_enclosing(strip_enclosing(strip_leading_punctuation(text), '"'), '\'');
    }
    return text.starts_with('@');
}
} // namespace

std::string_view strip_leading_punctuation(std::string_view text)
{
    return text::trim_start_chars(text, SCOPE_PUNCTUATION);
}

std::vector<std::string_view> scope_token_split(std::string_view question)
{
    QuestionCharacters const text(question);
    SingleQuotes const single_quotes(text);
    std::vector<std::string_view> tokens;
    size_t start = 0;
    char32_t quote = 0;
    size_t depth = 0;

    auto const end_token = [&](size_t end) {
        if (end > start)
            tokens.push_back(question.substr(text.offset(start), text.offset(end) - text.offset(start)));
        start = end + 1;
    };
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t const c = text[i];
        char32_t const before = i > start ? text[i - 1] : 0;
        if (quote == 0) {
            bool const opens = c == '"'
                ? text.later('"', i) > 0
                : c == '\'' && (i == start || is_in(before, U":([{")) && single_quotes.closer_after(i);
            if (opens) {
                quote = c;
                depth = 1;
            } else if (text::is_white_space(c) || (c == ',' && directive_follows_comma(text, i))) {
                end_token(i);
            }
            continue;
        }
        if (c != quote)
            continue;
        char32_t const after = text[i + 1];
        if (c == '\'') {
            bool const apostrophe = text::is_letter_or_number(after);
            bool const possessive = (before == 's' || before == 'S') && text::is_white_space(after);
            if (apostrophe || (possessive && single_quotes.span_goes_on_after(i)))
                continue;
        }
        if (is_in(before, U" (:") && text::is_letter_or_number(after) && text.later(c, i) > depth)
            ++depth;
        else if (depth < 2)
            quote = 0;
        else
            --depth;
    }
    end_token(text.size());
    return tokens;
}

std::string_view normalize_scope_token(std::string_view token)
{
    for (size_t before = token.size() + 1; token.size() < before;) {
        before = token.size();
        token = text::trim_end_chars(strip_leading_punctuation(text::trim(token)), TRAILING_OF_TOKEN);
        for (char quote : {'"', '\''}) {
            std::string_view const inner = strip_enclosing(token, quote);
            if (inner.size() < token.size() && std::count(inner.begin(), inner.end(), quote) % 2 == 0
                && holds_directive(inner))
                token = inner;
        }
    }
    return token;
}

std::string_view clean_scope_value(std::string_view operand)
{
    operand = text::trim_end_chars(text::trim(operand), SCOPE_PUNCTUATION);
    for (char quote : {'"', '\''}) {
        if (std::string_view const inner = strip_enclosing(operand, quote); inner.size() < operand.size())
            return text::trim(inner);
    }
    if (operand.starts_with('"') || operand.starts_with('\''))
        operand.remove_prefix(1);
    return text::trim(text::trim_end_chars(operand, TRAILING_OF_OPERAND));
}

} // namespace vembra::rag
