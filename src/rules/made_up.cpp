#include "rules/made_up.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"

#include <algorithm>
#include <array>

namespace vembra::rules {

namespace {
constexpr CharacterSet SIGNS = "!#$%&*+?^~@=|\\";

bool is_vowel(char c)
{
    return is_any(c, "aeiouAEIOU");
}
bool is_all(std::string_view word, CharacterSet set)
{
    return std::ranges::all_of(word, [set](char c) { return set.has(c); });
}

enum Kind : uint8_t { Lower, Upper, Digit, Sign, Joint, Foreign, KINDS };

constexpr auto KIND_OF = [] {
    std::array<Kind, 256> kinds {};
    for (size_t i = 0; i < kinds.size(); ++i) {
        char const c = char(i);
        kinds[i] = text::is_ascii_lower(c) ? Lower
            : text::is_ascii_upper(c)      ? Upper
            : text::is_ascii_digit(c)      ? Digit
            : i >= 0x80                    ? Foreign
            : is_any(c, "-_./' ")          ? Joint
                                           : Sign;
    }
    return kinds;
}();

struct Shape {
    explicit Shape(std::string_view word)
    {
        Kind last = KINDS;
        bool had_letter = false;
        bool had_digit_behind = false;
        for (char const c : word) {
            Kind const kind = KIND_OF[uint8_t(c)];
            ++count[kind];
            if (kind == Joint) // "BSD-3-Clause" isn't mixed more than "BSD3Clause"
                continue;
            changes += last != KINDS && kind != last;
            digit_runs += kind == Digit && last != Digit;
            bool const is_letter = kind == Lower || kind == Upper || kind == Foreign;
            has_digit_within |= is_letter && had_digit_behind;
            has_capital_within |= kind == Upper && last == Lower;
            had_letter |= is_letter;
            had_digit_behind |= kind == Digit && had_letter;
            last = kind;
        }
        ends_with_digits = last == Digit;
    }
    size_t letters() const { return count[Lower] + count[Upper] + count[Foreign]; }

    size_t count[KINDS] {};
    size_t changes = 0;
    size_t digit_runs = 0;
    bool has_digit_within = false; // between letters
    bool has_capital_within = false;
    bool ends_with_digits = false;
};

// What stands behind a name in source text, settings and manuals and isn't the secret itself.
constexpr std::string_view VALUES[] = {"string", "str", "text", "char", "varchar", "bytes", "byte", "int", "integer",
    "number", "bool", "boolean", "true", "false", "none", "null", "nil", "undefined", "any", "void", "object", "self",
    "required", "optional", "option", "secretstr", "hidden", "password", "passwort", "passwd", "token", "secret", "yes",
    "no", "plain", "empty", "unset", "default", "changeme", "example", "placeholder", "redacted", "expired", "invalid",
    "missing", "incorrect", "wrong", "unknown", "disabled", "enabled"};
constexpr std::string_view TECHNICAL[] = {"sha1", "sha2", "sha3", "sha5", "md5", "aes", "rsa", "argon2", "pbkdf",
    "oauth", "base64", "base32", "utf8", "utf-", "2fa", "mfa", "windows", "1password", "python", "http", "version",
    "pkcs", "rfc", "socks", "latin", "ctrl", "shift", "alt+", "cmd+", "cve-", "iso", "x509", "x86", "ipv", "wpa2",
    "wpa3"};

bool is_variable(std::string_view word) // or something else that is filled in:
                                        // "$PASSWORD", "%d", "YOUR_PASSWORD"
{
    if (text::starts_with_any(word, {"${", "$(", "%(", "%{", "{", "<", "[", "(", "&", "*", "@{"}))
        return true;
    if (word.size() == 7 && word[0] == '#' && is_all(word.substr(1), "0123456789abcdefABCDEF"))
        return true; // a colour
    size_t const name = count_first(word, "abcdefghijklmnopqrstuvwxyz_");
    if (name > 1 && name + 1 < word.size() && word[name] == '=' && word[name + 1] != '=') // "shape=None"
        return true;
    if (word.starts_with('!') && std::ranges::all_of(word.substr(1), text::is_ascii_lower))
        return true; // "!vault"
    bool const has_sign = word.starts_with('$') || word.starts_with('%') || word.starts_with('@');
    return has_sign && std::ranges::all_of(word.substr(1), [](char c) {
        return text::is_ascii_letter_or_digit(c) || c == '_' || c == '%' || c == '.' || c == '/';
    });
}

bool is_address_or_path(std::string_view word)
{
    constexpr std::string_view INSIDE[] = {
        "://", "%3A%2F", "::", "|", "&#", "${", "\\", "\x1b"}; // the last is a terminal's
    bool const has_sign = has_any(word, ":%|&$\\\x1b") && text::contains_any(word, INSIDE);
    if (word.starts_with('_') || has_sign || text::starts_with_any(word, {"/", "~/", "./", "../", "\\\\", "www."}))
        return true;
    size_t const at = word.find('@');
    if (at != word.npos && at > 0) {
        std::string_view const host = word.substr(at + 1);
        size_t const dot = host.rfind('.');
        if (dot != host.npos && dot > 0 && !has_any(host, SIGNS)
            && (is_all(host, "0123456789.:")
                || (host.size() - dot > 2 && std::ranges::all_of(host.substr(dot + 1), text::is_ascii_letter))))
            return true;
    }
    bool const has_drive = word.size() > 2 && word[1] == ':' && word[2] == '\\';
    return has_drive || std::ranges::count(word, '/') > 1;
}

// "setup.py", "mail2.lamps.example": the last part is a short one in small letters.
bool is_file(std::string_view word)
{
    if (size_t const port = word.rfind(':');
        port != word.npos && std::ranges::all_of(word.substr(port + 1), text::is_ascii_digit))
        word = word.substr(0, port);
    size_t const dot = word.rfind('.');
    return dot != word.npos && dot > 0 && word.size() - dot > 1 && word.size() - dot <= 8 && !has_any(word, SIGNS)
        && std::ranges::all_of(word.substr(dot + 1), text::is_ascii_lower);
}

// "gtk+-3.0"
bool is_release(std::string_view word)
{
    size_t const joint = word.rfind('-');
    if (joint == word.npos || joint == 0)
        return false;
    std::string_view const version = word.substr(joint + 1);
    return text::contains(version, '.') && is_all(version, "0123456789.");
}

// "12V", "1920x1080", "3rd", "2.0.1-beta3", "v2", "10:15"
bool is_measure(std::string_view word)
{
    std::string_view rest = word;
    if (rest.size() > 1 && (rest[0] == 'v' || rest[0] == 'V') && text::is_ascii_digit(rest[1]))
        rest.remove_prefix(1);
    if (rest.empty() || !text::is_ascii_digit(rest[0]))
        return false;
    size_t const end = count_first(rest, "0123456789.,:/-+%");
    std::string_view const behind = rest.substr(end);
    if (end >= 10 && rest[4] == '-' && rest[7] == '-') // "2027-01-05T10:15:00Z"
        return true;
    bool const is_parted = has_any(rest.substr(0, end), ".,:/-+%");
    if (is_parted && text::contains(rest.substr(0, end), '.'))
        return true;
    return (behind.empty() && is_parted)
        || (end <= 4 && behind.size() <= 3 && !behind.empty() && std::ranges::all_of(behind, text::is_ascii_letter))
        || (behind.starts_with('x') && behind.size() > 1
            && std::ranges::all_of(behind.substr(1), text::is_ascii_digit));
}

// "hbViKDXBTbnl"
bool is_unspeakable(std::string_view word, Shape const& shape)
{
    constexpr size_t SHORTEST = 10;
    return word.size() >= SHORTEST && shape.count[Lower] > 0 && shape.count[Upper] > 1
        && shape.count[Lower] + shape.count[Upper] == word.size()
        && size_t(std::ranges::count_if(word, is_vowel)) * 6 < word.size();
}

// "newPassword", "request.password", "PASSPHRASE_LOCKED", "read_password()"
bool is_name_in_source_text(std::string_view word, Shape const& shape)
{
    if (has_any(word, "([{") && !is_any(word[0], "([{")) {
        size_t const bracket = count_until(word, "([{");
        char const before = word[bracket - 1];
        return text::is_ascii_letter_or_digit(before) || before == '_' || before == '.' || before == ')';
    }
    if (shape.count[Sign] > 0 || has_any(word, "- "))
        return false;
    bool const is_made_of_names = shape.count[Digit] == 0 || shape.count[Upper] == 0; // unlike "Biene.Maja.7b"
    if ((std::ranges::count(word, '.') > 1 && is_made_of_names)
        || (std::ranges::count(word, '_') > 2 && is_made_of_names) || word.ends_with("_t"))
        return true;
    bool const is_one_case = shape.count[Upper] == 0 || shape.count[Lower] == 0;
    if (shape.count[Digit] > 0) { // "parse_smtlib2_file", but not "Kestrel_41_Moss"
        auto const changes = [](char a, char b) { return text::is_ascii_letter(a) && text::is_ascii_digit(b); };
        return shape.has_digit_within && std::ranges::count(word, '_') > 1
            && (is_one_case || std::ranges::adjacent_find(word, changes) != word.end());
    }
    bool const is_joined = text::is_ascii_lower(word[0]) && shape.has_capital_within;
    return (shape.count[Joint] > 0 && (is_one_case || text::contains(word, '.')))
        || (is_joined && !is_unspeakable(word, shape));
}
} // namespace

bool is_random(std::string_view word)
{
    if (is_all(word, "0123456789abcdefABCDEF"))
        return false;
    size_t changes = 0;
    for (size_t i = 1; i < word.size(); ++i) {
        auto const kind = [](char c) { return text::is_ascii_digit(c) ? 0 : text::is_ascii_upper(c) ? 1 : 2; };
        changes += kind(word[i]) != kind(word[i - 1]);
    }
    if (changes * 5 < word.size() * 2)
        return false;
    // "XF86VidModeGetAllModeLines" can be said
    auto const digits = std::ranges::count_if(word, text::is_ascii_digit);
    auto const vowels = std::ranges::count_if(word, is_vowel);
    return digits > 2 || vowels * 4 < std::ranges::count_if(word, text::is_ascii_letter);
}

bool is_random_key(std::string_view word)
{
    constexpr size_t LONG = 32;
    return is_random(word) || (word.size() >= LONG && is_all(word, "0123456789abcdefABCDEFx-"));
}

static Looks looks_of(std::string_view word, Shape const& shape)
{
    size_t const digits = shape.count[Digit];
    size_t const signs = shape.count[Sign];
    size_t const small = shape.count[Lower] + shape.count[Foreign];
    size_t const capitals = shape.count[Upper];
    if (shape.letters() == 0)
        return digits >= 6 ? Looks::Coined : Looks::Word;
    if (digits == 0 && signs == 0) {
        if (is_unspeakable(word, shape))
            return Looks::MadeUp;
        return capitals > 0 && text::contains(word, '_') ? Looks::Coined : Looks::Word;
    }
    if (is_all(word, "0123456789abcdefABCDEF-"))
        return Looks::Coined;
    size_t const kinds = size_t(small > 0) + (capitals > 0) + (digits > 0) + (signs > 0);
    if (small == 0 || (signs == 0 && text::contains(word, '.')))
        return Looks::Coined; // "RFC7613", "CN-0HXJ7K", "php8.2-fpm"
    bool const changes_often = shape.changes * 5 >= word.size() * 2 && word.size() >= 6;
    auto const vowels = size_t(std::ranges::count_if(word, is_vowel));
    bool const can_be_said = signs == 0 && digits < 3 && vowels * 4 >= shape.letters(); // "ListOfCARD32"
    if (changes_often && !can_be_said && shape.count[Lower] > 0 && (kinds >= 3 || shape.digit_runs >= 3))
        return Looks::Random;
    bool const is_long_enough = word.size() >= 8 || (digits >= 2 && word.size() >= 6);
    if ((signs > 0 && (kinds >= 3 || digits > 0)) || shape.has_digit_within || (capitals > 0 && is_long_enough))
        return Looks::MadeUp;
    return Looks::Coined;
}

Looks looks_of(std::string_view word)
{
    constexpr size_t SHORTEST = 4;
    constexpr size_t LONGEST = 256;
    if (word.size() < SHORTEST)
        return Looks::Other;
    word = word.substr(0, LONGEST);
    if (count_first(word, "0123456789.") == word.size()) { // logs are full of these
        bool const is_number = !text::contains(word, '.') && word.find_first_not_of(word[0]) != word.npos;
        return !is_number ? Looks::Other : word.size() >= 6 ? Looks::Coined : Looks::Word;
    }
    Shape const shape(word);
    if (shape.letters() + shape.count[Digit] < 3)
        return Looks::Other;
    constexpr size_t LONGEST_NUMBER = 42; // an account of a block chain; its key is longer
    if ((text::starts_with_any(word, {"0x", "0X"}) && word.size() <= LONGEST_NUMBER) || text::contains(word, "**"))
        return Looks::Other; // numbers and powers, in source text
    Looks const looks = looks_of(word, shape);
    bool const has_signs = shape.count[Sign] + shape.count[Joint] > 0;
    if ((has_signs && (is_variable(word) || is_address_or_path(word) || is_file(word) || is_release(word)))
        || is_measure(word) || is_name_in_source_text(word, shape)
        || (word[0] == word[1] && word.find_first_not_of(word[0]) == word.npos))
        return Looks::Other;
    constexpr size_t LONGEST_KNOWN = 16;
    if (shape.letters() == word.size() && word.size() >= LONGEST_KNOWN)
        return looks;
    static WordFilter const values(VALUES);
    if (shape.letters() == word.size() && !values.may_have(word))
        return looks;
    std::string const lower = text::ascii_lower(word.substr(0, LONGEST_KNOWN));
    auto const begins = [&](std::string_view known) { return known[0] == lower[0] && lower.starts_with(known); };
    bool const is_known = shape.letters() == word.size() ? is_one_of(lower, VALUES)
        : shape.count[Digit] > 0                         ? std::ranges::any_of(TECHNICAL, begins)
                                                         : text::starts_with_any(lower, {"your_", "your-"});
    return is_known ? Looks::Other : looks;
}

} // namespace vembra::rules
