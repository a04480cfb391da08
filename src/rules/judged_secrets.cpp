// Which values beside a name are the secret. The weaker the name and its bond to the value, the stronger the value must
// look.
#include "rules/named_secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"
#include "rules/password_names.h"

#include <algorithm>

namespace vembra::rules {

namespace {
// What holds sentences together: no phrase that somebody made up has them.
constexpr std::string_view IN_SENTENCES[] = {"the", "a", "an", "to", "of", "for", "is", "or", "and", "used", "with",
    "in", "your", "if", "not", "on", "at", "by", "from", "this", "that", "be", "it", "as", "are", "you", "we", "must",
    "can", "too", "very", "only", "when", "has", "will", "should", "may", "no", "any", "all", "which", "also", "see",
    "ask", "same", "siehe", "im", "vom", "beim", "wie", "voir", "vedi", "zie", "there", "here", "below", "above", "now",
    "later", "none", "der", "die", "das", "ein", "eine", "und", "oder", "nicht", "zu", "für", "ist", "wird", "muss",
    "le", "la", "les", "et", "ou", "pour", "est", "el", "los", "y", "o", "para", "es", "per", "di", "il", "non"};
// "changed the password from … to …"
constexpr std::string_view SET_TO[] = {"to", "auf", "from", "von", "van", "naar", "från", "till", "fra", "til"};
// "the password of the day"
constexpr std::string_view FOR_EVERYBODY[] = {"day", "tages", "jour", "giorno", "día"};

constexpr std::string_view LETTERS_OF_KEYS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=_-";

bool is_in_sentences(std::string_view word)
{
    return is_one_of(text::lower(word), IN_SENTENCES);
}

// "The password is expired", "la contraseña es incorrecta"
bool is_state(std::string_view word)
{
    return text::ends_with_any(text::lower(word),
        {"anders", "rent", "cret", "ed", "ing", "able", "ible", "al", "ect", "ive", "ory", "ent", "ant", "less", "ful",
            "ig", "lich", "bar", "isch", "sch", "ert", "ellt", "ndert", "gen", "ten", "sen", "é", "ée", "ado", "ada",
            "ido", "ida", "ato", "ata", "uto", "uta", "ito", "ita", "etto", "etta", "ecto", "ecta", "orto", "orta",
            "ad", "at", "et", "ны", "на", "но", "ен", "ый", "ny", "na", "ne", "ný", "ná", "né", "wy", "wa", "we"});
}

size_t digits_at_end(std::string_view value)
{
    return value.size() - (value.find_last_not_of("0123456789") + 1);
}

// "Q3IT-T7LV-RBWG"
bool is_in_groups(std::string_view value)
{
    constexpr size_t FEWEST = 3;
    constexpr size_t SHORTEST = 4;
    if (value.size() < FEWEST * SHORTEST || std::ranges::count(value, '-') + 1 < ptrdiff_t(FEWEST))
        return false;
    auto const groups = text::split(value, "-");
    bool const is_one_case =
        std::ranges::none_of(value, text::is_ascii_lower) || std::ranges::none_of(value, text::is_ascii_upper);
    return is_one_case && std::ranges::all_of(groups, [&](std::string_view group) {
        return group.size() == groups[0].size() && group.size() >= SHORTEST
            && std::ranges::all_of(group, text::is_ascii_letter_or_digit);
    });
}

// "4711#"
bool is_short_number(std::string_view value)
{
    constexpr size_t LONGEST = 9;
    size_t const digits = count_first(value, "0123456789");
    return digits >= 4 && value.size() <= LONGEST
        && (digits == value.size() || (digits + 1 == value.size() && is_any(value.back(), "#*")));
}
} // namespace

bool NamedSecrets::judge(Name const& name, Walk const& walk, WrittenValue const& value)
{
    bool const is_called = m_text.substr(value.end).starts_with('(') && text::is_ascii(m_text.substr(value.end, 2));
    bool const is_in_source = value.quote == 0 && (is_called || text::contains(value.text, '\\'));
    if (value.text.empty() || is_mark(value.text) || is_in_source)
        return false;
    constexpr size_t MOST_WORDS = 5;
    // "şifresi 1453", "密码锁 3306#"
    bool const is_near = walk.words == 0 || (walk.is_about && walk.words <= MOST_WORDS)
        || (walk.words == 1 && !text::is_ascii(walk.last_word));
    bool const is_of_door = name.kind == SecretKind::Password && is_near && walk.breaks == 0;
    bool const may_be_grouped = name.is_key() || (name.is_password() && walk.bond >= Bond::Below);
    if (size_t const end = may_be_grouped ? end_of_grouped_key(m_text, value.begin) : value.begin; end > value.begin)
        return cut({value.begin, end, m_text.substr(value.begin, end - value.begin), 0});
    if (name.is_number() || (is_of_door && is_short_number(value.text)))
        return judge_number(name, walk, value);

    bool const has_blank = text::contains(value.text, ' ');
    if (walk.breaks > 0 && (value.is_quoted() || has_blank || !ends_line(m_text, value.end)))
        return false; // in another line it stands alone
    bool const is_plain = walk.words > 0 && std::ranges::all_of(value.text, text::is_ascii_letter);
    bool const is_option = value.text.starts_with('-') && (walk.words > 0 || walk.bond == Bond::Beside);
    if (is_option || (walk.bond == Bond::Beside && (is_plain || text::contains(value.text, ','))))
        return false;
    bool const is_set = (walk.bond == Bond::Assigned && walk.words == 0) || (walk.is_argument && is_set_by_call(name));
    if (value.is_quoted() && is_set && name.kind != SecretKind::Key)
        return judge_quoted(name, value);
    return name.is_key() ? judge_key(name, walk, value) : judge_password(name, walk, value);
}

// "password = "…"": whatever it is, but for what programs say of passwords.
bool NamedSecrets::judge_quoted(Name const& name, WrittenValue const& value)
{
    constexpr size_t SHORTEST = 6;
    constexpr size_t LONGEST_NAME = 3; // in words; "expiredToken": "You have to sign in again"
    std::string_view const prefix = m_text.substr(name.word_begin, name.begin - name.word_begin);
    if (value.text.size() < SHORTEST || prefix == "existing"
        || (name.kind == SecretKind::Secret && text::words(value.text).size() > LONGEST_NAME))
        return false;
    Looks const looks = value.looks();
    std::string_view const named = m_text.substr(name.begin, name.end - name.begin);
    bool const is_of_language =
        looks == Looks::Word && text::equals_ignoring_ascii_case(named, "token"); // "identifier"
    bool const is_state = looks == Looks::Other && std::ranges::all_of(value.text, text::is_ascii_lower); // "required"
    if (is_of_language || is_state)
        return false;
    bool const is_variable = looks == Looks::Other
        && (text::starts_with_any(value.text, {"$", "{", "<", "%", "/", "(?", "[", "^", "#", "_"})
            || text::contains_any(value.text, {"::", "://", "(?", "[^", "\\s", ".*"}));
    bool const is_description = !name.suffix.empty() && looks <= Looks::Word; // "password_hint"
    return !is_variable && !is_description && cut(value);
}

// "passwd: files systemd" tells where a system looks for its users.
bool NamedSecrets::is_of_system(Name const& name, WrittenValue const& value) const
{
    constexpr size_t LONGEST_LINE = 100;
    if (m_text.substr(name.begin, name.word_end - name.begin) != "passwd")
        return false;
    size_t const next = line_end(m_text, value.end, LONGEST_LINE) + 1;
    return next < m_text.size() && text::starts_with_any(m_text.substr(next), {"group:", "shadow:"});
}

// "passphrase "quiet harbour seven lamps""
bool NamedSecrets::is_quoted_phrase(Name const& name, WrittenValue const& value) const
{
    return text::ends_with_ignoring_ascii_case(m_text.substr(name.begin, name.end - name.begin), "phrase")
        && text::words(value.text).size() > 2;
}

// "storePassword "kingfisher"", a line by itself
bool NamedSecrets::is_quoted_setting(Name const& name, WrittenValue const& value) const
{
    constexpr size_t LONGEST_INDENT = 40;
    size_t const line = line_begin(m_text, name.word_begin, LONGEST_INDENT);
    return value.is_quoted() && !text::contains(value.text, ' ') && name.word_begin < name.begin
        && ends_line(m_text, value.end) && text::trim(m_text.substr(line, name.word_begin - line)).empty();
}

// "Пароль от ноута zimushka-zima"
bool NamedSecrets::is_in_other_script(Name const& name, Walk const& walk, WrittenValue const& value) const
{
    constexpr size_t SHORTEST = 8;
    constexpr size_t MOST_WORDS = 3;
    return uint8_t(m_text[name.begin]) >= 0xce && value.text.size() >= SHORTEST && walk.words <= MOST_WORDS
        && walk.breaks == 0 && name.suffix.empty() && text::is_ascii_lower(value.text[0])
        && has_any(value.text, "-_0123456789")
        && value.text.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-_") == value.text.npos
        && ends_part(m_text, value.end) && !is_source_text(m_text, name.begin, value.end);
}

bool NamedSecrets::judge_password(Name const& name, Walk const& walk, WrittenValue const& value)
{
    constexpr size_t SHORTEST_QUOTED = 6;
    constexpr size_t LONG_NUMBER = 12; // the key of a network
    Looks const looks = value.looks();
    bool const is_word = name.kind == SecretKind::Pass; // which means other things as well
    if (is_of_system(name, value))
        return false;
    bool const is_said = walk.bond >= Bond::Told;
    auto const digits = size_t(std::ranges::count_if(value.text, text::is_ascii_digit));
    bool const is_beside = walk.bond == Bond::Beside && walk.words == 0 && walk.breaks == 0 && digits > 1
        && m_text[value.begin - 1] == ' ' && value.quote == 0 && has_any(value.text, "-_!") && looks >= Looks::Coined
        && text::is_ascii_lower(value.text[0]) && !text::contains(value.text, '.'); // "pw otter_88 pls"
    if (!is_word && (is_beside || is_in_other_script(name, walk, value)) && name.suffix.empty())
        return cut(value);
    if (!is_word && is_said && digits >= LONG_NUMBER && count_first(value.text, "0123456789-") == value.text.size())
        return cut(value);
    bool const is_result =
        is_word && text::is_ascii_upper(m_text[name.end - 1]) && !walk.is_tight; // "PASS: test_login"
    bool const is_between_brackets = looks == Looks::Word && name.word_begin > 0 && m_text[name.word_begin - 1] == '('
        && m_text[value.begin - 1] != ' ' && m_text.substr(value.end).starts_with(')'); // "pam_unix(passwd:chauthtok)"
    bool const is_of_suffix = !name.suffix.empty() && (walk.bond != Bond::Assigned || walk.words > 0 || is_word);
    if (is_result || is_of_suffix || is_between_brackets || (is_word && text::contains(value.text, ' '))
        || (walk.bond == Bond::Below && looks == Looks::Coined && digits == 0))
        return false;
    // "define('DB_PASSWORD', 'kingfisher')", but no list of names
    bool const is_text = value.quote != 0 && !walk.is_call && !walk.is_far && !walk.is_argument;
    if (looks == Looks::Word
        && (is_said || (walk.words == 0 && (is_quoted_setting(name, value) || is_quoted_phrase(name, value))))
        && !is_word && name.suffix.empty() && is_text)
        return value.text.size() >= SHORTEST_QUOTED && cut(value);
    if (is_said && !walk.is_tight && value.quote == 0 && looks <= Looks::Coined && judge_phrase(name, walk, value))
        return true;
    constexpr size_t SHORTEST_WORD = 6;
    if (looks == Looks::Word && walk.bond == Bond::Told && !is_word && name.suffix.empty() && value.quote == 0
        && value.text.size() >= SHORTEST_WORD && ends_part(m_text, value.end) && !is_state(value.text)
        && !text::contains_any(text::lower(value.text), PASSWORD_NAMES))
        m_maybe.push_back({value.begin, value.end, SECRET_MARK});
    if (looks < needed_looks(name, walk, value) || (looks == Looks::Word && is_in_sentences(value.text))
        || !is_in_place(name, walk, value))
        return false;
    // Nobody knows whether the dot behind it is the sentence's.
    bool const has_dot = walk.bond == Bond::Told && value.quote == 0 && m_text.substr(value.end).starts_with('.')
        && ends_line(m_text, value.end + 1);
    if (!cut({value.begin, value.end + has_dot, value.text, value.quote}))
        return false;
    if (!has_dot && (value.quote == 0 || is_one_of(walk.last_word, SET_TO)))
        cut_further(value.end, walk.bond == Bond::Assigned && name.word_end > name.end ? 2 : 0);
    return true;
}

// "passwords: bank Heron_Lake4, mail Heron_Lake5"
void NamedSecrets::cut_further(size_t at, size_t most_words)
{
    size_t words = 0; // that say what it opens
    bool is_parted = false;
    bool is_set = false;
    while (at < m_text.size() && words <= most_words) {
        TextMark const mark = mark_at(m_text, at);
        if (mark.kind == TextMark::Sign && is_any(mark.sign, ",;/&")) {
            is_parted = true;
            at = mark.end;
            continue;
        }
        bool const is_quoted = mark.kind == TextMark::Quoted;
        WrittenValue const value = is_quoted ? quoted_at(m_text, mark.begin) : value_at(m_text, mark.begin, false);
        if (mark.kind > TextMark::Quoted || value.text.empty())
            return;
        at = value.end;
        if (is_one_of(value.text, SET_TO)) {
            is_parted = is_set = true;
            continue;
        }
        ++words;
        if (!has_digit(value.text))
            continue;
        if (!is_parted || value.looks() < Looks::MadeUp || (!is_set && !ends_part(m_text, value.end)))
            return;
        cut(value);
        words = 0;
        is_parted = false;
    }
}

// How much a value must look made up to be the password, as clearly as the text says that it is.
Looks NamedSecrets::needed_looks(Name const& name, Walk const& walk, WrittenValue const& value) const
{
    constexpr size_t FAR = 5; // words
    bool const is_word = name.kind == SecretKind::Pass;
    std::string const last_word = text::lower(walk.last_word);
    if (walk.is_set_off)
        return Looks::Word;
    if (walk.bond == Bond::Assigned) {
        bool const is_for_somebody =
            text::contains_any(
                last_word, {"wifi", "wi-fi", "wlan", "netz", "netw", "gast", "guest", "router", "mail", "laptop"})
            || (walk.is_about && !is_one_of(last_word, FOR_EVERYBODY));
        bool const is_clear = !is_word && name.suffix.empty() && (walk.words == 0 || is_for_somebody);
        return walk.words > FAR ? (walk.is_about ? Looks::MadeUp : Looks::Random)
            : is_clear          ? Looks::Word
                                : Looks::Coined;
    }
    if (walk.bond != Bond::Beside)
        return walk.words > FAR ? Looks::Random : is_word && walk.words > 2 ? Looks::MadeUp : Looks::Coined;
    return walk.words > FAR ? Looks::Random : needed_beside(name, walk, value);
}

// Nothing between them says that it's the password: "heslo na wifi skolnik123"
Looks NamedSecrets::needed_beside(Name const& name, Walk const& walk, WrittenValue const& value) const
{
    constexpr size_t SHORTEST_WORD = 6;
    constexpr size_t LONGEST_LINE = 80;
    bool const is_word = name.kind == SecretKind::Pass;
    bool const is_identifier = text::contains(m_text.substr(name.word_begin, name.word_end - name.word_begin), '_');
    if ((is_word && walk.words > 0) || (is_identifier && !value.is_quoted()))
        return Looks::Random;
    bool const is_line = ends_line(m_text, value.end);
    if (walk.words == 0 && is_line && is_below_login(name))
        return Looks::Word;
    auto const is_of_word = [](char c) { return text::is_ascii_lower(c) || c == '-'; };
    bool const is_plain = value.text.size() >= SHORTEST_WORD && std::ranges::all_of(value.text, is_of_word)
        && !is_state(value.text) && ends_part(m_text, value.end) && !m_text.substr(value.end).starts_with('?');
    if (walk.words == 0 && is_plain && is_of_network(name))
        return Looks::Word;
    size_t const line = line_begin(m_text, name.word_begin, LONGEST_LINE);
    bool const is_behind_mail = is_word && is_line && has_digit(value.text)
        && text::contains(m_text.substr(line, name.word_begin - line), '@'); // "ann@lamps.example pass kiwi8"
    bool const is_of_brand = walk.words == 1 && !walk.last_word.empty() && text::is_ascii_upper(walk.last_word[0]);
    size_t const digits = walk.is_about || is_of_brand || !text::is_ascii(walk.last_word) || is_line ? 2 : 3;
    bool const has_number = digits_at_end(value.text) >= digits && text::is_ascii_lower(value.text[0]);
    return (walk.words > 0 || is_word) && !has_number && !is_behind_mail ? Looks::MadeUp : Looks::Coined;
}

// Whether what stands around the value leaves room for its being the password.
bool NamedSecrets::is_in_place(Name const& name, Walk const& walk, WrittenValue const& value) const
{
    Looks const looks = value.looks();
    std::string_view const behind = m_text.substr(value.end, 2);
    bool const is_in_other_script = walk.words == 0 && !text::is_ascii(m_text.substr(name.begin, 1))
        && text::is_ascii(value.text) && behind.starts_with(' ') && !text::is_ascii(behind); // "पासवर्ड genda123 है"
    bool const is_end = is_in_other_script || ends_part(m_text, value.end);
    std::string_view const letters = text::trim_end_chars(value.text, "!?");
    bool const is_exclaimed = walk.bond == Bond::Told && value.quote == 0 && letters.size() < value.text.size()
        && std::ranges::all_of(letters, text::is_ascii_lower) && is_end
        && glyph_at(m_text, value.end).sign != LETTER_WITHOUT_BLANKS; // "is required!"
    bool const is_of_other = looks == Looks::Coined && is_before_others(walk.last_word); // "of server01"
    bool const is_set = is_one_of(walk.last_word, SET_TO) && has_digit(value.text)
        && (walk.words <= 2 || has_any(value.text, "_-.!?#$&@"));
    bool const goes_on = walk.words > 0 && looks < Looks::Random && !is_end && !is_set && value.quote == 0;
    if (is_exclaimed || (walk.bond == Bond::Beside && (is_of_other || goes_on)))
        return false;
    // "is zeehondje88 and …", "PWD=mandarina.2023;"
    bool const is_plainly_told = (walk.bond == Bond::Told || walk.is_tight) && digits_at_end(value.text) >= 2;
    if (value.quote != 0 || is_plainly_told || (looks > Looks::Coined && walk.words < (is_set ? 5 : 2)))
        return true;
    return (walk.is_tight || is_end) && !is_source_text(m_text, name.begin, value.end);
}

// "Boarding pass: …", unlike "pass: …" and "user ann, pass: …"
bool NamedSecrets::is_other_pass(Name const& name) const
{
    constexpr size_t REACH = 60;
    if (name.kind != SecretKind::Pass)
        return false;
    size_t const line = line_begin(m_text, name.word_begin, REACH);
    std::string const before = text::ascii_lower(m_text.substr(line, name.word_begin - line));
    return std::ranges::any_of(before, text::is_ascii_letter)
        && !text::contains_any(before, {"user", "login", "wifi", "wi-fi", "wlan", "mail", "@", "ssid"});
}

// "Passphrase: correct horse battery staple", "Password is Summer Rain 9"
bool NamedSecrets::judge_phrase(Name const& name, Walk const& walk, WrittenValue const& value)
{
    constexpr size_t MOST_WORDS = 10;
    constexpr size_t LONGEST = 200;
    size_t const end = line_end(m_text, value.begin, LONGEST);
    if (end - value.begin == LONGEST || !name.suffix.empty() || is_other_pass(name))
        return false;
    std::string_view const line = m_text.substr(value.begin, end - value.begin);
    std::string_view const part = line.substr(0, line.find(", ")); // "… ist Otter frisst Fisch 3x, bitte ändern"
    std::string_view const rest =
        text::trim_end_chars(has_digit(part) && text::words(part).size() > 2 ? part : line, " \t.");
    auto const words = text::words(rest);
    if (words.size() < 2 || words.size() > MOST_WORDS || has_any(rest, ",;:.()<>\"=|")
        || looks_of(words[0]) == Looks::Other || text::contains_any(text::lower(rest), PASSWORD_NAMES))
        return false;
    auto const is_of_sentence = [&](std::string_view word) {
        bool const is_measure =
            text::is_ascii_digit(word[0]) && word.data() != words.back().data(); // "at least 10 letters"
        return is_measure || is_in_sentences(word);
    };
    auto const is_capital = [](std::string_view word) { return text::is_ascii_upper(word[0]); };
    auto const capitals = size_t(std::ranges::count_if(words, is_capital));
    std::string_view const named = m_text.substr(name.begin, name.end - name.begin);
    bool fits = false;
    if (walk.bond == Bond::Assigned)
        fits = walk.words == 0 || walk.is_about
            || (walk.words < 4 && text::ends_with_ignoring_ascii_case(named, "phrase"));
    else if (text::ends_with_ignoring_ascii_case(named, "phrase"))
        fits = words.size() >= 4;
    else
        fits = has_digit(words.back())
            && ((capitals > 1 && capitals + 1 >= words.size())
                || (words.size() > 2 && words.size() <= 4 && std::ranges::all_of(words.back(), text::is_ascii_digit)));
    // "PWD: previous work day counting today"
    auto const is_as_long = [&](std::string_view word) { return word.size() == words[0].size(); };
    bool const is_phrase = text::ends_with_ignoring_ascii_case(named, "phrase");
    auto const most = is_phrase && walk.bond == Bond::Assigned ? words.size() / 4 : 0; // "rote Socken im Schnee"
    bool const is_sentence = walk.bond == Bond::Assigned && words.size() > 4 && capitals == 0 && !has_digit(rest)
        && !text::ends_with_ignoring_ascii_case(named, "phrase") && !std::ranges::all_of(words, is_as_long);
    if (is_sentence)
        return false;
    return fits && size_t(std::ranges::count_if(words, is_of_sentence)) <= most
        && !is_source_text(m_text, name.begin, value.end) && cut({value.begin, value.begin + rest.size(), rest, 0});
}

constexpr std::string_view NETWORKS[] = {"wifi", "wi-fi", "wlan", "ssid", "network:"};

// The text up to the end of the name.
static std::string lower_before(std::string_view text, size_t begin, size_t end, size_t reach)
{
    begin -= std::min(begin, reach);
    return text::ascii_lower(text.substr(begin, end - begin));
}

// What is the secret whatever it looks like: "<secret>…</secret>", "secret = kingfisher" in settings, "Q3IT-T7LV-RBWG"
bool NamedSecrets::is_plain_secret(Name const& name, Walk const& walk, WrittenValue const& value) const
{
    constexpr size_t LONGEST_INDENT = 40;
    constexpr size_t SHORTEST = 8;
    if (walk.words > 0 || !name.suffix.empty())
        return false;
    if (is_in_groups(value.text))
        return has_digit(value.text)
            || text::contains_any(lower_before(m_text, name.word_begin, name.word_end, 100), NETWORKS);
    if (name.kind == SecretKind::Key && value.quote != 0 && value.looks() == Looks::Word
        && value.text.size() >= SHORTEST)
        return text::contains_any(lower_before(m_text, name.word_begin, name.word_end, 100), NETWORKS);
    if (name.kind != SecretKind::Secret)
        return false;
    if (value.begin == name.word_end + 1 && m_text[name.word_end] == '>')
        return m_text.substr(value.end).starts_with("</") && value.looks() != Looks::Other;
    if (!text::equals_ignoring_ascii_case(m_text.substr(name.begin, name.word_end - name.begin), "secret"))
        return false;
    size_t const line = line_begin(m_text, name.word_begin, LONGEST_INDENT);
    return value.quote == 0 && value.text.size() >= SHORTEST && !has_any(value.text, "_.")
        && text::trim(m_text.substr(line, name.word_begin - line)).empty() && ends_line(m_text, value.end)
        && text::trim(m_text.substr(name.word_end, value.begin - name.word_end)) == "="
        && value.looks() != Looks::Other;
}

// Keys and tokens of programs come out of a dice, or at least have letters and digits.
bool NamedSecrets::judge_key(Name const& name, Walk const& walk, WrittenValue const& value)
{
    static constexpr std::string_view NO_SECRETS[] = {"pub", "host", "cache", "sort", "primary", "foreign", "idempot",
        "finger", "ssh", "sha1", "sha2", "sha5", "sha-"};
    constexpr size_t SHORTEST_KEY = 20;
    constexpr size_t SHORTEST_BASE32 = 16; // for codes that change every minute
    if (is_plain_secret(name, walk, value))
        return cut(value);
    if (!has_digit(value.text) || walk.is_argument
        || text::contains_any(lower_before(m_text, name.word_begin, name.word_end, 12), NO_SECRETS))
        return false;
    std::string_view const bare = value.text.substr(value.text.starts_with("base64:") ? 7 : 0);
    auto const is_base32_in = [&](auto const& is_letter) {
        return std::ranges::all_of(bare, [&](char c) { return is_letter(c) || (c >= '2' && c <= '7'); });
    };
    bool const is_base32 = bare.size() >= SHORTEST_BASE32
        && (is_base32_in(text::is_ascii_upper) || (bare.size() % 8 == 0 && is_base32_in(text::is_ascii_lower)));
    bool const is_key = is_base32
        || (bare.size() >= SHORTEST_KEY && is_random_key(bare) && bare.find_first_not_of(LETTERS_OF_KEYS) == bare.npos);
    bool const is_secret = name.kind == SecretKind::Key ? is_called_key(name, walk, value, is_key)
                                                        : is_called_secret(name, walk, value, is_key);
    bool const is_public = is_secret // "key fingerprint is SHA256:…"
        && text::contains_any(text::ascii_lower(m_text.substr(name.word_end, value.begin - name.word_end)),
            {"finger", "sha1", "sha256", "sha512", "md5", "checksum", "digest"});
    return is_secret && !is_public && cut(value);
}

// Much else is called so.
bool NamedSecrets::is_called_key(Name const& name, Walk const& walk, WrittenValue const& value, bool is_key) const
{
    Looks const looks = value.looks();
    bool const is_assigned = walk.bond == Bond::Assigned;
    bool const is_clear = walk.bond != Bond::Beside || walk.is_call
        || (walk.words == 0 && name.word_end == name.end && is_random(value.text));
    if (is_key && is_clear)
        return true;
    if (is_assigned && name.suffix.empty() && looks == Looks::Random && !value.is_quoted()
        && !is_source_text(m_text, name.begin, value.end))
        return true;
    return (is_assigned || ends_line(m_text, value.end)) && walk.words == 0 && looks >= Looks::Coined
        && text::contains_any(lower_before(m_text, name.word_begin, name.word_end, 100), NETWORKS);
}

bool NamedSecrets::is_called_secret(Name const& name, Walk const& walk, WrittenValue const& value, bool is_key) const
{
    constexpr size_t SHORTEST = 8;
    Looks const looks = value.looks();
    if (is_key)
        return true;
    bool const is_told = walk.bond == Bond::Told && looks >= Looks::MadeUp && has_letter(value.text);
    bool const is_mixed = has_letter(value.text) && (value.text.size() >= SHORTEST || looks == Looks::Random)
        && walk.words == 0 && ((walk.bond == Bond::Assigned && looks >= Looks::Coined) || is_told);
    if (is_mixed && (value.is_quoted() || looks == Looks::Random))
        return true;
    bool const is_said = is_told && walk.words > 0
        && value.text.find_first_not_of(LETTERS_OF_KEYS) != value.text.npos; // "the secret of the switch is …"
    bool const is_beside = (walk.bond == Bond::Beside || walk.bond == Bond::Below) && walk.words == 0 && !walk.is_far
        && is_any(m_text[value.begin - 1], " \n") && looks == Looks::Random;
    return (is_mixed || is_said || is_beside) && !is_source_text(m_text, name.begin, value.end);
}

// "setenv("API_KEY", …)", "define('DB_PASSWORD', …)"
bool NamedSecrets::is_set_by_call(Name const& name) const
{
    constexpr size_t LONGEST = 20;
    size_t const begin = name.word_begin - std::min(name.word_begin, LONGEST);
    std::string const before =
        text::ascii_lower(text::trim_end_chars(m_text.substr(begin, name.word_begin - begin), "\"' "));
    return text::ends_with_any(before, {"define(", "env(", "set(", "option(", "config(", "var("});
}

// "вай-фай пароль vareniki", but not "wifi password required"
bool NamedSecrets::is_of_network(Name const& name) const
{
    constexpr size_t REACH = 16;
    static constexpr std::string_view NETWORKS[] = {"wifi", "wi-fi", "wlan", "вай-фай", "вайфай"};
    std::string_view const named = m_text.substr(name.begin, name.end - name.begin);
    size_t const begin = text::char_boundary(m_text, name.word_begin - std::min(name.word_begin, REACH));
    return !text::starts_with_ignoring_ascii_case(named, "pass") // "wifi password required"
        && text::contains_any(text::lower(m_text.substr(begin, name.word_begin - begin)), NETWORKS);
}

// "wifi harbour-guest" and in the next line "pass …"
bool NamedSecrets::is_below_login(Name const& name) const
{
    constexpr size_t LONGEST = 60;
    static constexpr std::string_view LOGINS[] = {"wifi", "wi-fi", "wlan", "user", "login", "benutzer", "ssid"};
    if (name.word_begin < 2 || m_text[name.word_begin - 1] != '\n')
        return false;
    size_t const end = name.word_begin - 1;
    size_t const begin = line_begin(m_text, end, LONGEST);
    return end - begin < LONGEST && text::contains_any(text::ascii_lower(m_text.substr(begin, end - begin)), LOGINS);
}

} // namespace vembra::rules
