// Codes that open an account again stand in groups, one after the other or in a list.
#include "rules/named_secrets.h"

#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"

#include <algorithm>

namespace vembra::rules {

namespace {
// "a1b2c-3d4e5", "EsTc", "8241"
struct Group {
    std::string_view text;
    size_t parts = 1;
    size_t digits = 0;
    bool is_mixed = false; // letters and digits, or letters of both kinds
    bool is_code = false; // as long as these are
};

Group group_at(std::string_view text, size_t at)
{
    constexpr size_t SHORTEST = 4;
    constexpr size_t LONGEST = 10; // of a part
    Group group;
    size_t end = at;
    size_t part = 0, longest = 0;
    for (; end < text.size() && (text::is_ascii_letter_or_digit(text[end]) || (text[end] == '-' && part > 0)); ++end) {
        part = text[end] == '-' ? 0 : part + 1;
        longest = std::max(longest, part);
        group.parts += text[end] == '-';
        group.digits += text::is_ascii_digit(text[end]);
    }
    group.text = text.substr(at, end - at);
    if (group.text.empty())
        return group;
    bool const has_both = group.digits > 0 && group.digits + group.parts - 1 < group.text.size();
    bool const changes = group.digits == 0 && group.text.size() <= LONGEST
        && std::ranges::any_of(group.text.substr(1), text::is_ascii_upper)
        && std::ranges::any_of(group.text, text::is_ascii_lower);
    group.is_mixed = has_both || changes;
    group.is_code = longest >= SHORTEST && longest <= LONGEST && !is_in_name(glyph_at(text, end))
        && !is_any(glyph_at(text, end).sign, "@/:");
    return group;
}
} // namespace

bool NamedSecrets::take_codes(Name const& name)
{
    constexpr size_t FARTHEST = 200;
    constexpr size_t MOST_BREAKS = 4;
    constexpr size_t MOST_GROUPS = 100;
    size_t begin = 0, end = 0, width = 0; // of the first
    size_t groups = 0, mixed = 0, numbers = 0, breaks = 0;
    for (size_t at = name.word_end; at < m_text.size() && groups < MOST_GROUPS;) {
        if (groups == 0 && at - name.word_end >= FARTHEST)
            break;
        Glyph const glyph = glyph_at(m_text, at);
        bool const is_between = is_any(glyph.sign, " -,;\n\r*");
        breaks += glyph.sign == '\n';
        if (groups == 0 ? breaks > MOST_BREAKS : glyph.sign != LETTER && !is_between)
            break;
        Group const group = glyph.sign == LETTER ? group_at(m_text, at) : Group {};
        if (group.text.empty()) {
            if (glyph.sign == LETTER && groups > 0)
                break;
            at += glyph.size;
            continue;
        }
        size_t const key_end = groups == 0 ? end_of_grouped_key(m_text, at) : at;
        if (key_end > at)
            return cut({at, key_end, m_text.substr(at, key_end - at), 0});
        size_t const next = at + group.text.size();
        bool const is_counter = group.text.size() <= 2 && group.digits > 0 && is_any(glyph_at(m_text, next).sign, ".)");
        bool const is_short = group.text.size() == width && width <= 5; // "EsTc 8vKq yMnV"
        bool const goes_on = groups > 0 && (group.digits > 0 || is_short);
        bool const begins =
            group.is_mixed ? !group.text.starts_with("CVE-") : group.digits > 0 && looks_of(group.text) != Looks::Other;
        if (is_counter || !group.is_code || !(goes_on || begins)) {
            if (!is_counter && groups > 0)
                break;
            at = next + is_counter;
            continue;
        }
        if (groups == 0) {
            size_t const line = line_begin(m_text, at, FARTHEST);
            if (breaks > 0 && std::ranges::any_of(m_text.substr(line, at - line), text::is_ascii_letter))
                break;
            begin = at;
            width = group.text.size();
        }
        groups += group.parts;
        mixed += group.is_mixed * group.parts;
        numbers += (group.digits > 0 && !group.is_mixed) * group.parts;
        end = at = next;
    }
    if (groups > 1 && (mixed * 2 >= groups || numbers * 2 >= groups))
        return cut({begin, end, m_text.substr(begin, end - begin), 0});
    Name secret = name;
    secret.kind = SecretKind::Secret;
    return look_behind(secret);
}

} // namespace vembra::rules
