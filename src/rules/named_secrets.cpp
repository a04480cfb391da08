#include "rules/named_secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"
#include "rules/linking_words.h"
#include "rules/password_columns.h"
#include "rules/password_names.h"
#include "rules/shell_words.h"

#include <algorithm>

namespace vembra::rules {

namespace {
// The same between a secret and its name, which follows.
constexpr std::string_view AS[] = {
    "is", "as", "ist", "als", "est", "comme", "es", "como", "è", "é", "er", "är", "jest", "je", "это"};
// Inside of these, a text goes on as if they weren't there.
constexpr std::string_view ELEMENTS_IN_TEXT[] = {
    "b", "i", "u", "em", "tt", "strong", "code", "span", "font", "br", "br/", "p", "pre"};

// Whether it stands there as a word, or as one of those that a name is made of: "db_pw", "dbPw".
bool is_whole(std::string_view text, size_t begin, size_t end, Within within)
{
    char const first = text[begin], last = text[end - 1];
    char const before = begin > 0 ? text[begin - 1] : ' ', behind = end < text.size() ? text[end] : ' ';
    bool const begins =
        !is_letter(glyph_before(text, begin)) || (text::is_ascii_upper(first) && text::is_ascii_lower(before));
    bool const ends = !is_letter(glyph_at(text, end)) || text::is_ascii_digit(behind)
        || (text::is_ascii_upper(behind) && !text::is_ascii_upper(last));
    return (begins || within != Within::Names) && ends;
}

// "password: >-" and the text in the next line: where that begins, or else `at`.
size_t text_block(std::string_view text, size_t at)
{
    constexpr size_t FARTHEST = 64;
    size_t next = at + count_first(text.substr(at, FARTHEST), " ");
    if (next >= text.size() || !is_any(text[next], "|>"))
        return at;
    ++next;
    next += next < text.size() && is_any(text[next], "-+");
    size_t const begin = next + count_first(text.substr(next, FARTHEST), " \t\r\n");
    bool const is_below = begin < text.size() && text::contains(text.substr(next, begin - next), '\n');
    return is_below && text[begin - 1] == ' ' ? begin : at;
}
} // namespace

bool NamedSecrets::cut(WrittenValue const& value, std::string_view mark)
{
    // "Wachtwoord" is what pages call it, and sentences speak of it.
    bool const is_text = !has_digit(value.text) || std::ranges::count(value.text, ' ') > 2;
    if (mark != CODE_MARK && is_text && text::contains_any(text::lower(value.text), PASSWORD_NAMES))
        return false;
    bool const is_quoted = value.quote == '"' || value.quote == '\'';
    m_cuts.push_back({value.begin, value.end, is_quoted && mark != CODE_MARK ? "\"[SECRET_REDACTED]\"" : mark});
    m_done = value.end;
    return true;
}

NamedSecrets::Name NamedSecrets::name_at(size_t begin, size_t end, SecretKind kind) const
{
    constexpr size_t LONGEST = 48;
    if (kind == SecretKind::Pass && begin > 0 && m_text[begin - 1] == '_')
        kind = SecretKind::Password; // "db_pass"
    Name name {.begin = begin, .end = end, .word_begin = begin, .word_end = end, .kind = kind, .is_quoted = false};
    auto const joins = [](Glyph glyph, Glyph beyond) {
        return is_in_name(glyph) || (is_any(glyph.sign, "-.") && glyph.size == 1 && is_letter(beyond));
    };
    while (begin - name.word_begin < LONGEST) {
        Glyph const before = glyph_before(m_text, name.word_begin);
        if (!joins(before, glyph_before(m_text, name.word_begin - before.size)))
            break;
        name.word_begin -= before.size;
    }
    bool const is_dense = glyph_before(m_text, end).sign == LETTER_WITHOUT_BLANKS;
    while (!is_dense && name.word_end - end < LONGEST) {
        Glyph const behind = glyph_at(m_text, name.word_end);
        if (!joins(behind, glyph_at(m_text, name.word_end + behind.size)))
            break;
        name.word_end += behind.size;
    }
    // "passwords", "Passwortes", "jelszava", "salasanat", "password2", but not "tokenize"
    size_t const longest_ending = kind == SecretKind::Password || kind == SecretKind::Login ? 3
        : kind == SecretKind::Code                                                          ? 3 // "kodenya"
        : kind == SecretKind::Pass                                                          ? 0
                                                                                            : 1;
    name.suffix = m_text.substr(end, name.word_end - end);
    size_t ending = 0;
    while (ending < name.suffix.size()
        && (text::is_ascii_lower(name.suffix[ending]) || uint8_t(name.suffix[ending]) >= 0x80))
        ++ending;
    bool const is_technical = name.is_number() && text::starts_with_any(name.suffix, {"c", "d", "r", "x"}); // "codec"
    if (text::char_len(name.suffix.substr(0, ending)) <= longest_ending && !is_technical)
        name.suffix.remove_prefix(ending);
    if (name.suffix.size() <= 2 && std::ranges::all_of(name.suffix, text::is_ascii_digit))
        name.suffix = {};

    char const before = name.word_begin > 0 ? m_text[name.word_begin - 1] : '\n';
    bool const is_selector = before == '#' && name.word_begin > 1; // page.fill('#password', …)
    name.is_quoted = is_any(is_selector ? m_text[name.word_begin - 2] : before, "\"'");
    return name;
}

// "unicode", "<code>", "user_agent", "sshd" have to do with programs, not with doors and people.
bool NamedSecrets::is_other(Name const& name, SecretName const& known) const
{
    static constexpr std::string_view TECHNICAL[] = {
        "en", "de", "uni", "op", "tz", "trans", "geo", "bar", "byte", "x", "v", "c", "pseudo", "short", "mini"};
    bool const is_login = name.kind == SecretKind::Login;
    if (!is_login && !name.is_number())
        return false;
    std::string_view const before = m_text.substr(0, name.word_begin);
    if (before.ends_with('<') || before.ends_with("</"))
        return true;
    std::string const prefix = text::ascii_lower(m_text.substr(name.word_begin, name.begin - name.word_begin));
    if (!is_login)
        return prefix.ends_with("uni")
            || is_one_of(std::string_view(prefix).substr(prefix.find_last_of("-_.") + 1), TECHNICAL);
    bool const is_in_base64 =
        before.size() > 1 && is_any(before.back(), "/+") && text::is_ascii_letter_or_digit(before[before.size() - 2]);
    bool const goes_on = !name.suffix.empty() || (known.within == Within::Names && name.word_end != name.end);
    return is_in_base64 || (goes_on && known.text != "@");
}

bool NamedSecrets::read_columns(Name const& name)
{
    constexpr CharacterSet AROUND = " \"*`_";
    bool const may_have_column = name.is_password() || name.kind == SecretKind::Secret || name.kind == SecretKind::Pin;
    if (!may_have_column || name.word_begin < m_table_end)
        return false;
    size_t begin = name.word_begin, end = name.word_end;
    while (begin > 0 && AROUND.has(m_text[begin - 1]))
        --begin;
    while (end < m_text.size() && AROUND.has(m_text[end]))
        ++end;
    // These may part the columns, too: more than one, or one between titles.
    bool const has_blanks = name.is_password()
        && (name.word_begin - begin > 1 || end - name.word_end > 1 || text::is_ascii_upper(m_text[name.word_begin]));
    bool const begins_cell = begin == 0 || is_any(m_text[begin - 1], "\n|\t;,") || (has_blanks && m_text[begin] == ' ');
    bool const ends_cell =
        end == m_text.size() || is_any(m_text[end], "\r\n|\t;,") || (has_blanks && m_text[end - 1] == ' ');
    if (!begins_cell || !ends_cell)
        return false;
    size_t const known = m_cuts.size();
    m_table_end = std::max(m_table_end, cut_password_columns(m_text, name.word_begin, m_cuts));
    return m_cuts.size() > known;
}

void NamedSecrets::read(size_t begin, size_t end, SecretName const& known)
{
    if (begin < m_done || (known.within != Within::Words && !is_whole(m_text, begin, end, known.within)))
        return;
    Name const name = name_at(begin, end, known.kind);
    char const before = name.word_begin > 0 ? m_text[name.word_begin - 1] : '\n';
    bool const is_in_mark = text::contains(m_text.substr(name.word_begin, name.word_end - name.word_begin), "REDACTED");
    if (is_in_mark || read_columns(name) || (before == '-' && take_option(name)) || is_other(name, known)
        || (is_any(before, "?&#") && take_parameter(name)))
        return;
    if (name.kind == SecretKind::Login)
        look_for_login(name);
    else if (name.kind == SecretKind::Codes)
        take_codes(name);
    else if (name.kind != SecretKind::Signature && !look_behind(name) && !look_before(name))
        look_for_shown_once(name);
}

// Goes on from the name, over signs and words, until something looks enough like the secret.
bool NamedSecrets::look_behind(Name const& name)
{
    constexpr size_t MOST_STEPS = 16;
    constexpr size_t FARTHEST = 400;
    if (name.suffix.starts_with('.') && !text::contains(name.suffix, '_'))
        return false; // "password.txt", "token.length"
    if (name.is_key() && !name.suffix.empty() && text::is_ascii_lower(name.suffix[0]))
        return false; // "tokenize", "keyboard"
    Walk walk {.at = name.word_end};
    for (size_t i = 0; i < MOST_STEPS && walk.at < m_text.size() && walk.at - name.word_end < FARTHEST; ++i) {
        TextMark const mark = mark_at(m_text, walk.at);
        walk.at = mark.begin;
        Step step = Step::Word;
        if (mark.kind == TextMark::Line)
            step = pass_line(name, walk);
        else if (mark.kind == TextMark::Sign)
            step = pass_sign(name, walk, mark);
        if (step == Step::Word)
            step = mark.kind == TextMark::Quoted ? read_quoted(name, walk) : read_word(name, walk);
        if (step != Step::Passed)
            return step == Step::Found;
    }
    return false;
}

NamedSecrets::Step NamedSecrets::pass_line(Name const& name, Walk& walk) const
{
    constexpr size_t MOST_WORDS = 3;
    bool const is_told_in_sentences = name.is_key() || name.is_number();
    if (walk.at == m_text.size() || ++walk.breaks > 2 || (walk.words > MOST_WORDS && !is_told_in_sentences)
        || (walk.is_far && name.kind != SecretKind::Key))
        return Step::End;
    walk.is_set_off = walk.bond == Bond::Assigned && m_text.substr(walk.at + 1).starts_with("    ")
        && !is_source_text(m_text, name.word_begin, walk.at); // "if not password:"
    walk.bond = Bond::Below;
    return walk.pass(1);
}

NamedSecrets::Step NamedSecrets::pass_sign(Name const& name, Walk& walk, TextMark const& mark)
{
    size_t const size = mark.end - mark.begin;
    switch (mark.sign) {
    case ':':
    case '=':
        return pass_assignment(name, walk, mark);
    case '-':
        return pass_dash(walk, mark);
    case '<':
    case '>':
        return pass_tag(name, walk, mark);
    case '(':
    case ')':
        return pass_bracket(name, walk, mark);
    case ',':
        return pass_comma(name, walk, mark);
    case '[':
    case '^':
    case '+':
        if (is_mark(m_text.substr(mark.begin)))
            return Step::Found; // before
        return size > 1 || (name.is_number() && text::is_ascii_digit(mark.next)) ? walk.pass(size) : Step::End;
    case '{':
        return is_any(mark.next, "{}") || walk.bond == Bond::Assigned ? Step::End : walk.pass(size);
    case '*': { // "**Password**: …", but not "Password: ****"
        size_t const count = count_first(m_text.substr(mark.begin, 4), "*");
        return count > 2 || (mark.is_alone() && walk.words > 0) ? Step::End : walk.pass(count);
    }
    case '/': // of a path?
        return mark.before != ' ' && !mark.is_alone() ? Step::End : walk.pass(size);
    case '#': // "&#8217;", "issue #4711"
        return mark.before == '&' || (mark.before == ' ' && text::is_ascii_digit(mark.next)) ? Step::End
                                                                                             : walk.pass(size);
    case '@': // of an address?
        return mark.before != ' ' ? Step::End : Step::Word;
    case '!':
        return mark.next == '=' || mark.is_alone() || size > 1 ? Step::End : Step::Word;
    case '\'':
        if (mark.next == 's' && mark.begin == name.word_end) { // "the password's …"
            walk.bond = Bond::Told;
            return walk.pass(size + 1);
        }
        return walk.pass(size);
    default:
        return is_any(mark.sign, ";?\\") || (mark.sign == '.' && (size < 3 || (!mark.is_alone() && mark.next != ':')))
            ? Step::End
            : walk.pass(size);
    }
}

NamedSecrets::Step NamedSecrets::pass_assignment(Name const& name, Walk& walk, TextMark const& mark)
{
    constexpr size_t LONGEST = 400;
    bool const is_next_setting =
        walk.bond == Bond::Assigned || walk.breaks > 0 || (mark.sign == '=' && walk.words > 0 && mark.before != ' ');
    bool const is_arrow = m_text.substr(mark.begin).starts_with("==>");
    bool const is_doubled = mark.next == mark.sign && mark.end - mark.begin == 1 && !is_arrow; // "==", "::"
    if (is_doubled || mark.next == '~' || is_next_setting)
        return Step::End;
    walk.bond = Bond::Assigned;
    walk.is_tight = mark.sign == '=' && !mark.is_alone() && mark.before != ' ';
    walk.at = mark.end + is_any(mark.next, "=>");
    if (is_arrow)
        walk.at = mark.begin + 3;
    size_t const block = text_block(m_text, walk.at);
    if (block == walk.at)
        return Step::Passed;
    size_t const end = line_end(m_text, block, LONGEST);
    WrittenValue const value {block, end, m_text.substr(block, end - block), 0};
    return name.kind == SecretKind::Password && cut(value) ? Step::Found : Step::End;
}

NamedSecrets::Step NamedSecrets::pass_dash(Walk& walk, TextMark const& mark)
{
    bool const is_arrow = mark.next == '>';
    if (is_any(mark.next, "-+") || (is_arrow && mark.before != ' ')) // a rule, or a member in C
        return Step::End;
    if (!is_arrow && !mark.is_alone() && mark.end - mark.begin == 1)
        return Step::Word;
    if (is_arrow)
        walk.bond = Bond::Assigned;
    return walk.pass(mark.end - mark.begin + is_arrow);
}

NamedSecrets::Step NamedSecrets::pass_tag(Name const& name, Walk& walk, TextMark const& mark) const
{
    constexpr size_t LONGEST = 200;
    if (mark.sign == '>') {
        if (name.is_quoted && m_text.substr(0, name.word_begin - 1).ends_with("type="))
            return Step::End; // <input type="password">
        if (walk.words == 0 || name.is_quoted)
            walk.bond = Bond::Assigned;
        return walk.pass(1);
    }
    size_t const end = m_text.substr(0, std::min(m_text.size(), mark.begin + LONGEST)).find_first_of(">\n", mark.begin);
    if (end == m_text.npos || m_text[end] == '\n')
        return Step::End;
    std::string const tag = text::ascii_lower(m_text.substr(mark.end, end - mark.end));
    std::string_view const element = std::string_view(tag).substr(0, tag.find(' '));
    if (is_one_of(element, {"value", "string"}))
        walk.bond = Bond::Assigned;
    else if (is_one_of(element, {"td", "dd"}))
        walk.bond = Bond::Told;
    else if (!tag.starts_with('/') && !is_one_of(element, ELEMENTS_IN_TEXT))
        return Step::End; // "password=<your password>"
    walk.at = end + 1;
    return Step::Passed;
}

// "set_password("…")", "the password (…) works", "Password (case sensitive): …"
NamedSecrets::Step NamedSecrets::pass_bracket(Name const& name, Walk& walk, TextMark const& mark)
{
    constexpr size_t LONGEST = 100;
    bool const is_at_name = mark.begin == name.word_end;
    bool const is_short_name = name.is_number() && mark.next == ':'; // "one-time password (OTP): …"
    if (mark.sign == ')')
        return is_at_name && !is_short_name ? Step::End : walk.pass(mark.end - mark.begin); // the argument of something
    size_t const remark = is_at_name && (name.word_begin == 0 || m_text[name.word_begin - 1] == '\n')
        ? m_text.substr(mark.end, LONGEST).find("):")
        : m_text.npos;
    if (remark != m_text.npos
        && std::ranges::all_of(m_text.substr(mark.end, remark), text::is_ascii_letter)) { // "Passwort(neu): …"
        walk.at = mark.end + remark + 1;
        return Step::Passed;
    }
    if (is_at_name) {
        walk.is_call = true;
        walk.bond = Bond::Told;
        return walk.pass(mark.end - mark.begin);
    }
    size_t end = mark.end;
    while (end < m_text.size() && end - mark.end < LONGEST && !is_any(glyph_at(m_text, end).sign, ")\n"))
        end += glyph_at(m_text, end).size;
    if (glyph_at(m_text, end).sign != ')')
        return Step::End;
    WrittenValue const inside = value_at(m_text, mark.end, false);
    if (name.is_number() && number_at(m_text, mark.end).end == end && judge(name, {.words = walk.words}, inside))
        return Step::Found;
    bool const is_numbered =
        std::ranges::none_of(inside.text, text::is_ascii_lower) && has_letter(inside.text); // "(CVE-2027-4711)"
    if (inside.end == end && walk.words == 0 && !name.is_number()
        && inside.looks() > (is_numbered ? Looks::Coined : Looks::Word) && judge(name, {.bond = Bond::Told}, inside))
        return Step::Found;
    walk.at = end + glyph_at(m_text, end).size;
    return Step::Passed;
}

NamedSecrets::Step NamedSecrets::pass_comma(Name const& name, Walk& walk, TextMark const& mark) const
{
    walk.at = mark.end;
    if (!name.is_quoted && !walk.is_call) {
        walk.is_far = true;
        walk.words_before_comma = walk.words;
        if (walk.bond == Bond::Told)
            walk.bond = Bond::Beside;
        return Step::Passed;
    }
    walk.bond = std::max(walk.bond, Bond::Told); // "("Password", "…")"
    walk.is_argument = true;
    return mark_at(m_text, mark.end).kind == TextMark::Quoted ? Step::Passed : Step::End;
}

NamedSecrets::Step NamedSecrets::read_quoted(Name const& name, Walk& walk)
{
    WrittenValue const value = quoted_at(m_text, walk.at);
    if (value.quote == 0 && walk.bond == Bond::Assigned && glyph_at(m_text, value.begin).sign == ' ')
        return Step::End; // it closes another: "read -p "Password: " answer"
    if (value.quote == 0) { // it's never closed
        walk.at = value.begin;
        return Step::Passed;
    }
    if (value.text.starts_with("{{") && mark_at(value.text, 2).kind == TextMark::Quoted) { // "{{ '…' | hash }}"
        walk.at = size_t(value.text.data() - m_text.data()) + mark_at(value.text, 2).begin;
        return read_quoted(name, walk);
    }
    if ((kind_of_word(value.text) & IS_ANSWER) && m_text.substr(value.end, 1) == ":")
        return walk.restart(value.end); // {"name": "token", "value": "…"}
    bool const is_between = !value.text.empty() && is_any(value.text[0], ",;)+. "); // two quoted texts
    if (is_mark(value.text) || (!is_between && judge(name, walk, value)))
        return Step::Found;
    if (walk.bond == Bond::Assigned || walk.is_call || name.is_quoted)
        return Step::End;
    ++walk.words;
    walk.at = value.end + (value.is_quoted() ? 0 : glyph_at(m_text, value.end).size);
    return Step::Passed;
}

// Words that say how the next one belongs to the name.
bool NamedSecrets::pass_known_word(Name const& name, Walk& walk, WrittenValue const& value) const
{
    uint16_t const kind = kind_of_word(value.text);
    TextMark const behind = mark_at(m_text, value.end);
    if ((kind & IS_ANSWER) && is_any(behind.sign, ":=")) {
        walk.restart(value.end);
        return true;
    }
    // In Finnish and Estonian, "on" says "is".
    bool const is_place = value.text == "on"
        && !is_one_of(text::lower(m_text.substr(name.begin, name.end - name.begin)),
            {"salasana", "koodi", "parool", "tunnusluku", "tunnussana", "salasõna"});
    bool const says_is = (kind & SAYS_IS) && walk.bond < Bond::Told && !is_place;
    // "password 7 …", as routers say it
    bool const is_digit = value.text.size() == 1 && text::is_ascii_digit(value.text[0]) && walk.words == 0
        && walk.bond == Bond::Beside && !name.is_number();
    bool const says_still = (kind & SAYS_STILL) && walk.breaks == 0 && name.kind != SecretKind::Pass;
    if (says_is)
        walk.bond = Bond::Told;
    if (says_is || is_digit || says_still)
        walk.at = value.end;
    walk.is_about |= walk.words == 0
        && ((kind & SAYS_OF) || (name.is_quoted && value.text == "with")); // "fill in "Password" with …"
    return says_is || is_digit || says_still;
}

NamedSecrets::Step NamedSecrets::read_word(Name const& name, Walk& walk)
{
    constexpr size_t BEHIND_COMMA = 2; // counts as so many words
    constexpr size_t LONG = 200; // for a word; names within it aren't read again
    WrittenValue value = value_at(m_text, walk.at, walk.bond == Bond::Assigned);
    if (walk.bond == Bond::Told && walk.words == 0 && m_text.substr(value.end).starts_with('='))
        value = value_at(m_text, walk.at, true); // "is Wombat=99"
    std::string_view const named = m_text.substr(name.begin, name.end - name.begin);
    if (walk.is_call || text::equals_ignoring_ascii_case(value.text, named)) // which tells it again, from there
        return Step::End;
    if (value.end == walk.at)
        return walk.pass(std::max<size_t>(glyph_at(m_text, walk.at).size, 1));
    bool const was_about = walk.is_about;
    if (pass_known_word(name, walk, value))
        return Step::Passed;
    Walk judged = walk;
    judged.is_about = was_about;
    bool const is_behind_comma = name.is_number() && walk.words == walk.words_before_comma; // "the code, 4711, …"
    if (walk.is_far)
        judged = {.bond = walk.breaks > 0                     ? Bond::Below
                : name.is_number() && walk.bond == Bond::Told ? Bond::Told // "…, it's now 5840"
                                                              : Bond::Beside,
            .words = walk.words + (is_behind_comma ? 0 : BEHIND_COMMA),
            .breaks = walk.breaks,
            .is_far = is_behind_comma,
            .is_about = is_behind_comma && was_about,
            .last_word = walk.last_word};
    // Most of what stands beside a name is a sentence.
    bool const is_plain = name.is_password() && judged.bond == Bond::Beside && judged.words > 0
        && std::ranges::all_of(value.text, text::is_ascii_letter);
    if (!is_plain && judge(name, judged, value))
        return Step::Found;
    if (value.text.size() > LONG && !has_any(value.text, "=&"))
        m_done = value.end;
    return pass_word(name, walk, value);
}

// It isn't the secret, but that may still come.
NamedSecrets::Step NamedSecrets::pass_word(Name const& name, Walk& walk, WrittenValue const& value) const
{
    size_t const most_words = name.is_key() || name.is_number() ? 16
        : name.kind == SecretKind::Pass && !walk.is_about       ? 2
                                                                : 7;
    bool const is_assigned = walk.bond == Bond::Assigned;
    bool const is_called = m_text.substr(value.end).starts_with('(');
    if (walk.bond == Bond::Below || (is_assigned && (walk.is_far || is_called)))
        return Step::End;
    if (is_assigned && walk.words == 0 && mark_at(m_text, value.end).sign == '=') // "password: str = …"
        return walk.restart(value.end);
    if ((is_assigned && (walk.words > 3 || glyph_at(m_text, value.end).sign != ' ')) || ++walk.words > most_words)
        return Step::End;
    if (walk.bond >= Bond::Told)
        walk.bond = Bond::Beside;
    walk.last_word = value.text;
    walk.at = value.end;
    return Step::Passed;
}

// "… is the password", "use … as password", "… is your code"
bool NamedSecrets::look_before(Name const& name)
{
    size_t const most_words = name.is_number() ? 6 : 4;
    constexpr size_t LONGEST = 64;
    if (name.is_key() || name.kind == SecretKind::Pass || !name.suffix.empty())
        return false;
    size_t end = name.word_begin;
    bool is_told = false;
    for (size_t words = 0; words < most_words; ++words) {
        while (end > m_done && is_any(m_text[end - 1], " \"'"))
            --end;
        size_t begin = end;
        while (begin > m_done && end - begin < LONGEST && !is_any(m_text[begin - 1], " \n\r\t,;\"'()"))
            --begin;
        begin = text::next_char_boundary(m_text, begin);
        if (begin >= end)
            return false;
        std::string_view const word = m_text.substr(begin, end - begin);
        if (words > 0 && is_any(word.back(), ".:?"))
            return false;
        if (!is_told) {
            is_told = is_one_of(text::lower(word), AS);
            end = begin;
            continue;
        }
        if (!name.is_number())
            return has_digit(word) && looks_of(word) >= Looks::Coined && cut({begin, end, word, 0});
        if (begin > 4 && m_text[begin - 1] == ' ' && number_at(m_text, begin - 4).end == end) // "729 184"
            begin -= 4;
        WrittenNumber const number = number_at(m_text, begin);
        bool const is_sent = word.size() > 3 && word[1] == '-' && number_at(m_text, begin + 2).end == end; // "G-718204"
        return ((number.end == end && number.digits >= 4) || is_sent)
            && cut({begin, end, m_text.substr(begin, end - begin), 0}, CODE_MARK);
    }
    return false;
}

// "Your new token. Copy it now, you won't see it again." and the token
bool NamedSecrets::look_for_shown_once(Name const& name)
{
    constexpr size_t REACH = 160;
    constexpr size_t SHORTEST = 12;
    constexpr std::string_view LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-.+/=";
    if (!name.is_key() || name.word_end != name.end || name.word_begin != name.begin)
        return false;
    size_t const first = line_begin(m_text, name.word_begin, REACH);
    size_t const last = name.word_end + std::min(m_text.size() - name.word_end, REACH);
    std::string_view const around = m_text.substr(first, last - first);
    bool const may_say_copy = text::contains_any(around, {"py ", "pie", "pia"}); // "o" is frequent
    if (!may_say_copy || !text::contains_any(around, {"opy ", "opie", "opia"})) // in most languages
        return false;
    for (size_t line = name.word_end; line < last; ++line) {
        size_t const end = line_end(m_text, line, REACH);
        std::string_view const rest = text::trim_end(m_text.substr(line, end - line));
        std::string_view const word = rest.substr(rest.find_last_of(" \t") + 1);
        size_t const begin = size_t(word.data() - m_text.data());
        if (word.size() >= SHORTEST && word.find_first_not_of(LETTERS) == word.npos && looks_of(word) == Looks::Random
            && !is_source_text(m_text, begin, end))
            return cut({begin, begin + word.size(), word, 0});
        line = end;
    }
    return false;
}

// "--password kingfisher", "-storepass=…", "-passin pass:…"
bool NamedSecrets::take_option(Name const& name)
{
    // Manuals speak of options, too: "the --password option", "--password  Tells the password".
    static constexpr std::string_view IN_MANUALS[] = {
        "option", "options", "argument", "parameter", "switch", "setting", "command", "instead", "should", "without"};
    static constexpr std::string_view ELSEWHERE[] = {
        "-", "$", "/", "\\", "~", "<", "%", "[", "{", "(", "env:", "file:", "=", "*"};
    constexpr size_t SHORTEST = 6;
    constexpr size_t SHORTEST_TOKEN = 16;
    size_t const begin = name.word_begin - (name.word_begin > 1 && m_text[name.word_begin - 2] == '-' ? 2 : 1);
    if (!is_any(glyph_before(m_text, begin).sign, " \n\"'`([|,=*"))
        return false;
    bool const begins_line = begin == 0 || m_text[begin - 1] == '\n';
    if (begins_line && is_any(mark_at(m_text, name.word_end).sign, ":=") && m_text.substr(name.word_end, 1) != "=")
        return false; // a line that was taken out: "-password: …"
    bool const takes_secret =
        name.kind == SecretKind::Password || name.kind == SecretKind::Pass || name.kind == SecretKind::Secret;
    if (name.word_end != name.end || !takes_secret)
        return true;
    size_t at = name.word_end;
    size_t blanks = 0;
    if (m_text.substr(at).starts_with('='))
        ++at;
    else {
        while (at < m_text.size()
            && (is_any(m_text[at], " \t") || m_text.substr(at, 2) == "\\\n"
                || (blanks > 0 && m_text[at - 1] == '\\'))) {
            ++at;
            ++blanks;
        }
        if (blanks == 0)
            return true;
    }
    if (m_text.substr(at).starts_with("pass:"))
        at += 5;
    size_t const end = end_of_shell_word(m_text, at);
    std::string_view const value = text::trim_chars(m_text.substr(at, end - at), "\"'`.,;:)");
    std::string_view const option = m_text.substr(name.word_begin, name.word_end - name.word_begin);
    bool const is_plain_token =
        name.kind == SecretKind::Secret && is_one_of(option, {"token", "secret"}) && !(blanks == 0 && has_digit(value));
    size_t const shortest = is_plain_token ? SHORTEST_TOKEN : SHORTEST;
    bool const is_short_option = option.size() < 4 && looks_of(value) <= Looks::Word; // "-pw defines …"
    if (value.size() >= shortest && !is_short_option && !text::starts_with_any(value, ELSEWHERE)
        && !is_one_of(value, IN_MANUALS) && !is_mark(value) && (blanks < 2 || has_digit(value))) {
        m_cuts.push_back({at, end, "[REDACTED]"});
        m_done = end;
    }
    return true;
}

// "?token=…", "&password=…"
bool NamedSecrets::take_parameter(Name const& name)
{
    bool const is_whole = name.word_begin == name.begin && name.word_end == name.end;
    bool const is_secret = name.kind == SecretKind::Password || name.kind == SecretKind::Pass
        || name.kind == SecretKind::Signature
        || (name.kind == SecretKind::Secret
            && text::ascii_lower(m_text[name.begin]) != 'c') // "X-Amz-Credential" says who
        || (name.is_number() && is_whole);
    if (m_text.substr(name.word_end, 1) != "=" || name.word_end != name.end || !is_secret)
        return false;
    size_t const begin = name.word_end + 1;
    if (text::starts_with_any(m_text.substr(begin), {"$", "{", "..."}) || is_mark(m_text.substr(begin)))
        return true;
    size_t end = begin;
    while (end < m_text.size() && !is_any(m_text[end], "&# \t\r\n\"'`<>"))
        ++end;
    if (end > begin) {
        m_cuts.push_back({begin, end, "[REDACTED]"});
        m_done = end;
    }
    return true;
}

} // namespace vembra::rules
