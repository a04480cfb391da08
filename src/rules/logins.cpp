// Passwords that are written down beside who signs in, or where, without being called so.
#include "rules/named_secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"

#include <algorithm>
#include <unordered_set>

namespace vembra::rules {

namespace {
constexpr CharacterSet SIGNS = "!#$%&*+?^~@";

// Beside these stands what has letters and digits as well.
constexpr std::string_view NO_LOGINS[] = {"id", "license", "licence", "lizenz", "firmware", "fw", "ref", "sha",
    "sha256", "fingerprint", "donations", "btc", "eth", "wallet", "commit", "model", "modell", "serial", "version",
    "build", "hash", "part", "sn", "type", "typ", "art", "isbn", "imei", "mac", "uuid", "key", "rev", "tag", "nr", "no",
    "name", "video", "http", "https", "session"};

bool is_of_no_login(std::string_view word)
{
    static WordFilter const filter(NO_LOGINS);
    static auto const& words = *new std::unordered_set<std::string_view>(std::begin(NO_LOGINS), std::end(NO_LOGINS));
    return filter.may_have(word) && words.contains(text::ascii_lower(word));
}

// What was passed on the way from the name to a value.
struct LoginWalk {
    size_t at;
    size_t words = 0;
    std::string_view last_word;
    char separator = 0; // the last one
    bool is_call = false;
    bool is_below = false; // in the next line
};

// Whether the password can still come behind it.
bool pass_login_sign(LoginWalk& walk, TextMark const& mark, size_t name_end, bool is_mail)
{
    constexpr size_t MOST_WORDS = 3;
    bool const is_line = mark.kind == TextMark::Line;
    bool const is_option = mark.sign == '-' && mark.end - mark.begin == 1 && !mark.is_alone() && mark.next != '>';
    bool const is_far =
        is_line && (walk.is_below || walk.is_call || walk.words > MOST_WORDS || (walk.words == 0 && !is_mail));
    if (is_option || is_far || is_any(mark.sign, "=.;?<{}][\\")) // also a mark for a secret
        return false;
    walk.is_below |= is_line;
    walk.is_call |= mark.sign == '(' && mark.begin == name_end;
    if (is_any(mark.sign, ":/|,-"))
        walk.separator = mark.sign;
    walk.at = mark.end + (mark.sign == '-' && mark.next == '>');
    return true;
}

// "log in as jo with Maple-Syrup-3"
constexpr std::string_view WITH[] = {
    "with", "mit", "avec", "con", "com", "med", "met", "and", "und", "et", "y", "och", "og"};

// "ops@billing-3", as in "ssh ops@billing-3"
bool is_account(std::string_view word)
{
    size_t const at = word.find('@');
    return at != word.npos && at > 0 && std::ranges::all_of(word, [](char c) {
        return text::is_ascii_lower(c) || text::is_ascii_digit(c) || is_any(c, "@-_.");
    });
}

// A word up to a comma, or a quoted text.
WrittenValue login_value_at(std::string_view text, TextMark const& mark)
{
    if (mark.kind == TextMark::Quoted)
        return quoted_at(text, mark.begin);
    WrittenValue value = value_at(text, mark.begin, true);
    value.text = value.text.substr(0, count_until(value.text, ",;"));
    value.end = mark.begin + value.text.size();
    return value;
}
} // namespace

bool NamedSecrets::look_for_login(Name const& name)
{
    constexpr size_t MOST_WORDS = 8;
    bool const is_mail = m_text[name.begin] == '@';
    std::string_view const host = m_text.substr(name.end, name.word_end - name.end);
    if (is_mail && (name.word_begin == name.begin || !text::contains(host, '.') || !text::is_ascii_lower(host.back())))
        return false;
    LoginWalk walk {.at = name.word_end};
    while (walk.words <= MOST_WORDS && walk.at < m_text.size()) {
        TextMark const mark = mark_at(m_text, walk.at);
        bool const is_word =
            mark.kind == TextMark::Word || mark.kind == TextMark::Quoted || is_any(mark.sign, "!#@*_+^");
        if (!is_word) {
            if (!pass_login_sign(walk, mark, name.word_end, is_mail))
                return false;
            continue;
        }
        WrittenValue const value = login_value_at(m_text, mark);
        if (value.end <= mark.begin) {
            walk.at = std::max(mark.end, walk.at + 1);
            continue;
        }
        ++walk.words;
        if (walk.words == 1 && is_account(value.text)) {
            walk.at = value.end;
            continue;
        }
        size_t const part = value.quote == 0 ? count_until(value.text, "/:=") : value.text.size();
        if (part < value.text.size()) { // "ann/…"
            if (part == 0 || value.text[part] == '=' || has_any(value.text.substr(part + 1), "/:"))
                return false;
            walk.at = mark.begin + part;
            continue;
        }
        if (text::contains(value.text, ' ') || is_of_no_login(value.text))
            return false;
        bool const is_call = walk.is_call && text::ends_with_ignoring_ascii_case(m_text.substr(0, name.end), "login");
        if (is_login_password(name, value, {walk.words - 1, walk.separator, walk.is_below})
            && (walk.separator == '+' || !is_before_others(walk.last_word)
                || value.looks() == Looks::Random) // "fails on Android14"
            && (is_call || !is_source_text(m_text, name.begin, value.end)))
            return cut(value);
        if (walk.is_below)
            return false;
        walk.last_word = value.text;
        if (is_one_of(value.text, WITH))
            walk.separator = '+';
        else if (walk.separator == '+')
            walk.separator = 0;
        walk.at = value.end;
    }
    return false;
}

bool NamedSecrets::is_login_password(Name const& name, WrittenValue const& value, LoginPlace const& place) const
{
    static constexpr std::string_view LOGINS[] = {
        "login", "log-in", "creds", "zugangsdaten", "anmeldedaten", "identifiant", "credenciales", "credenziali"};
    static constexpr std::string_view NETWORKS[] = {
        "wifi", "wi-fi", "wlan", "network", "와이파이", "вай-фай", "вайфай", "واي فاي", "ไวไฟ", "ワイファイ"};
    constexpr size_t SHORTEST_OF_NETWORK = 8;
    if (place.separator != '/' && std::ranges::all_of(value.text, text::is_ascii_letter))
        return false;
    bool const is_end = ends_part(m_text, value.end);
    if (!is_end && !m_text.substr(value.end).starts_with(" and "))
        return false;
    Looks const looks = value.looks();
    bool const is_line = ends_line(m_text, value.end);
    if (looks == Looks::Other || (place.is_below && (!is_line || looks < Looks::MadeUp)))
        return false;
    if (looks == Looks::Random)
        return is_end;
    std::string const written = text::lower(m_text.substr(name.begin, name.end - name.begin));
    bool const is_login = is_one_of(written, LOGINS);
    if (place.separator == '+') {
        return (is_login || text::contains(written, ' ')) && looks >= Looks::MadeUp && has_any(value.text, "-_.!?&$");
    }
    // "admin:admin123", "wifi Harbour / seagulls"
    bool const is_admin = place.words == 0 && (written == "admin" || written == "root");
    if (is_admin && looks == Looks::MadeUp && is_end
        && (m_text[value.begin - 1] == '/' || (place.separator == ',' && has_any(value.text, SIGNS))))
        return true; // "admin/kiwi7Lemon, http://…", "(root, Sonnenhut!7)"
    if (value.is_quoted() && place.words == 1 && looks == Looks::MadeUp && m_text.substr(value.end).starts_with(')')
        && m_text[value.begin - 1] == ' ')
        return true; // "admin (currently "kiwi7Lemon")"
    if (!is_line)
        return false;
    bool const is_mail = written == "@";
    bool const begins_line =
        name.word_begin == 0 || m_text[name.word_begin - 1] == '\n'; // "ann@lamps.example:…" in a list
    bool const is_joined = (is_admin || (is_mail && place.words == 0 && begins_line)) && place.separator == ':'
        && m_text[value.begin - 1] == ':' && !has_any(value.text, "./");
    bool const is_plain = is_admin && has_digit(value.text) && (!place.separator || m_text[value.begin - 1] == ' ');
    auto const digits = std::ranges::count_if(value.text, text::is_ascii_digit);
    bool const is_parted = place.separator == '/' || (place.separator == '-' && digits > 1);
    bool const is_behind_sign = text::trim_end(m_text.substr(0, value.begin)).ends_with(place.separator);
    bool const is_of_network = is_behind_sign && is_parted && place.words > 0
        && value.text.size() >= SHORTEST_OF_NETWORK && is_one_of(written, NETWORKS);
    if (looks == Looks::Word)
        return is_of_network;
    if (looks == Looks::Coined) {
        bool const is_behind_somebody = is_any(place.separator, "/-|") && ((is_login && place.words > 0) || is_mail);
        return (is_joined || is_of_network || is_behind_somebody) && has_digit(value.text) && has_letter(value.text);
    }
    bool const is_behind_somebody = place.words > 0 ? place.separator || is_login || place.is_below
                                                    : !place.separator && has_any(value.text, SIGNS);
    bool const is_room = !has_any(value.text, SIGNS)
        && (place.separator == ','
            || (place.separator == ':' && m_text[value.begin - 1] == ' ')); // "ann@lamps.example, Room2B"
    return is_joined || is_plain || (is_mail && !is_room) || (is_behind_somebody && !(is_mail && is_room));
}

// "Sieben!Zwerge7": nothing else looks so.
static bool is_striking(std::string_view value)
{
    constexpr size_t SHORTEST = 7;
    constexpr size_t LONGEST = 16; // longer ones name something to programs
    if (value.size() < SHORTEST || std::ranges::none_of(value, text::is_ascii_upper))
        return false;
    bool const has_sign = has_any(value.substr(1, value.size() - 2), "!$&") && has_digit(value);
    return (has_sign || value.size() <= LONGEST) && looks_of(value) >= (has_sign ? Looks::MadeUp : Looks::Random);
}

// Whether one of the lines before speaks of signing in.
bool NamedSecrets::is_below_words_for_login(size_t line, size_t most_lines) const
{
    constexpr size_t LONGEST = 100;
    static constexpr std::string_view WORDS[] = {"login", "logs in", "anmeldung", "passwor", "passwör", "kennw",
        "zugang", "wifi", "wlan", " pw", "mot de passe", "contraseña", "wachtwoord", " ww ", "lösenord", "hasła",
        "hasło"};
    for (size_t i = 0; i < most_lines && line > 0; ++i) {
        size_t const end = line - 1;
        line = line_begin(m_text, end, LONGEST);
        if (end - line >= LONGEST)
            return false;
        if (text::contains_any(text::lower(m_text.substr(line, end - line)), WORDS))
            return true;
    }
    return false;
}

// "remember … for the wifi", "… <- password": in a line that speaks of signing in, and named as nothing else.
bool NamedSecrets::is_said_beside_login(size_t begin, size_t end) const
{
    constexpr size_t LONGEST_LINE = 100;
    bool const begins = begin == 0 || is_any(m_text[begin - 1], "\n :/\"'`");
    if (!begins || (!ends_part(m_text, end) && m_text[end] != ' '))
        return false;
    size_t const line = line_begin(m_text, begin, LONGEST_LINE);
    std::string_view const before = m_text.substr(line, begin - line);
    auto const words = text::alphanumeric_runs(before);
    bool const is_other = has_any(before, "<=") || (!words.empty() && is_of_no_login(words.back()));
    return !is_other && is_below_words_for_login(std::min(line_end(m_text, end, LONGEST_LINE) + 1, m_text.size()), 1);
}

// "ann:…", "icloud - ann - …", "staging: ann / …": nothing says what it is but the form and what stands there.
void NamedSecrets::read_mixed(size_t begin, size_t end)
{
    constexpr size_t LONGEST = 32;
    constexpr size_t LONGEST_LINE = 100;
    constexpr size_t MOST_WORDS = 6;
    while (begin > 0 && end - begin < LONGEST && !is_any(m_text[begin - 1], " \t\n:/|,\"'`<>()[]{}=")
        && glyph_before(m_text, begin).sign != ' ')
        --begin;
    while (end < m_text.size() && end - begin < LONGEST && !is_any(m_text[end], " \t\r\n,;:\"'`<>()[]{}=|/"))
        ++end;
    bool const is_in_path = begin > 1 && m_text[begin - 1] == '/' && m_text[begin - 2] != ' ';
    if (end - begin >= LONGEST || is_in_path)
        return;
    std::string_view const value = m_text.substr(begin, end - begin);
    if (is_striking(value) && is_said_beside_login(begin, end)) {
        m_cuts.push_back({begin, end, SECRET_MARK});
        return;
    }
    if (begin == 0 || !ends_line(m_text, end))
        return;
    Looks const looks = looks_of(value);
    bool const has_signs = has_any(value, SIGNS) || std::ranges::any_of(value, text::is_ascii_upper);
    if (looks < Looks::Coined || (looks > Looks::Coined && !has_signs))
        return;
    size_t const line = line_begin(m_text, begin, LONGEST_LINE);
    std::string_view const before = m_text.substr(line, begin - line);
    bool const is_said_at = text::contains(before, "]: "); // "Tim [09:42]: …"
    if (before.size() >= LONGEST_LINE || has_any(before, "(){}<>=;\"'\\$%&?") || (!is_said_at && has_any(before, "[]"))
        || text::contains_any(before, {"://", "::", "//"}))
        return;
    std::string_view const parted = text::trim_start_chars(before, " \t-*>#"); // without what begins an item of a list
    auto const words = text::alphanumeric_runs(parted);
    if (words.size() > MOST_WORDS || std::ranges::any_of(words, is_of_no_login))
        return;
    bool const is_slashed = text::trim_end(parted).ends_with('/')
        && (text::contains(parted, ": ")
            || (looks == Looks::Random && parted.ends_with(" / ")
                && std::ranges::count_if(value, text::is_ascii_letter_or_digit) > 5));
    bool const is_dashed = parted.ends_with(" - ") && parted.find(" - ") + 3 < parted.size();
    bool const is_named =
        !words.empty() && (parted.ends_with(':') ? words.size() == 1 : parted.ends_with(": ") && words.size() <= 3);
    bool const is_pair = text::ends_with_any(text::ascii_lower(parted), {" p: ", " p:"}); // "u: ann p: …"
    bool const is_parted = is_slashed || is_dashed || parted.ends_with("\u2013 ") || parted.ends_with(": ");
    bool const is_clear =
        looks > Looks::Coined && (is_slashed || is_dashed || is_pair || (looks == Looks::Random && is_named));
    bool const may_be_below = looks > Looks::Coined ? !text::contains(value, '.') || has_any(value, SIGNS)
                                                    : is_parted && !parted.ends_with(": ");
    if (is_clear || (may_be_below && is_below_words_for_login(line, 4)))
        m_cuts.push_back({begin, end, SECRET_MARK});
}

} // namespace vembra::rules
