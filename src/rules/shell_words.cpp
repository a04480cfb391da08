#include "rules/shell_words.h"

#include "base/text.h"

namespace vembra::rules {

size_t end_of_shell_word(std::string_view text, size_t begin)
{
    constexpr size_t LONGEST = 2000;
    size_t at = begin;
    while (at < text.size() && at - begin < LONGEST) {
        char const c = text[at];
        char const next = at + 1 < text.size() ? text[at + 1] : ' ';
        bool const is_operator = (c == '|' || c == ';' || c == '&') && (text::is_ascii_space(next) || next == c);
        if (text::is_ascii_space(c) || is_operator || c == '<' || c == '>' || c == ')' || c == '`')
            break;
        if (c == '\\' && at + 1 < text.size() && text[at + 1] != '\n') {
            at += 2;
            continue;
        }
        if (c == '"' || c == '\'') {
            size_t end = at + 1;
            while (end < text.size() && text[end] != c && text[end] != '\n' && end - begin < LONGEST)
                end += text[end] == '\\' && c == '"' && end + 1 < text.size() ? 2 : 1;
            at = end < text.size() && text[end] == c ? end + 1 : std::min(end, text.size());
            continue;
        }
        ++at;
    }
    return text::char_boundary(text, std::min(at, text.size()));
}

} // namespace vembra::rules
