#include "rules/named_secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"
#include "rules/made_up.h"
#include "rules/password_columns.h"
#include "rules/password_names.h"
#include "rules/shell_words.h"

#include <algorithm>
#include <unordered_map>

namespace vembra::rules {

namespace {
constexpr std::string_view MARK = "[SECRET_REDACTED]";
constexpr std::string_view QUOTED_MARK = "\"[SECRET_REDACTED]\"";
constexpr std::string_view CODE_MARK = "[REDACTED_CODE]";

enum class Kind : uint8_t {
    Password,
    Pass, // words that mean other things as well
    Secret, // of programs
    Key, // mostly something else
    Signature, // of an address
    Codes, // that open an account again, in groups
    Pin,
    Code, // and other words for what opens a door
    Login, // says who signs in, or where
};
// Where a word counts: also within others, or only as a whole one, which "db_pw" and "dbPw" have, too.
enum class Within : uint8_t { Words, Names };

struct Group {
    Kind kind;
    Within within;
    std::string_view words;
};
constexpr Group GROUPS[] = {
    {Kind::Password, Within::Names, "pw|pwd|psw|psk|mdp|ww|passw0rd|passw0rt|bindpw|rootpw|adminpw|dbpw|sshpw"},
    {Kind::Password, Within::Words,
        "wpa key|wpa2 key|wpa3 key|wifi key|wi-fi key|wlan key|network key|router key|wifi-key|netzwerkschlüssel|"
        "wlan-schlüssel|wifi-schlüssel|netwerksleutel"},
    {Kind::Pass, Within::Names, "pass|clave|parole|passe|storepass|keypass|destpass|srcpass|upw|opw|passin|passout"},
    {Kind::Secret, Within::Words,
        "secret|token|credential|apikey|api key|api-key|api_key|accesskey|access_key|access-key|access key|privatekey|"
        "private_key|private-key|private key|auth_key|auth-key|authkey|encryption_key|encryption-key|encryptionkey|"
        "signing_key|signing-key|signingkey|shared_key|sharedkey|shared-key|master_key|masterkey|master-key"},
    {Kind::Key, Within::Words, "key|schlüssel|sleutel|nyckel|klucz|klíč|ключ|密钥|密鑰|キー"},
    {Kind::Key, Within::Names, "clé|chiave|chave|auth|키"},
    {Kind::Signature, Within::Names, "sig|signature|session_key"},
    {Kind::Codes, Within::Words,
        "recovery key|recovery code|recovery-key|recovery-code|recovery_code|backup key|backup code|backup-code|rescue "
        "code|"
        "emergency code|emergency key|setup key|setup code|reset "
        "code|wiederherstellungscode|wiederherstellungsschlüssel|"
        "sicherungscode|notfallcode|einmalcode|authenticator key|secret key|codes de secours|code de secours|"
        "codes de récupération|código de recuperación|códigos de recuperación|códigos de recuperação|"
        "código de recuperação|códigos de respaldo|codici di recupero|codice di recupero|herstelsleutel|herstelcode|"
        "2fa secret|totp secret|otp secret|2fa key|totp key"},
    {Kind::Pin, Within::Names, "pin|puk|tan|otp|cvv|cvc|cvv2|cvc2|pin1|pin2|puk1|puk2"},
    {Kind::Pin, Within::Words,
        "pincode|pin-code|geheimzahl|暗証番号|验证码|驗證碼|校验码|动态码|取件码|提取码|認証コード|인증번호"},
    {Kind::Code, Within::Words, "code|kode|koodi|código|codigo|codice|コード|코드"},
    {Kind::Code, Within::Names,
        "kod|kodu|koden|kodunuz|код|коду|коды|קוד|unlock|alarm|lock|lockbox|toilet|safe|tresor|cofre|candado|cadeado|"
        "padlock|enter"},
    {Kind::Login, Within::Words,
        "login|log-in|wifi|wi-fi|wlan|router|zugangsdaten|anmeldedaten|identifiant|credenciales|credenziali|fritzbox|"
        "benutzer|username|user name|usuario|utente|gebruiker|brugernavn|användar|логин|用户名|账号|ユーザー|아이디|@"},
    {Kind::Login, Within::Names,
        "user|creds|admin|root|guest|gast|account|konto|server|vpn|nas|ftp|ssh|mail|email|gmail|e-mail|icloud|netflix|"
        "apple id"},
};

struct Word {
    std::string_view text;
    uint8_t group; // behind the last one for PASSWORD_NAMES
};
std::vector<Word> const& words()
{
    static std::vector<Word> const& all = *new std::vector<Word>([] {
        std::vector<Word> result;
        for (std::string_view const name : PASSWORD_NAMES)
            result.push_back({name, uint8_t(std::size(GROUPS))});
        for (uint8_t i = 0; i < std::size(GROUPS); ++i) {
            for (std::string_view const word : text::split(GROUPS[i].words, "|"))
                result.push_back({word, i});
        }
        return result;
    }());
    return all;
}

// Words that say of what stands behind them that it's the thing itself.
constexpr std::string_view IS[] = {"is", "ist", "lautet", "wäre", "sei", "est", "c'est", "es", "è", "é", "e", "er",
    "är", "on", "jest", "je", "это", "е", "є", "είναι", "adalah", "là", "は", "是", "为", "는", "은", "です", "was",
    "war", "var", "הוא", "it's"};
// The same between a secret and its name, which follows.
constexpr std::string_view AS[] = {"is", "as", "ist", "als", "est", "comme", "es", "como"};
// "the password of server01", "ein Passwort mit sha256"
constexpr std::string_view BEFORE_OTHERS[] = {"of", "for", "on", "in", "at", "by", "with", "from", "and", "or", "than",
    "like", "using", "via", "von", "für", "auf", "im", "am", "mit", "und", "oder", "als", "pour", "de", "du", "des",
    "avec", "et", "para", "do", "da", "con", "per", "di", "van", "voor", "met", "en", "to", "zu", "zum", "the", "a",
    "an", "der", "die", "das", "see", "page", "chapter"};
// Behind a name these tell what it opens: "password for the wifi: …"
constexpr std::string_view OF[] = {"of", "for", "to", "on", "von", "vom", "für", "fürs", "zu", "zum", "zur", "der",
    "ins", "pour", "de", "du", "del", "della", "al", "para", "per", "do", "da", "voor", "van", "till", "til", "na", "k",
    "ke", "för", "от", "для", "від", "до", "за", "ng", "în"};
// What holds sentences together: no phrase that somebody made up has them.
constexpr std::string_view IN_SENTENCES[] = {"the", "a", "an", "to", "of", "for", "is", "or", "and", "used", "with",
    "in", "your", "if", "not", "on", "at", "by", "from", "this", "that", "be", "it", "as", "are", "you", "we", "must",
    "can", "too", "very", "only", "when", "has", "will", "should", "may", "no", "any", "all", "which", "also", "see",
    "der", "die", "das", "ein", "eine", "und", "oder", "nicht", "zu", "für", "ist", "wird", "muss", "le", "la", "les",
    "et", "ou", "pour", "est", "el", "los", "y", "o", "para", "es", "per", "di", "il", "non"};
// "the password of the day"
constexpr std::string_view FOR_EVERYBODY[] = {"day", "tages", "jour", "giorno", "día"};
constexpr std::string_view ANSWERS[] = {"value", "default", "val", "wert", "content"};
// Inside of these, a text goes on as if they weren't there.
constexpr std::string_view ELEMENTS_IN_TEXT[] = {
    "b", "i", "u", "em", "tt", "strong", "code", "span", "font", "br", "br/", "p", "pre"};

enum WordKind : uint8_t { NONE = 0, SAYS_IS = 1, SAYS_OF = 2, IS_ANSWER = 4 };
uint8_t kind_of_word(std::string_view word)
{
    static auto const& kinds = *new std::unordered_map<std::string_view, uint8_t>([] {
        std::unordered_map<std::string_view, uint8_t> result;
        for (std::string_view const known : IS)
            result[known] |= SAYS_IS;
        for (std::string_view const known : OF)
            result[known] |= SAYS_OF;
        for (std::string_view const known : ANSWERS)
            result[known] |= IS_ANSWER;
        return result;
    }());
    constexpr size_t LONGEST = 12;
    auto const known = word.size() <= LONGEST ? kinds.find(text::lower(word)) : kinds.end();
    return known == kinds.end() ? uint8_t(NONE) : known->second;
}

bool is_letter(Glyph glyph)
{
    return glyph.sign == LETTER;
}
bool is_in_name(Glyph glyph)
{
    return glyph.sign == LETTER || glyph.sign == '_';
}
bool has_digit(std::string_view text)
{
    return std::ranges::any_of(text, text::is_ascii_digit);
}
bool has_letter(std::string_view text)
{
    return std::ranges::any_of(text, [](char c) { return text::is_ascii_letter(c) || uint8_t(c) >= 0x80; });
}
bool is_mark(std::string_view text)
{
    return text::starts_with_any(text, {"[REDACTED", "[SECRET", "[DLP_", "[[VB_"});
}
} // namespace

std::span<std::string_view const> names_of_secrets()
{
    static std::vector<std::string_view> const& names = *new std::vector<std::string_view>([] {
        std::vector<std::string_view> result;
        for (Word const& word : words())
            result.push_back(word.text);
        return result;
    }());
    return names;
}

// A word that names something, and the whole one that it's a part of.
struct NamedSecrets::Name {
    size_t begin;
    size_t end;
    size_t word_begin;
    size_t word_end;
    Kind kind;
    std::string_view suffix; // what the word goes on with, as in "password_hint"; endings like "passwords" don't count
    bool is_quoted;

    bool is_number() const { return kind == Kind::Pin || kind == Kind::Code; }
    bool is_key() const { return kind == Kind::Key || kind == Kind::Secret; }
};

struct NamedSecrets::Value {
    size_t begin;
    size_t end; // with quotation marks that are replaced as well
    std::string_view text; // without
    char quote; // '`' stands for marks that stay, '\\' for escaped ones; 0 is none

    bool is_quoted() const { return quote != 0 && quote != '`'; }
    Looks looks() const
    {
        if (!is_quoted() || !text::contains(text, '\\'))
            return looks_of(text::trim_chars(text, "\"'`"));
        return text::contains_any(text, {"\\x", "\\u"}) ? Looks::Other : looks_of(text::replace_all(text, "\\", ""));
    }
};

// What was passed on the way from the name to a value.
enum class Bond : uint8_t { Beside, Below, Told, Assigned };
struct NamedSecrets::Walk {
    Bond bond = Bond::Beside;
    size_t words = 0; // between them
    size_t breaks = 0; // of lines
    bool is_call = false;
    bool is_argument = false; // behind a quoted name, as in "define('DB_PASSWORD', '…')"
    bool is_tight = false; // "name=value"
    bool is_about = false; // "password for the wifi"
    bool is_set_off = false; // behind a colon, further right in the next line
    std::string_view last_word;
};

void NamedSecrets::read(size_t begin, size_t end, size_t index)
{
    if (begin < m_done)
        return;
    uint8_t const group = words()[index].group;
    Name name {
        .begin = begin, .end = end, .word_begin = begin, .word_end = end, .kind = Kind::Password, .is_quoted = false};
    if (group < std::size(GROUPS)) {
        name.kind = GROUPS[group].kind;
        if (GROUPS[group].within == Within::Names) {
            char const first = m_text[begin], last = m_text[end - 1];
            char const before = begin > 0 ? m_text[begin - 1] : ' ', behind = end < m_text.size() ? m_text[end] : ' ';
            bool const begins = !is_letter(glyph_before(m_text, begin))
                || (text::is_ascii_upper(first) && text::is_ascii_lower(before));
            bool const ends = !is_letter(glyph_at(m_text, end)) || text::is_ascii_digit(behind)
                || (text::is_ascii_upper(behind) && !text::is_ascii_upper(last));
            if (!begins || !ends)
                return;
        }
    }
    constexpr size_t LONGEST = 48;
    while (begin - name.word_begin < LONGEST) {
        Glyph const before = glyph_before(m_text, name.word_begin);
        bool const joins = (before.sign == '-' || before.sign == '.') && before.size == 1
            && is_letter(glyph_before(m_text, name.word_begin - 1));
        if (!is_in_name(before) && !joins)
            break;
        name.word_begin -= before.size;
    }
    bool const is_dense = glyph_before(m_text, end).sign == LETTER_WITHOUT_BLANKS;
    while (!is_dense && name.word_end - end < LONGEST) {
        Glyph const behind = glyph_at(m_text, name.word_end);
        bool const joins = (behind.sign == '-' || behind.sign == '.') && behind.size == 1
            && is_letter(glyph_at(m_text, name.word_end + 1));
        if (!is_in_name(behind) && !joins)
            break;
        name.word_end += behind.size;
    }
    if (text::contains(m_text.substr(name.word_begin, name.word_end - name.word_begin), "REDACTED"))
        return; // a mark
    // "passwords", "Passwortes", "jelszava", "salasanat", "password2"
    constexpr size_t LONGEST_ENDING = 3;
    name.suffix = m_text.substr(end, name.word_end - end);
    size_t ending = 0;
    while (ending < name.suffix.size()
        && (text::is_ascii_lower(name.suffix[ending]) || uint8_t(name.suffix[ending]) >= 0x80))
        ++ending;
    if (text::char_len(name.suffix.substr(0, ending)) <= LONGEST_ENDING)
        name.suffix.remove_prefix(ending);
    if (name.suffix.size() <= 2 && std::ranges::all_of(name.suffix, text::is_ascii_digit))
        name.suffix = {};

    char const before = name.word_begin > 0 ? m_text[name.word_begin - 1] : '\n';
    bool const is_selector = before == '#' && name.word_begin > 1; // page.fill('#password', …)
    name.is_quoted = is_any(is_selector ? m_text[name.word_begin - 2] : before, "\"'");
    if ((name.kind == Kind::Password || name.kind == Kind::Pass) && name.word_begin >= m_table_end
        && is_cell(name.word_begin, name.word_end)) {
        size_t const known = m_cuts.size();
        m_table_end = std::max(m_table_end, cut_password_columns(m_text, name.word_begin, m_cuts));
        if (m_cuts.size() > known)
            return;
    }
    if (before == '-' && take_option(name))
        return;
    if (name.is_number() || name.kind == Kind::Login) {
        // What has to do with characters and programs, not with doors
        static constexpr std::string_view TECHNICAL[] = {
            "en", "de", "uni", "op", "tz", "trans", "geo", "bar", "byte", "x", "v", "c", "pseudo", "short", "mini"};
        std::string const prefix = text::ascii_lower(m_text.substr(name.word_begin, begin - name.word_begin));
        bool const is_element =
            before == '<' || (before == '/' && name.word_begin > 1 && m_text[name.word_begin - 2] == '<');
        bool const is_in_letters = name.kind == Kind::Login && is_any(before, "/+")
            && text::is_ascii_letter_or_digit(m_text[name.word_begin - std::min<size_t>(name.word_begin, 2)]);
        bool const is_other = is_in_letters ? true
            : name.kind == Kind::Login
            ? (!name.suffix.empty()
                  || (group < std::size(GROUPS) && GROUPS[group].within == Within::Names && name.word_end != end))
                && m_text[begin] != '@'
            : text::ends_with_any(prefix, TECHNICAL) && prefix.size() < 7;
        if (is_element || is_other)
            return;
    }
    if (is_any(before, "?&#") && take_parameter(name))
        return;
    if (name.kind == Kind::Login)
        look_for_login(name);
    else if (name.kind == Kind::Codes)
        take_codes(name);
    else if (name.kind != Kind::Signature && !look_behind(name))
        look_before(name);
}

bool NamedSecrets::is_cell(size_t begin, size_t end) const
{
    while (begin > 0 && is_any(m_text[begin - 1], " \"*`_"))
        --begin;
    while (end < m_text.size() && is_any(m_text[end], " \"*`_"))
        ++end;
    return (begin == 0 || is_any(m_text[begin - 1], "\n|\t;,") || is_any(m_text[begin], " "))
        && (end == m_text.size() || is_any(m_text[end], "\r\n|\t;,") || is_any(m_text[end - 1], " "));
}

// Where a quoted text begins at `at`, also one that source text marks: r"", b'', @"", r#""#, and \" within another.
static size_t opening_quote(std::string_view text, size_t at)
{
    constexpr size_t LONGEST_MARK = 3;
    for (size_t i = at; i < text.size() && i <= at + LONGEST_MARK; ++i) {
        if (is_any(glyph_at(text, i).sign, "\"'`"))
            return i;
        if (!is_any(text[i], "rbufRBUF#\\@$"))
            break;
    }
    return text.npos;
}

NamedSecrets::Value NamedSecrets::quoted_at(size_t quote) const
{
    constexpr size_t LONGEST = 1000;
    Glyph const opening = glyph_at(m_text, quote);
    bool const is_escaped = quote > 0 && m_text[quote - 1] == '\\';
    size_t const begin = quote + opening.size;
    for (size_t end = begin; end < m_text.size() && end - begin < LONGEST;) {
        Glyph const glyph = glyph_at(m_text, end);
        if (is_any(glyph.sign, "\r\n"))
            break;
        if (glyph.sign == '\\' && end + 1 < m_text.size() && m_text[end + 1] != '\n') {
            if (is_escaped && m_text[end + 1] == m_text[quote])
                return {begin, end, m_text.substr(begin, end - begin), '\\'};
            end += 1 + glyph_at(m_text, end + 1).size;
            continue;
        }
        if (glyph.sign == opening.sign && (glyph.size == 1) == (opening.size == 1)) {
            std::string_view const inside = m_text.substr(begin, end - begin);
            if (opening.size == 1 && opening.sign != '`')
                return {quote, end + 1, inside, opening.sign};
            return {begin, end, inside, '`'};
        }
        end += glyph.size;
    }
    return {begin, begin, {}, 0};
}

// Behind a comma within a word the next setting may follow: "password=…,user=ann". Otherwise it's part of the value.
static bool goes_on(std::string_view text, size_t at)
{
    constexpr size_t LONGEST = 64;
    for (size_t end = at; end < text.size() && end < at + LONGEST; ++end) {
        if (text::is_ascii_space(text[end]))
            return end > at;
        if (!text::is_ascii_letter_or_digit(text[end]) && !is_any(text[end], "!#$%&*+?-_."))
            return false;
    }
    return at < text.size();
}

// An assigned value goes on until a blank; in sentences more signs end it.
NamedSecrets::Value NamedSecrets::value_at(size_t begin, bool is_assigned) const
{
    constexpr size_t LONGEST = 1000;
    size_t end = begin;
    bool const is_dense = glyph_at(m_text, end).sign == LETTER_WITHOUT_BLANKS;
    while (end < m_text.size() && end - begin < LONGEST) {
        Glyph const glyph = glyph_at(m_text, end);
        bool const is_sign = glyph.sign != LETTER && glyph.sign != LETTER_WITHOUT_BLANKS;
        if (is_assigned && end > begin && is_any(m_text[end], ";,") && goes_on(m_text, end + 1)) {
            ++end;
            continue;
        }
        if (is_any(glyph.sign, " \n\r\"<>,;|`") || (!is_assigned && is_any(glyph.sign, "'()[]{}:="))
            || (glyph.size > 1 && is_sign) || (!is_dense && glyph.sign == LETTER_WITHOUT_BLANKS)
            || (is_dense && !is_assigned && glyph.sign == LETTER && glyph.size == 1))
            break;
        if (glyph.sign == '&') { // "password=…&remember=1", "&nbsp;"
            constexpr size_t LONGEST_NAME = 32;
            size_t next = end + 1;
            while (next < m_text.size() && next < end + LONGEST_NAME
                && (text::is_ascii_letter_or_digit(m_text[next]) || is_any(m_text[next], "_#.")))
                ++next;
            if (next > end + 1 && next < m_text.size() && is_any(m_text[next], "=;"))
                break;
        }
        end += glyph.size;
    }
    // The end of a sentence or of a bracket isn't part of it.
    std::string_view value = m_text.substr(begin, end - begin);
    auto const closes_nothing = [&](char closing, char opening) {
        return value.ends_with(closing) && !text::contains(value, opening);
    };
    while (!value.empty()
        && (is_any(value.back(), ".:?'*") || closes_nothing(')', '(') || closes_nothing(']', '[')
            || closes_nothing('}', '{')))
        value.remove_suffix(1);
    return {begin, begin + value.size(), value, 0};
}

bool NamedSecrets::cut(Value const& value, std::string_view mark)
{
    if (mark == MARK && !has_digit(value.text) && text::contains_any(text::lower(value.text), PASSWORD_NAMES))
        return false; // "Wachtwoord" is what pages call it
    bool const is_quoted = value.quote == '"' || value.quote == '\'';
    m_cuts.push_back({value.begin, value.end, is_quoted && mark == MARK ? QUOTED_MARK : mark});
    m_done = value.end;
    return true;
}

bool NamedSecrets::ends_line(size_t at) const
{
    while (glyph_at(m_text, at).sign == ' ')
        at += glyph_at(m_text, at).size;
    return is_any(glyph_at(m_text, at).sign, "\n\r");
}

// Whether nothing follows that belongs to the same part of the sentence.
bool NamedSecrets::ends(size_t at) const
{
    if (is_any(glyph_at(m_text, at).sign, "\"'`"))
        return true;
    while (glyph_at(m_text, at).sign == ' ')
        at += glyph_at(m_text, at).size;
    return is_any(glyph_at(m_text, at).sign, "\n\r,;.!?:)]}/|-#<+&*")
        || glyph_at(m_text, at).sign == LETTER_WITHOUT_BLANKS;
}

// Source text names types and other values where settings and people write the password itself.
bool NamedSecrets::is_source_text(size_t begin, size_t end) const
{
    constexpr size_t REACH = 160;
    size_t const from = line_begin(m_text, begin, REACH);
    size_t const to = line_end(m_text, end, REACH);
    std::string_view const all = text::trim(m_text.substr(from, to - from));
    std::string_view const behind = text::trim(m_text.substr(end, to - end));
    return all.ends_with('{') || behind == ";" || text::starts_with_any(behind, {"(", "["})
        || text::contains_any(all,
            {"::", "()", ", None", "&&", "||", "==", "this.", "self.", "return ", "const ", "def ", "let ", "var ",
                " = new ", "*/", "/*", "=> "})
        || text::starts_with_any(all, {"//", "#include", "* ", "--", "import ", "function ", "if ", "for ", "my "});
}

// "password: >-" and the text in the next line: where that begins, or else `at`.
static size_t text_block(std::string_view text, size_t at)
{
    size_t next = at;
    while (next < text.size() && text[next] == ' ')
        ++next;
    if (next >= text.size() || !is_any(text[next], "|>"))
        return at;
    ++next;
    next += next < text.size() && is_any(text[next], "-+");
    size_t const begin = next + count_first(text.substr(next, 64), " \t\r\n");
    return begin < text.size() && text::contains(text.substr(next, begin - next), '\n') && text[begin - 1] == ' '
        ? begin
        : at;
}

bool NamedSecrets::look_behind(Name const& name)
{
    constexpr size_t MOST_STEPS = 24;
    constexpr size_t FARTHEST = 400;
    size_t const most_words = name.is_key() || name.is_number() ? 16 : 7;
    if (name.suffix.starts_with('.') && !text::contains(name.suffix, '_'))
        return false; // "password.txt", "token.length"
    Walk walk;
    bool is_far = false; // behind a comma
    size_t at = name.word_end;
    for (size_t step = 0; step < MOST_STEPS && at < m_text.size() && at - name.word_end < FARTHEST; ++step) {
        Glyph const glyph = glyph_at(m_text, at);
        char const before = m_text[at - 1];
        char const next = at + glyph.size < m_text.size() ? m_text[at + glyph.size] : '\n';
        bool const is_alone = is_any(next, " \t\r\n");
        switch (glyph.sign) {
        case ' ':
        case '\r':
            at += glyph.size;
            continue;
        case '\n':
            if (++walk.breaks > 2 || walk.words > (name.is_key() || name.is_number() ? 16 : 3)
                || (is_far && name.kind != Kind::Key))
                return false;
            walk.is_set_off = walk.bond == Bond::Assigned && m_text.substr(at + 1).starts_with("    ");
            walk.bond = Bond::Below;
            at += 1;
            continue;
        case ':':
        case '=': {
            bool const is_next_setting = walk.bond == Bond::Assigned || walk.breaks > 0
                || (glyph.sign == '=' && walk.words > 0 && before != ' ');
            if ((next == glyph.sign && glyph.size == 1) || next == '~' || is_next_setting)
                return false; // also "==" and "::"
            walk.bond = Bond::Assigned;
            walk.is_tight = glyph.sign == '=' && !is_alone && before != ' ';
            at += glyph.size + (next == '=' || next == '>');
            size_t const block = text_block(m_text, at);
            if (block > at) {
                size_t const end = line_end(m_text, block, FARTHEST);
                return name.kind == Kind::Password && cut({block, end, m_text.substr(block, end - block), 0}, MARK);
            }
            continue;
        }
        case '-':
            if (next == '>') {
                if (before != ' ')
                    return false; // a member, in C
                walk.bond = Bond::Assigned;
                at += 2;
                continue;
            }
            if (is_any(next, "-+"))
                return false;
            if (!is_alone && glyph.size == 1)
                break;
            at += glyph.size;
            continue;
        case '/':
        case '|':
        case '}':
        case ']':
        case ')':
        case '_':
            at += glyph.size;
            continue;
        case '#':
            if (before == '&')
                return false;
            at += glyph.size;
            continue;
        case '[':
        case '^':
        case '+':
            if (is_mark(m_text.substr(at)))
                return true; // it's gone already
            if (glyph.size == 1)
                return false;
            at += glyph.size;
            continue;
        case '*': { // "**Password**: …", but not "Password: ****"
            size_t const end = at + count_first(m_text.substr(at, 4), "*");
            if (end - at > 2 || (is_alone && walk.words > 0))
                return false;
            at = end;
            continue;
        }
        case '{':
            if (is_any(next, "{}") || walk.bond == Bond::Assigned)
                return false;
            at += 1;
            continue;
        case '>':
            if (walk.words == 0 || name.is_quoted)
                walk.bond = Bond::Assigned;
            at += 1;
            continue;
        case '<': {
            constexpr size_t LONGEST = 200;
            size_t const end = m_text.substr(0, std::min(m_text.size(), at + LONGEST)).find_first_of(">\n", at);
            if (end == m_text.npos || m_text[end] == '\n')
                return false;
            std::string const tag = text::ascii_lower(m_text.substr(at + 1, end - at - 1));
            std::string_view const element = std::string_view(tag).substr(0, tag.find(' '));
            if (is_one_of(element, {"value", "string"}))
                walk.bond = Bond::Assigned;
            else if (is_one_of(element, {"td", "dd"}))
                walk.bond = Bond::Told;
            else if (!tag.starts_with('/') && !is_one_of(element, ELEMENTS_IN_TEXT))
                return false; // "password=<your password>"
            at = end + 1;
            continue;
        }
        case '(': {
            if (at == name.word_end) { // "set_password("…")"
                walk.is_call = true;
                walk.bond = Bond::Told;
                at += glyph.size;
                continue;
            }
            constexpr size_t LONGEST = 60;
            size_t end = at + glyph.size;
            while (end < m_text.size() && end - at < LONGEST && !is_any(glyph_at(m_text, end).sign, ")\n"))
                end += glyph_at(m_text, end).size;
            if (glyph_at(m_text, end).sign != ')')
                return false;
            Value const inside = value_at(at + glyph.size, false);
            if (inside.end == end && walk.words == 0 && !name.is_number() && looks_of(inside.text) > Looks::Word
                && judge(name, {.bond = Bond::Told}, inside))
                return true;
            at = end + glyph_at(m_text, end).size;
            continue;
        }
        case ',':
            at += glyph.size;
            if (name.is_quoted || walk.is_call) { // "("Password", "…")"
                walk.bond = std::max(walk.bond, Bond::Told);
                walk.is_argument = true;
                if (opening_quote(m_text, at + (next == ' ')) == m_text.npos)
                    return false;
            } else
                is_far = true;
            continue;
        case ';':
        case '.':
        case '?':
            return false;
        case '!':
            if (next == '=' || is_alone || glyph.size > 1)
                return false;
            break;
        case '\\':
            if (!is_any(next, "\"'"))
                return false;
            break;
        default:
            break;
        }
        char const sign = glyph.sign == '\\' ? next : glyph.sign;
        if (glyph.sign == '\'' && next == 's' && at == name.word_end) { // "the password's …"
            walk.bond = Bond::Told;
            at += glyph.size + 1;
            continue;
        }
        if (is_any(sign, "\"'`") && !is_any(glyph_before(m_text, at).sign, " \n([{,:=>/-")) { // it closes
            at += glyph.size + (glyph.sign == '\\');
            continue;
        }
        if (size_t const quote = opening_quote(m_text, at); quote != m_text.npos) {
            Value const value = quoted_at(quote);
            if (value.quote == 0) { // it's never closed
                at = value.begin;
                continue;
            }
            if (is_one_of(text::ascii_lower(value.text.substr(0, 16)), ANSWERS) && m_text.substr(value.end, 1) == ":") {
                walk = {}; // {"name": "token", "value": "…"}
                at = value.end;
                continue;
            }
            if (is_mark(value.text))
                return true;
            bool const is_between = !value.text.empty() && is_any(value.text[0], ",;)+. "); // two quoted texts
            if (!is_between && judge(name, walk, value))
                return true;
            if (walk.bond == Bond::Assigned || walk.is_call || name.is_quoted)
                return false;
            ++walk.words;
            at = value.end + (value.is_quoted() ? 0 : glyph_at(m_text, value.end).size);
            continue;
        }
        if (walk.is_call)
            return false;
        Value const value = value_at(at, walk.bond == Bond::Assigned);
        if (value.end == at) {
            at += std::max<size_t>(glyph.size, 1);
            continue;
        }
        if (value.text.size() == name.end - name.begin
            && text::equals_ignoring_ascii_case(value.text, m_text.substr(name.begin, value.text.size())))
            return false; // it's told again, from there
        uint8_t const kind = kind_of_word(value.text);
        std::string_view const behind = text::trim_start_chars(m_text.substr(value.end, 4), " ");
        bool const is_first = walk.words == 0;
        if ((kind & SAYS_IS) && walk.bond < Bond::Told) {
            walk.bond = Bond::Told;
            at = value.end;
            continue;
        }
        if ((kind & IS_ANSWER) && is_any(behind.empty() ? '\n' : behind[0], ":=")) {
            walk = {};
            at = value.end;
            continue;
        }
        if (value.text.size() == 1 && text::is_ascii_digit(value.text[0]) && is_first && walk.bond == Bond::Beside
            && !name.is_number()) {
            at = value.end; // "password 7 …", as routers say it
            continue;
        }
        constexpr size_t BEHIND_COMMA = 4; // counts as so many words
        Walk const far {.bond = walk.breaks > 0 ? Bond::Below : Bond::Beside,
            .words = walk.words + BEHIND_COMMA,
            .breaks = walk.breaks,
            .last_word = walk.last_word};
        if (judge(name, is_far ? far : walk, value))
            return true;
        if (walk.bond == Bond::Below
            || (walk.bond == Bond::Assigned && (is_far || m_text.substr(value.end).starts_with('('))))
            return false;
        if (walk.bond == Bond::Told)
            walk.bond = Bond::Beside;
        if (walk.bond == Bond::Assigned && is_first && behind.starts_with('=')) { // "password: str = …"
            walk = {};
            at = value.end;
            continue;
        }
        if (walk.bond == Bond::Assigned && (walk.words > 3 || glyph_at(m_text, value.end).sign != ' '))
            return false;
        if (walk.bond == Bond::Assigned)
            walk.bond = Bond::Beside;
        walk.is_about |= is_first && (kind & SAYS_OF);
        if (++walk.words > most_words)
            return false;
        walk.last_word = value.text;
        at = value.end;
    }
    return false;
}

namespace {
struct Number {
    size_t end;
    size_t digits;
    bool has_sign; // "4711#", which is what one types at a door
};

// "748 213", "4711#", "34-12-78"
Number number_at(std::string_view text, size_t begin)
{
    constexpr size_t MOST = 12;
    Number number {begin, 0, false};
    size_t at = begin;
    size_t group = 0;
    size_t groups = 0;
    while (at < text.size() && number.digits < MOST) {
        if (text::is_ascii_digit(text[at])) {
            groups += group == 0;
            ++group;
            ++number.digits;
            number.end = ++at;
            continue;
        }
        auto const is_digit = [&](size_t i) { return i < text.size() && text::is_ascii_digit(text[i]); };
        bool const joins = (text[at] == ' ' && group >= 3 && is_digit(at + 1) && is_digit(at + 2) && is_digit(at + 3))
            || (text[at] == '-' && group > 0 && is_digit(at + 1));
        if (!joins)
            break;
        group = 0;
        ++at;
    }
    if (number.digits > 0 && number.end < text.size() && is_any(text[number.end], "#*")) {
        number.has_sign = true;
        ++number.end;
    }
    return number;
}
} // namespace

// Numbers and the like that open something once, or a door every day.
bool NamedSecrets::judge_number(Name const& name, Walk const& walk, Value const& value)
{
    // Codes that everybody may know.
    static constexpr std::string_view PUBLIC[] = {"exit", "error", "area", "zip", "postal", "post", "country", "order",
        "article", "artikel", "product", "produto", "producto", "promo", "discount", "status", "return", "fare", "stop",
        "bar", "qr", "source", "key", "char", "color", "colour", "dress", "postleit", "vor", "länder", "fehler",
        "rabatt", "gutschein", "errore", "erreur", "buku", "type", "op", "http", "response", "result", "reason", "scan",
        "machine", "language", "byte", "event"};
    if (!name.suffix.empty() || !has_digit(value.text))
        return false;
    size_t const begin = value.begin + (value.quote == '"' || value.quote == '\'');
    Number const number = number_at(m_text, begin);
    char const next = number.end < m_text.size() ? m_text[number.end] : '\n';
    char const second = number.end + 1 < m_text.size() ? m_text[number.end + 1] : '\n';
    bool const goes_on = is_any(next, ".,-:%/") && text::is_ascii_letter_or_digit(second);
    bool const is_number = number.digits >= 3 && number.digits <= 8 && !is_in_name(glyph_at(m_text, number.end))
        && !goes_on && !is_any(next, "%$");
    bool const is_joined = text::contains(m_text.substr(begin, number.end - begin), '-');
    bool const is_said = walk.bond == Bond::Told || walk.bond == Bond::Assigned || walk.bond == Bond::Below;
    if (walk.breaks > 0 && !ends_line(is_number ? number.end : value.end))
        return false;

    if (name.kind == Kind::Pin) {
        bool const is_card = text::ascii_lower(m_text[name.begin]) == 'c'; // "CVV 739"
        bool const is_capital = !text::is_ascii_lower(m_text[name.begin]);
        bool const follows = is_said || (walk.words == 0 && is_capital);
        return is_number && (number.digits > 3 || is_card) && (ends(number.end) || follows)
            && cut({begin, number.end, m_text.substr(begin, number.end - begin), '`'}, CODE_MARK);
    }

    size_t before = name.word_begin;
    while (before > 0 && glyph_before(m_text, before).sign == ' ')
        before -= glyph_before(m_text, before).size;
    size_t first = before;
    while (first > 0 && before - first < 24 && is_letter(glyph_before(m_text, first)))
        first -= glyph_before(m_text, first).size;
    std::string const word_before = text::lower(m_text.substr(first, before - first));
    std::string const prefix = text::lower(m_text.substr(name.word_begin, name.begin - name.word_begin));
    bool const is_identifier = text::contains(prefix, '_') || has_digit(prefix);
    if (is_identifier && (walk.bond != Bond::Assigned || is_source_text(name.begin, value.end)))
        return false;
    if (is_one_of(word_before, PUBLIC) || text::contains_any(prefix, PUBLIC)
        || is_one_of(text::lower(walk.last_word), PUBLIC))
        return false;
    bool const is_qualified = !word_before.empty() || !prefix.empty() || walk.words > 0;
    if (text::ascii_lower(m_text[name.begin]) == 'e' && (walk.words > 0 || !is_number))
        return false; // "enter 4711"
    if (is_number) {
        static constexpr std::string_view GOES_ON[] = {
            "to", "then", "and", "zum", "zur", "und", "pour", "et", "para", "y", "per", "e"};
        size_t behind = number.end;
        while (glyph_at(m_text, behind).sign == ' ')
            behind += glyph_at(m_text, behind).size;
        bool const is_end =
            ends(number.end) || number.has_sign || is_one_of(text::lower(value_at(behind, false).text), GOES_ON);
        bool const is_year = number.digits == 4 && is_any(m_text[begin], "12") && is_any(m_text[begin + 1], "90");
        bool const is_long = number.digits >= 6 || number.has_sign || is_joined;
        bool const is_clear = is_said ? is_qualified || is_long
                                      : walk.words <= 3 && !is_year
                && (walk.words == 0 || !is_one_of(text::lower(walk.last_word), BEFORE_OTHERS));
        return is_end && is_clear && (number.digits >= 4 || number.has_sign)
            && cut({begin, number.end, m_text.substr(begin, number.end - begin), '`'}, CODE_MARK);
    }
    // "K7M2Q9", "gul-ko-7", but not "WINTER20" and "E4711"
    Looks const looks = value.looks();
    size_t changes = 0;
    for (size_t i = 1; i < value.text.size(); ++i)
        changes += text::is_ascii_digit(value.text[i]) != text::is_ascii_digit(value.text[i - 1]);
    constexpr size_t LONGEST = 16;
    bool const is_mixed = looks >= Looks::Coined && has_digit(value.text) && has_letter(value.text)
        && (changes > 1 || text::contains(value.text, '-'));
    return is_mixed && value.text.size() <= LONGEST && ends(value.end) && walk.words == 0
        && value.text.find_first_of("/+.=") == value.text.npos && cut(value, CODE_MARK);
}

// "Passphrase: correct horse battery staple", "Password is Summer Rain 9"
bool NamedSecrets::judge_phrase(Name const& name, Walk const& walk, Value const& value)
{
    constexpr size_t MOST_WORDS = 10;
    constexpr size_t LONGEST = 200;
    bool const is_phrase =
        text::ends_with_ignoring_ascii_case(m_text.substr(name.begin, name.end - name.begin), "phrase");
    size_t const end = line_end(m_text, value.begin, LONGEST);
    if (end - value.begin == LONGEST)
        return false;
    std::string_view const rest = text::trim_end_chars(m_text.substr(value.begin, end - value.begin), " \t.");
    auto const words = text::words(rest);
    if (words.size() < 2 || words.size() > MOST_WORDS || has_any(rest, ",;:.()<>\"=|")
        || looks_of(words[0]) == Looks::Other || text::contains_any(text::lower(rest), PASSWORD_NAMES))
        return false;
    auto const is_in_sentences = [](std::string_view word) { return is_one_of(text::lower(word), IN_SENTENCES); };
    auto const is_capital = [](std::string_view word) { return text::is_ascii_upper(word[0]); };
    size_t const capitals = size_t(std::ranges::count_if(words, is_capital));
    bool const fits = walk.bond == Bond::Assigned ? walk.words == 0 || walk.is_about
        : is_phrase                               ? words.size() >= 4
                    : has_digit(words.back()) && capitals > 1 && capitals + 1 >= words.size();
    return fits && name.suffix.empty() && std::ranges::none_of(words, is_in_sentences)
        && !is_source_text(name.begin, value.end) && cut({value.begin, value.begin + rest.size(), rest, 0}, MARK);
}

// Keys and tokens of programs come out of a dice, or at least have letters and digits.
bool NamedSecrets::judge_key(Name const& name, Walk const& walk, Value const& value)
{
    static constexpr std::string_view NO_SECRETS[] = {
        "pub", "host", "cache", "sort", "primary", "foreign", "idempot", "finger", "ssh"};
    constexpr std::string_view LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=_-";
    constexpr size_t SHORTEST_KEY = 20;
    constexpr size_t SHORTEST_BASE32 = 16; // for codes that change every minute
    constexpr size_t SHORTEST_SECRET = 8;
    if (!has_digit(value.text) || (walk.is_argument && !is_last_argument(value)))
        return false;
    size_t const near = name.word_begin - std::min<size_t>(name.word_begin, 12);
    if (text::contains_any(text::ascii_lower(m_text.substr(near, name.word_end - near)), NO_SECRETS))
        return false;
    std::string_view const bare = value.text.substr(value.text.starts_with("base64:") ? 7 : 0);
    bool const is_base32 = bare.size() >= SHORTEST_BASE32
        && std::ranges::all_of(bare, [](char c) { return text::is_ascii_upper(c) || (c >= '2' && c <= '7'); });
    bool const is_key = is_base32
        || (bare.size() >= SHORTEST_KEY && is_random_key(bare) && bare.find_first_not_of(LETTERS) == bare.npos);
    Looks const looks = value.looks();
    if (name.kind == Kind::Key) {
        bool const is_strong = walk.bond == Bond::Assigned && looks == Looks::Random && !value.is_quoted()
            && !is_source_text(name.begin, value.end);
        return (is_strong || (is_key && (walk.bond != Bond::Beside || walk.is_call))) && cut(value, MARK);
    }
    bool const is_mixed = has_digit(value.text) && has_letter(value.text) && value.text.size() >= SHORTEST_SECRET;
    bool const is_clear = walk.words == 0
        && ((walk.bond == Bond::Assigned && looks >= Looks::Coined)
            || (walk.bond == Bond::Told && looks >= Looks::MadeUp));
    if (!is_key && !(is_mixed && is_clear))
        return false;
    return (is_key || value.is_quoted() || looks == Looks::Random || !is_source_text(name.begin, value.end))
        && cut(value, MARK);
}

bool NamedSecrets::is_last_argument(Value const& value) const
{
    return m_text.substr(text::trim_start(m_text.substr(value.end, 2)).data() - m_text.data()).starts_with(')')
        || value.end == m_text.size() || m_text[value.end] == '\n';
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

bool NamedSecrets::judge(Name const& name, Walk const& walk, Value const& value)
{
    constexpr size_t SHORTEST_QUOTED = 6;
    bool const is_in_source =
        value.quote == 0 && (m_text.substr(value.end).starts_with('(') || text::contains(value.text, '\\'));
    if (value.text.empty() || is_mark(value.text) || is_in_source)
        return false;
    if (name.is_number())
        return judge_number(name, walk, value);
    bool const is_plain =
        walk.bond == Bond::Beside && walk.words > 0 && std::ranges::all_of(value.text, text::is_ascii_letter);
    if (is_plain || (walk.breaks > 0 && (!ends_line(value.end) || text::contains(value.text, ' '))))
        return false;
    Looks const looks = value.looks();
    if (value.is_quoted() && walk.bond == Bond::Assigned && walk.words == 0 && name.kind != Kind::Key) {
        // "password_hint", "expiredToken": what programs say of them
        bool const is_message = text::words(value.text).size() > 3 && name.kind == Kind::Secret;
        bool const is_other = name.suffix.empty()
            ? text::starts_with_any(value.text, {"$", "{", "<", "%", "/"}) && looks == Looks::Other
            : looks <= Looks::Word;
        return value.text.size() >= SHORTEST_QUOTED && !is_message && !is_other && cut(value, MARK);
    }
    if (name.is_key())
        return judge_key(name, walk, value);

    // A password
    if (name.kind == Kind::Pass && text::is_ascii_upper(m_text[name.end - 1]) && !walk.is_tight)
        return false; // "PASS: test_login"
    if (!name.suffix.empty() && (walk.bond != Bond::Assigned || walk.words > 0))
        return false;
    if (walk.bond == Bond::Below && looks == Looks::Coined && !has_digit(value.text))
        return false;
    bool const is_named = name.kind == Kind::Password && name.suffix.empty();
    // "define('DB_PASSWORD', 'kingfisher')", but no list of names
    if (looks == Looks::Word && value.quote != 0 && walk.bond >= Bond::Told && is_named && !walk.is_call
        && (!walk.is_argument || is_last_argument(value)))
        return value.text.size() >= SHORTEST_QUOTED && cut(value, MARK);
    if (walk.bond >= Bond::Told && !walk.is_tight && value.quote == 0 && looks <= Looks::Coined
        && judge_phrase(name, walk, value))
        return true;
    Looks needed = Looks::Coined;
    if (walk.bond == Bond::Assigned && is_named
        && (walk.words == 0 || (walk.is_about && !is_one_of(text::lower(walk.last_word), FOR_EVERYBODY))))
        needed = Looks::Word;
    else if (walk.is_set_off
        || (walk.bond == Bond::Beside && walk.words == 0 && ends_line(value.end) && is_below_login(name)))
        needed = Looks::Word;
    else if (walk.bond == Bond::Beside && (walk.words > 0 || name.kind == Kind::Pass))
        needed = Looks::MadeUp;
    if (looks == Looks::Coined && needed == Looks::MadeUp && walk.words <= 5) { // "skolnik123"
        size_t const letters = value.text.find_last_not_of("0123456789") + 1;
        if (value.text.size() - letters >= 3 && text::is_ascii_lower(value.text[0]))
            needed = Looks::Coined;
    }
    bool const is_identifier = text::contains(m_text.substr(name.word_begin, name.word_end - name.word_begin), '_');
    if (walk.words > 5 || (is_identifier && walk.bond == Bond::Beside))
        needed = Looks::Random;
    if (looks < needed
        || (looks == Looks::Coined && walk.bond == Bond::Beside
            && is_one_of(text::lower(walk.last_word), BEFORE_OTHERS)))
        return false;
    if (walk.words > 0 && walk.bond == Bond::Beside && looks < Looks::Random && !ends(value.end))
        return false;
    if (value.quote == 0 && looks <= Looks::Coined
        && ((!walk.is_tight && !ends(value.end)) || is_source_text(name.begin, value.end)))
        return false;
    // Nobody knows whether the dot behind it is the sentence's.
    size_t const dot = value.end;
    bool const has_dot =
        walk.bond == Bond::Told && value.quote == 0 && m_text.substr(dot).starts_with('.') && ends_line(dot + 1);
    return cut({value.begin, dot + has_dot, value.text, value.quote}, MARK);
}

// "… is the password", "use … as password", "… is your code"
bool NamedSecrets::look_before(Name const& name)
{
    constexpr size_t MOST_WORDS = 6;
    constexpr size_t LONGEST = 64;
    if (name.is_key() || name.kind == Kind::Pass || !name.suffix.empty())
        return false;
    size_t end = name.word_begin;
    bool is_told = false;
    for (size_t words = 0; words < MOST_WORDS; ++words) {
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
            return has_digit(word) && looks_of(word) >= Looks::Coined && cut({begin, end, word, 0}, MARK);
        if (begin > 4 && m_text[begin - 1] == ' ' && number_at(m_text, begin - 4).end == end) // "729 184"
            begin -= 4;
        Number const number = number_at(m_text, begin);
        bool const is_sent = word.size() > 3 && word[1] == '-' && number_at(m_text, begin + 2).end == end; // "G-718204"
        return ((number.end == end && number.digits >= 4) || is_sent)
            && cut({begin, end, m_text.substr(begin, end - begin), 0}, CODE_MARK);
    }
    return false;
}

// Codes that open an account again stand in groups, one after the other or in a list.
bool NamedSecrets::take_codes(Name const& name)
{
    constexpr size_t FARTHEST = 200;
    constexpr size_t MOST_BREAKS = 4;
    size_t at = name.word_end;
    size_t begin = 0, end = 0;
    size_t groups = 0, mixed = 0, numbers = 0;
    size_t width = 0; // of the first
    size_t breaks = 0;
    while (at < m_text.size() && (groups > 0 || at - name.word_end < FARTHEST) && groups < 100) {
        Glyph const glyph = glyph_at(m_text, at);
        if (glyph.sign == '\n' && groups == 0 && ++breaks > MOST_BREAKS)
            break;
        if (glyph.sign != LETTER) {
            if (groups > 0 && !is_any(glyph.sign, " -,;\n\r*"))
                break;
            at += glyph.size;
            continue;
        }
        size_t next = at;
        size_t shortest = 100, longest = 0, part = 0, parts = 1;
        for (; next < m_text.size()
             && (text::is_ascii_letter_or_digit(m_text[next]) || (m_text[next] == '-' && part > 0));
             ++next) {
            if (m_text[next] == '-') {
                shortest = std::min(shortest, part);
                part = 0;
                ++parts;
            } else
                longest = std::max(longest, ++part);
        }
        if (next == at) { // a letter beyond ASCII
            if (groups > 0)
                break;
            at += glyph.size;
            continue;
        }
        std::string_view const word = m_text.substr(at, next - at);
        bool const ends_word =
            next >= m_text.size() || (!is_in_name(glyph_at(m_text, next)) && !is_any(m_text[next], "@/:"));
        bool const is_counter =
            word.size() <= 2 && has_digit(word) && next < m_text.size() && is_any(m_text[next], ".)");
        if (is_counter) {
            at = next + 1;
            continue;
        }
        size_t const digits = size_t(std::ranges::count_if(word, text::is_ascii_digit));
        bool const has_both = digits > 0 && digits + parts - 1 < word.size();
        bool const changes = digits == 0 && word.size() <= 10
            && std::ranges::any_of(word.substr(1), text::is_ascii_upper)
            && std::ranges::any_of(word, text::is_ascii_lower);
        bool const is_group = ends_word && longest >= 4 && longest <= 10
            && (has_both || changes || (digits > 0 && (groups > 0 || looks_of(word) != Looks::Other))
                || (groups > 0 && word.size() == width));
        if (!is_group) {
            if (groups > 0)
                break;
            at = std::max(next, at + glyph.size);
            continue;
        }
        if (groups == 0) {
            size_t const line = line_begin(m_text, at, 16);
            if (breaks > 0 && std::ranges::any_of(m_text.substr(line, at - line), text::is_ascii_letter))
                break;
            begin = at;
            width = word.size();
        }
        groups += parts;
        mixed += (has_both || changes) * parts;
        numbers += (digits > 0 && !has_both) * parts;
        end = at = next;
    }
    if (groups > 1 && (mixed * 2 >= groups || numbers * 2 >= groups))
        return cut({begin, end, m_text.substr(begin, end - begin), 0}, MARK);
    Name secret = name;
    secret.kind = Kind::Secret;
    return look_behind(secret);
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
    if (is_in_name(glyph_before(m_text, begin)) || glyph_before(m_text, begin).sign == '-')
        return false;
    bool const takes_secret = name.kind == Kind::Password || name.kind == Kind::Pass || name.kind == Kind::Secret;
    if (!name.suffix.empty() || !takes_secret)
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
    bool const is_plain_token = name.kind == Kind::Secret && option.find_first_of("-_") == option.npos;
    size_t const shortest = is_plain_token ? SHORTEST_TOKEN : SHORTEST;
    if (value.size() >= shortest && !text::starts_with_any(value, ELSEWHERE) && !is_one_of(value, IN_MANUALS)
        && !is_mark(value) && (blanks < 2 || has_digit(value))) {
        m_cuts.push_back({at, end, "[REDACTED]"});
        m_done = end;
    }
    return true;
}

// "?token=…", "&password=…"
bool NamedSecrets::take_parameter(Name const& name)
{
    bool const is_whole = name.word_begin == name.begin && name.word_end == name.end;
    bool const is_secret = name.kind == Kind::Password || name.kind == Kind::Pass || name.kind == Kind::Signature
        || (name.kind == Kind::Secret && text::ascii_lower(m_text[name.begin]) != 'c') // "X-Amz-Credential" says who
        || (name.is_number() && is_whole);
    if (m_text.substr(name.word_end, 1) != "=" || name.word_end != name.end || !is_secret)
        return false;
    size_t const begin = name.word_end + 1;
    size_t end = begin;
    while (end < m_text.size() && !is_any(m_text[end], "&# \t\r\n\"'`<>"))
        ++end;
    if (end > begin && !is_mark(m_text.substr(begin))
        && !text::starts_with_any(m_text.substr(begin), {"${", "{", "..."})) {
        m_cuts.push_back({begin, end, "[REDACTED]"});
        m_done = end;
    }
    return true;
}

// Who signs in is named, and what follows could be the password.
bool NamedSecrets::look_for_login(Name const& name)
{
    constexpr size_t MOST_STEPS = 24;
    constexpr size_t MOST_WORDS = 8;
    static constexpr std::string_view LOGINS[] = {
        "login", "log-in", "creds", "zugangsdaten", "anmeldedaten", "identifiant", "credenciales", "credenziali"};
    static constexpr std::string_view NETWORKS[] = {"wifi", "wi-fi", "wlan"};
    bool const is_mail = m_text[name.begin] == '@';
    std::string_view const host = m_text.substr(name.end, name.word_end - name.end);
    if (is_mail && (name.word_begin == name.begin || !text::contains(host, '.') || !text::is_ascii_lower(host.back())))
        return false;
    std::string const written = text::lower(m_text.substr(name.begin, name.end - name.begin));
    bool const is_login = is_one_of(written, LOGINS);
    size_t at = name.word_end;
    size_t words = 0;
    char separator = 0; // the last one
    bool is_call = false;
    bool is_below = false;
    for (size_t step = 0; step < MOST_STEPS && at < m_text.size(); ++step) {
        Glyph const glyph = glyph_at(m_text, at);
        char const next = at + glyph.size < m_text.size() ? m_text[at + glyph.size] : '\n';
        switch (glyph.sign) {
        case ' ':
        case '\r':
            at += glyph.size;
            continue;
        case '\n':
            if (is_below || words > 3 || is_call || (words == 0 && !is_mail))
                return false;
            is_below = true;
            at += 1;
            continue;
        case '(':
            is_call |= at == name.word_end;
            at += glyph.size;
            continue;
        case ':':
        case '/':
        case '|':
        case ',':
            separator = glyph.sign;
            at += glyph.size;
            continue;
        case '-':
            if (glyph.size == 1 && !is_any(next, " \t"))
                return false; // an option
            separator = '-';
            at += glyph.size;
            continue;
        case '=':
        case '.':
        case ';':
        case '?':
        case '<':
        case '{':
        case '[': // also a mark
            return false;
        default:
            break;
        }
        if (is_any(glyph.sign, "\"'") && is_in_name(glyph_before(m_text, at))) {
            at += glyph.size;
            continue;
        }
        size_t const quote = opening_quote(m_text, at);
        Value value = quote != m_text.npos ? quoted_at(quote) : value_at(at, true);
        if (size_t const comma = value.text.find_first_of(",;"); value.quote == 0 && comma != value.text.npos) {
            value.text = value.text.substr(0, comma);
            value.end = at + comma;
        }
        if (value.end <= at) {
            at += std::max<size_t>(glyph.size, 1);
            continue;
        }
        size_t const part = value.quote == 0 ? value.text.find_first_of("/:=") : value.text.npos;
        if (part != value.text.npos && part > 0 && value.text.find_first_of("/:", part + 1) == value.text.npos
            && value.text[part] != '=') {
            at += part; // "ann/…"
            ++words;
            continue;
        }
        if (part != value.text.npos || text::contains(value.text, ' '))
            return false;
        Looks const looks = value.looks();
        bool const is_line = ends_line(value.end);
        bool const is_behind_somebody = (words > 0 && (separator || is_login || is_below)) || is_mail
            || (words == 0 && !separator && value.text.find_first_of("!#$%&*+?^~") != value.text.npos);
        bool const is_enough = looks == Looks::Random ? ends(value.end)
            : looks == Looks::MadeUp                  ? is_line && is_behind_somebody
            : looks == Looks::Coined ? is_line && !is_below && is_any(separator ? separator : ' ', "/-|")
                && has_digit(value.text) && ((is_login && words > 0) || is_mail) && has_letter(value.text)
                                     : looks == Looks::Word && is_line && separator == '/' && words > 0
                && is_one_of(written, NETWORKS) && value.text.size() >= 8;
        if (is_enough && (!is_below || is_line) && (is_call || !is_source_text(name.begin, value.end)))
            return cut(value, MARK);
        if (is_below || ++words > MOST_WORDS)
            return false;
        at = value.end;
    }
    return false;
}

// "ann:…", "icloud - ann - …", "staging: ann / …": nothing says what it is but the form and what stands there.
void NamedSecrets::read_mixed(size_t begin, size_t end)
{
    static constexpr std::string_view NO_LOGINS[] = {"id", "ref", "sha", "sha256", "fingerprint", "donations", "btc",
        "eth", "wallet", "commit", "model", "modell", "serial", "version", "build", "hash", "part", "sn", "type", "typ",
        "art", "isbn", "imei", "mac", "uuid", "key", "rev", "tag", "nr", "no", "video", "http", "https"};
    constexpr size_t LONGEST = 32;
    constexpr size_t LONGEST_LINE = 100;
    while (begin > 0 && end - begin < LONGEST && !is_any(m_text[begin - 1], " \t\n:/|,\"'`<>()[]{}="))
        --begin;
    while (end < m_text.size() && end - begin < LONGEST && !is_any(m_text[end], " \t\r\n,;:\"'`<>()[]{}=|/"))
        ++end;
    if (begin == 0 || end - begin >= LONGEST || !ends_line(end))
        return;
    std::string_view const value = m_text.substr(begin, end - begin);
    Looks const looks = looks_of(value);
    if (looks < Looks::MadeUp || std::ranges::none_of(value, text::is_ascii_upper))
        return;
    size_t const line = line_begin(m_text, begin, LONGEST_LINE);
    std::string_view const before = m_text.substr(line, begin - line);
    if (before.size() >= LONGEST_LINE || has_any(before, "(){}[]<>=;\"'\\$%&?")
        || text::contains_any(before, {"://", "::", "//"}))
        return;
    // Its parts, without what makes it an item of a list
    std::string_view const parted = text::trim_start_chars(before, " \t-*>#");
    auto const words = text::alphanumeric_runs(parted);
    bool const is_slashed = text::trim_end(parted).ends_with('/') && text::contains(parted, ": ");
    bool const is_dashed = parted.ends_with(" - ") && parted.find(" - ") + 3 < parted.size();
    bool const is_joined = parted.ends_with(':') && words.size() == 1;
    bool const is_named = parted.ends_with(": ") && words.size() <= 3;
    if (words.empty() || words.size() > 6
        || std::ranges::any_of(words, [](std::string_view word) { return is_one_of(text::lower(word), NO_LOGINS); }))
        return;
    if (is_slashed || is_dashed || (looks == Looks::Random && (is_joined || is_named)))
        m_cuts.push_back({begin, end, MARK});
}

} // namespace vembra::rules
