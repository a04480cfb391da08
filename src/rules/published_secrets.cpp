#include "rules/published_secrets.h"

#include "base/base64.h"
#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/glyphs.h"
#include "rules/made_up.h"

#include <algorithm>
#include <bitset>
#include <memory>
#include <mutex>

namespace vembra::rules {

namespace {
constexpr std::string_view TOKEN_MARK = "[REDACTED_TOKEN]";

enum Letters : uint16_t {
    SMALL = 1, // behind F
    CAPITAL = 2,
    HEX_SMALL = 4,
    HEX_CAPITAL = 8,
    DIGIT = 16,
    HYPHEN = 32,
    UNDERSCORE = 64,
    EQUALS = 128,
    CRYPT = 256, // "./+,$"
    ALNUM = SMALL | CAPITAL | HEX_SMALL | HEX_CAPITAL | DIGIT,
    CAPITALS = CAPITAL | HEX_CAPITAL | DIGIT,
    SMALLS = SMALL | HEX_SMALL | DIGIT,
    HEX = HEX_SMALL | DIGIT,
    URL = ALNUM | HYPHEN | UNDERSCORE,
};
Letters kind_of(char c)
{
    return text::is_ascii_digit(c) ? DIGIT
        : c >= 'a' && c <= 'f'     ? HEX_SMALL
        : text::is_ascii_lower(c)  ? SMALL
        : c >= 'A' && c <= 'F'     ? HEX_CAPITAL
        : text::is_ascii_upper(c)  ? CAPITAL
        : c == '-'                 ? HYPHEN
        : c == '_'                 ? UNDERSCORE
        : c == '='                 ? EQUALS
        : is_any(c, "./+,$")       ? CRYPT
                                   : Letters(0);
}

// What follows the prefix: so many of these characters, and as many parts of them with dots between.
struct Token {
    std::string_view prefix;
    uint16_t letters;
    size_t least;
    size_t most = 0; // 0: no end
    size_t parts = 1;
};
constexpr Token TOKENS[] = {
    {"sk_live_", ALNUM, 16},
    {"sk_test_", ALNUM, 16},
    {"rk_live_", ALNUM, 16},
    {"rk_test_", ALNUM, 16},
    {"whsec_", ALNUM, 20}, // Stripe
    {"sk-", URL, 20}, // Anthropic, OpenAI
    {"ghp_", ALNUM, 20},
    {"gho_", ALNUM, 20},
    {"ghu_", ALNUM, 20},
    {"ghs_", ALNUM, 20},
    {"ghr_", ALNUM, 20},
    {"github_pat_", ALNUM | UNDERSCORE, 20}, // GitHub
    {"glpat-", URL, 20},
    {"glrt-", URL, 20},
    {"glptt-", URL, 20},
    {"gldt-", URL, 20},
    {"glcbt-", URL, 20}, // GitLab
    {"xoxb-", ALNUM | HYPHEN, 16},
    {"xoxa-", ALNUM | HYPHEN, 16},
    {"xoxp-", ALNUM | HYPHEN, 16},
    {"xoxr-", ALNUM | HYPHEN, 16},
    {"xoxs-", ALNUM | HYPHEN, 16},
    {"xapp-", ALNUM | HYPHEN, 18}, // Slack
    {"AIza", URL, 35, 35},
    {"ya29.", URL, 20},
    {"1//0", URL, 40}, // Google
    {"AKIA", CAPITALS, 16, 16},
    {"ASIA", CAPITALS, 16, 16}, // AWS
    {"hf_", ALNUM, 24}, // Hugging Face
    {"npm_", ALNUM, 24}, // npm
    {"pypi-", URL, 24}, // PyPI
    {"SG.", URL, 16, 0, 2}, // SendGrid
    {"sbp_", ALNUM, 24}, // Supabase
    {"pplx-", ALNUM, 24}, // Perplexity
    {"lin_api_", ALNUM, 24}, // Linear
    {"eyJ", URL, 10, 0, 3}, // JSON Web Tokens
    {"AGE-SECRET-KEY-1", CAPITALS, 50}, // age
    {"dop_v1_", HEX, 64, 64}, // DigitalOcean
    {"xprv", ALNUM, 100}, // wallets
    {"shpat_", HEX, 32, 32},
    {"shpca_", HEX, 32, 32},
    {"shppa_", HEX, 32, 32},
    {"shpss_", HEX, 32, 32}, // Shopify
    {"dapi", HEX, 32, 32}, // Databricks
    {"rubygems_", HEX, 48, 48}, // RubyGems
    {"oy2", SMALLS, 43, 43}, // NuGet
    {"NRAK-", ALNUM | HYPHEN, 27},
    {"PMAK-", ALNUM | HYPHEN, 27}, // New Relic, Postman
    {"EAAC", ALNUM, 60},
    {"ATATT", URL | EQUALS, 60}, // Facebook, Atlassian
    {"key-", HEX, 32, 32}, // Mailgun
    {"nsec1", SMALLS, 58, 58}, // Nostr
    {"LS0tLS1CRUdJTi", ALNUM | CRYPT | EQUALS, 1}, // what "-----BEGIN" is in Base64
    // Hashes of passwords, in lists of users
    {"$1$", ALNUM | CRYPT | EQUALS | HYPHEN, 20},
    {"$5$", ALNUM | CRYPT | EQUALS | HYPHEN, 20},
    {"$6$", ALNUM | CRYPT | EQUALS | HYPHEN, 20},
    {"$8$", ALNUM | CRYPT | EQUALS | HYPHEN, 20},
    {"$9$", ALNUM | CRYPT | EQUALS | HYPHEN, 20},
    {"$y$", ALNUM | CRYPT | EQUALS | HYPHEN, 20},
    {"$2a$", ALNUM | CRYPT, 20},
    {"$2b$", ALNUM | CRYPT, 20},
    {"$2x$", ALNUM | CRYPT, 20},
    {"$2y$", ALNUM | CRYPT, 20},
    {"$apr1$", ALNUM | CRYPT, 20},
    {"$argon2", URL | CRYPT | EQUALS, 20},
    {"$scrypt$", URL | CRYPT | EQUALS, 20},
    {"$pbkdf2", URL | CRYPT | EQUALS, 20},
};

bool is_basic_login(std::string_view match)
{
    auto const login = base64_decode(text::words(match).back());
    return login && text::contains(std::string_view(reinterpret_cast<char const*>(login->data()), login->size()), ':');
}

bool is_random_part(std::string_view match)
{
    return is_random(match.substr(match.find_last_of("/=") + 1));
}

bool is_coined(std::string_view match)
{
    return looks_of(text::words(match).back()) >= Looks::Coined;
}

bool is_typed_password(std::string_view match) // "send "…\r""
{
    size_t const begin = match.find('"') + 1;
    return looks_of(match.substr(begin, match.find('\\') - begin)) >= Looks::MadeUp;
}

// In C, only what is quoted is a text: "#define NO_SECRET OPTION_BIT(0)".
bool is_defined(std::string_view match)
{
    std::string_view const value = text::words(match).back();
    bool const is_name = match.starts_with("#") && !value.ends_with('"');
    return value != "\\" && !std::ranges::all_of(value, text::is_ascii_digit) && !is_name
        && !text::starts_with_any(value, {"$", "{", "(", "<", "%"});
}

// "{'ada': 'Kingfisher7'}"
bool is_list_of_them(std::string_view match)
{
    return std::ranges::any_of(text::split(match.substr(match.find('{')), ","), [](std::string_view entry) {
        return looks_of(text::trim_chars(text::trim(entry.substr(entry.find(':') + 1)), "\"'}\r\n ")) >= Looks::Coined;
    });
}

// What is written in other ways, with a word of it that is looked for first. Groups 1 and 2 stay.
struct Form {
    std::string_view sign; // several with "|" between; in small letters
    char const* expression;
    std::string_view mark;
    bool (*applies)(std::string_view match) = nullptr;
};
#define NAME                                                                                                           \
    "(?:[A-Za-z0-9_]*(?:api_?key|secret|token|passw|passwd|pwd|private_key|"                                           \
    "access_key|credential)[A-Za-z0-9_]*|[A-Za-"                                                                       \
    "z0-9_]*(?:pass|pw))"
#define WORD R"re((?:"[^"\n]*"?|'[^'\n]*'?|[^\s"']+))re"
constexpr Form FORMS[] = {
    {"basic ", R"((\b[Bb]asic\s+)[A-Za-z0-9+/]{8,}={0,2})", TOKEN_MARK, is_basic_login},
    {"bearer ", R"((?i)(\bbearer\s+)[A-Za-z0-9._~+/=-]{16,})", TOKEN_MARK},
    {"authorization",
        R"re((?i)(\bauthorization["']?\s*[:=,]\s*["']?(?:token|basic|apikey)\s+)[A-Za-z0-9._~+/=-]{8,})re", TOKEN_MARK},
    {"authorization", R"((?i)(\bauthorization\s*:\s*digest\s+)[^\r\n]+)", TOKEN_MARK},
    {"cookie", R"((?i)(\b(?:set-)?cookie2?["']?\s*:\s*["']?)[^\s=;"'\[]+=[^"'\r\n]+)", "[REDACTED]"},
    {"convertto-securestring", R"re((?i)(\bConvertTo-SecureString\s+(?:-String\s+)?)["'][^"'\n]+["'])re", "[REDACTED]"},
    {"/reset|/password|/magic|/verify|/confirm|/activate|/invite|/login|/"
     "signin",
        R"((?i)(/(?:reset|password|magic|verify|confirm|activate|invite|login|signin)[a-z_-]*(?:/|\?[a-z_]+=))[A-Za-z0-9_-]{20,})",
        "[REDACTED]", is_random_part},
    {"private-lines:", R"((Private-Lines: \d+\s+)(?:[A-Za-z0-9+/=]{20,}\s*)+)", "[REDACTED_PRIVATE_KEY]\n"}, // PuTTY's
    {"/services/|/workflows/|/triggers/",
        R"((/(?:services|workflows|triggers)/T[A-Z0-9]{6,}/(?:[A-Z0-9]{6,}/)?)[A-Za-z0-9/_-]{16,})", TOKEN_MARK},
    {"/api/webhooks/", R"((/api/webhooks/\d+/)[A-Za-z0-9_-]{20,})", TOKEN_MARK},
    {"\"auth\"", R"re(("auth"\s*:\s*")[A-Za-z0-9+/=]{8,})re", TOKEN_MARK},
    {"machine ", R"((\bmachine\s+\S+\s+login\s+\S+\s+password\s+)[^\s{$<]\S*([ \t]*(?:[\r\n#]|$|machine\b|account\b)))",
        "[REDACTED]"}, // .netrc
    {"identified by|identified with|encrypted password|with password",
        R"re((?i)(\b(?:user|grant)\b[^;\n]*\bidentified\b[^;'"\n]*\bby\s+|\bwith\s+(?:encrypted\s+)?password\s+)(?:'[^'\n]+'|"[^"\n]+"))re",
        "[REDACTED]"},
    {"set password", R"re((?i)(\bset\s+password\b[^;\n=]*=\s*)["'][^"'\n]+["'])re", "[REDACTED]"},
    {"pragma key|attach ", R"re((?i)(\b(?:pragma\s+key\s*=|attach\b[^;\n]*\skey)\s*)["'][^"'\n]+["'])re", "[REDACTED]"},
    {"insert into", R"((?i)(\binsert\s+into\b[^;()]*\([^()]*passw[^()]*\)\s*values\s*)\([^;\n]*)", "[REDACTED]"},
    {"send \"|send -- \"", R"re((?i)(assword:?\s*["'}][^\n]*\n?[^\n]*\bsend\s+(?:--\s+)?")[^"\\\n]+)re",
        "[REDACTED]"}, // expect's scripts
    {"send \"|send -- \"", R"re((\bsend\s+(?:--\s+)?")[^"\\\s]+(\\r"))re", "[REDACTED]", is_typed_password},
    {".fill(|.type(|.send_keys(|.sendkeys(",
        R"re((?i)((?:passw|["'#]pass["'])[^\n()]{0,40}\)\.(?:fill|type|send_?keys)\()["'][^"'\n]+["'])re",
        "\"[SECRET_REDACTED]\""}, // tests of pages
    {"auth(|login(|sign_in(|signin(|authenticate(|credential(|credentials(|"
     "getconnection(|wifi.begin(|auth=(|auth = (",
        R"re((?i)((?:basic_?auth|\bauth|log_?in|sign_?in|authenticate|credentials?|getConnection|wifi\.begin)\((?:[^()"'\n]*,)?\s*|\bauth\s*=\s*\(\s*)["'][^"'\n]*["']\s*,\s*["'][^()\n]*["'])re",
        "[REDACTED]"},
    {":5432:|:6432:|:3306:|:*:", R"((?m)(^[^\s:]+:(?:\d{4,5}|\*):[^\s:]+:[^\s:]+:)[^\s:]+$)", "[REDACTED]"}, // .pgpass
    {"_key'|_salt'", R"re((?i)(\bdefine\s*\(\s*'[a-z_]*_(?:key|salt)'\s*,\s*)'[^'\n]{20,}')re",
        "\"[SECRET_REDACTED]\""},
    {"334 ugfzc3dvcmq6", R"((334 UGFzc3dvcmQ6\s*\n(?:[^\n]*[ :>])?)[A-Za-z0-9+/]+={0,2})",
        TOKEN_MARK}, // mail servers ask so
    {"auth plain ", R"((?i)(\bauth plain\s+)[A-Za-z0-9+/]{8,}={0,2})", TOKEN_MARK},
    {"@tcp(|@unix(", R"((\b[A-Za-z0-9_.-]+:)[^\s@:/"']+(@(?:tcp|unix)\())", "[REDACTED]"}, // Go's databases
    {":3306)/|:5432)/", R"((\b[A-Za-z0-9_.-]+:)[^\s@:/"']+(@\([^\s()]+\)/))", "[REDACTED]"},
    {":aa", R"((\b)[0-9]{8,10}:AA[A-Za-z0-9_-]{30,})", TOKEN_MARK}, // Telegram's bots
    {"to verify |to sign in|to log in|to confirm |to complete ",
        R"((?i)(\buse )\d{3} ?\d{3}( to (?:verify|log|sign|confirm|complete)))", "[REDACTED_CODE]"},
    {" to unlock | to open the | to get in",
        R"((?i)(\b(?:use|enter|type|press|dial) )[0-9]{4,8}[#*]?( to (?:unlock|open|get)))", "[REDACTED_CODE]"},
    {"nickserv", R"((?i)(\bnickserv\s+:?identify\s+(?:\S+\s+)?)\S+)", "[REDACTED]", is_coined}, // in chats
    {"wifi:s:|wifi:t:", R"((WIFI:[^\n]*?P:)[^;\n]+)", "[SECRET_REDACTED]"}, // what the signs with black squares say
    {"verify with ", R"((?i)(\bverify with )\d{3} ?\d{3}\b)", "[REDACTED_CODE]"},
    {"passwords|passwd|pins", R"re((?i)(\b(?:passwords|passwd|pins)["']?\s*[:=]\s*)\{[^{}]+\})re", "[SECRET_REDACTED]",
        is_list_of_them},
    {"#define |%define |env |setenv |setx |set -x |set -gx |set -ux |config "
     "set |configure set |config:set ",
        R"((?i)((?:#define|%define|\benv|\bsetenv|\bsetx|\bset -[a-z]*x[a-z]*|\bconfig(?:ure)? set)\s+(?:[A-Za-z0-9_/.:-]*[_:/])?)" NAME
        R"([ \t]+))" WORD,
        "[REDACTED]", is_defined},
};

struct Sign {
    std::string text;
    uint16_t form; // or, from FORMS on, a token; or that of addresses
};
constexpr uint16_t ADDRESS = std::size(FORMS) + std::size(TOKENS);
std::vector<Sign> const& all_signs()
{
    static std::vector<Sign> const& all = *new std::vector<Sign>([] {
        std::vector<Sign> result;
        for (uint16_t i = 0; i < std::size(FORMS); ++i) {
            for (std::string_view const sign : text::split(FORMS[i].sign, "|"))
                result.push_back({std::string(sign), i});
        }
        for (uint16_t i = 0; i < std::size(TOKENS); ++i)
            result.push_back({text::ascii_lower(TOKENS[i].prefix), uint16_t(std::size(FORMS) + i)});
        result.push_back({"//", ADDRESS});
        return result;
    }());
    return all;
}

Pattern const& pattern_of(size_t form)
{
    struct Lazy {
        std::once_flag is_made;
        std::unique_ptr<Pattern> pattern;
    };
    static Lazy* const patterns = new Lazy[std::size(FORMS)]; // most are never needed, and they take long to make
    std::call_once(
        patterns[form].is_made, [form] { patterns[form].pattern = std::make_unique<Pattern>(FORMS[form].expression); });
    return *patterns[form].pattern;
}

bool is_word_character(char c)
{
    return text::is_ascii_letter_or_digit(c) || c == '_';
}
} // namespace

std::span<std::string_view const> signs_of_published_secrets()
{
    static std::vector<std::string_view> const& signs = *new std::vector<std::string_view>([] {
        std::vector<std::string_view> result;
        for (Sign const& sign : all_signs())
            result.push_back(sign.text);
        return result;
    }());
    return signs;
}

void PublishedSecrets::read(size_t begin, size_t end, size_t index)
{
    uint16_t const form = all_signs()[index].form;
    if (form == ADDRESS)
        read_address(end);
    else if (form >= std::size(FORMS))
        read_token(begin, end, form - std::size(FORMS));
    else
        search(begin, end, form);
}

void PublishedSecrets::read_token(size_t begin, size_t end, size_t index)
{
    Token const& token = TOKENS[index];
    if (m_text.substr(begin, end - begin) != token.prefix
        || (begin > 0 && is_word_character(m_text[begin - 1]) && is_word_character(m_text[begin])))
        return;
    if (!m_cuts.empty() && m_cuts.back().end > begin)
        return;
    if (token.parts > 1 && begin < m_no_token)
        return;
    size_t at = end;
    for (size_t part = 0; part < token.parts; ++part) {
        if (part > 0) {
            if (at >= m_text.size() || m_text[at] != '.') {
                m_no_token = at; // others that begin on the way end here, too
                return;
            }
            ++at;
        }
        size_t const from = at;
        while (
            at < m_text.size() && (kind_of(m_text[at]) & token.letters) && (token.most == 0 || at - from <= token.most))
            ++at;
        if (at - from < token.least || (token.most > 0 && at - from > token.most))
            return;
    }
    if (at < m_text.size() && is_word_character(m_text[at]) && is_word_character(m_text[at - 1]))
        return;
    m_cuts.push_back({begin, at, token.prefix.starts_with("LS0") ? "[REDACTED_PRIVATE_KEY]" : TOKEN_MARK});
}

// "//ann:kingfisher@box/", "https://TOKEN@box/"
void PublishedSecrets::read_address(size_t begin)
{
    constexpr size_t LONGEST_NAME = 100;
    constexpr size_t LONGEST = 400;
    size_t at = begin;
    while (at < m_text.size() && at - begin < LONGEST_NAME && !is_any(m_text[at], "/: \t\r\n@<[\"'"))
        ++at;
    if (at >= m_text.size())
        return;
    if (m_text[at] == '@') {
        constexpr size_t SHORTEST_TOKEN = 20;
        if (at - begin >= SHORTEST_TOKEN && begin >= 3 && m_text[begin - 3] == ':'
            && std::all_of(
                m_text.begin() + begin, m_text.begin() + at, [](char c) { return is_word_character(c) || c == '-'; }))
            m_cuts.push_back({begin, at, "[REDACTED]"});
        return;
    }
    if (m_text[at] != ':')
        return;
    // A path may have "@", too, and come behind a port.
    static constexpr std::string_view DATABASES[] = {"postgres:", "postgresql:", "mysql:", "mariadb:", "mongodb:",
        "mongodb+srv:", "redis:", "rediss:", "amqp:", "amqps:"};
    size_t const near = begin - std::min<size_t>(begin, 14);
    bool const is_database =
        text::ends_with_any(text::ascii_lower(m_text.substr(near, begin - 2 - std::min(near, begin - 2))), DATABASES);
    size_t const from = ++at;
    while (at < m_text.size() && at - from < LONGEST && !is_any(m_text[at], "@ \t\r\n<")
        && (is_database || m_text[at] != '/'))
        ++at;
    if (at < m_text.size() && m_text[at] == '@' && at > from
        && !text::starts_with_any(m_text.substr(from), {"[REDACTED", "[SECRET", "$", "{", "%("}))
        m_cuts.push_back({from, at, "[REDACTED]"});
}

void PublishedSecrets::search(size_t begin, size_t end, size_t index)
{
    constexpr size_t BEFORE = 200;
    constexpr size_t BEHIND = 1000;
    m_searched.resize(std::size(FORMS));
    if (begin < m_searched[index])
        return;
    size_t from = text::char_boundary(m_text, std::max(begin - std::min(begin, BEFORE), m_searched[index]));
    if (size_t const line = m_text.substr(from, begin - from).rfind('\n');
        line != m_text.npos && !FORMS[index].sign.starts_with("send"))
        from += line + 1;
    size_t const to = text::char_boundary(m_text, std::min(end + BEHIND, m_text.size()));
    std::string_view const window = m_text.substr(from, to - from);
    Form const& form = FORMS[index];
    auto const match = pattern_of(index).find(window);
    if (!match) {
        constexpr size_t LONGEST_MATCH = 300; // that could begin here and end behind it
        m_searched[index] = to == m_text.size() ? to : to - LONGEST_MATCH;
        return;
    }
    m_searched[index] = from + match->end(window);
    if (form.applies && !form.applies((*match)[0]))
        return;
    size_t const cut_begin = from + match->begin(window) + (*match)[1].size();
    size_t const cut_end = from + match->end(window) - (match->groups.size() > 2 ? (*match)[2].size() : 0);
    if (!text::starts_with_any(m_text.substr(cut_begin), {"[REDACTED", "[SECRET"}))
        m_cuts.push_back({cut_begin, cut_end, form.mark});
}

// Digests look like these as well.
bool PublishedSecrets::is_key_of_wallet(size_t begin, size_t end) const
{
    constexpr size_t SIZE = 64;
    constexpr size_t REACH = 100;
    std::string_view word = m_text.substr(begin, end - begin);
    if (word.starts_with("0x"))
        word.remove_prefix(2);
    if (word.size() != SIZE || count_first(word, "0123456789abcdefABCDEF") < SIZE)
        return false;
    size_t const from = begin - std::min(begin, REACH);
    return text::contains_any(
        text::ascii_lower(m_text.substr(from, begin - from)), {"accounts", "wallet(", "privatekey", "signer"});
}

// Others begin with a name, too, and go on with what no name is like: "sntrys_…".
void PublishedSecrets::read_mixed(size_t begin, size_t end)
{
    constexpr size_t SHORTEST = 20;
    std::string_view const word = m_text.substr(begin, end - begin);
    if (word.size() < SHORTEST + 2 || word.starts_with("pk_")) // a public key
        return;
    constexpr size_t ACCOUNT = 34; // Twilio's, whose key follows
    constexpr size_t KEY = 32;
    auto const is_hexadecimal = [](std::string_view text) {
        return count_first(text, "0123456789abcdef") == text.size();
    };
    if (word.size() == ACCOUNT && word.starts_with("AC") && is_hexadecimal(word.substr(2))) {
        size_t const key = std::min(m_text.find_first_not_of("\"', :", end), m_text.size());
        if (key + KEY <= m_text.size() && is_hexadecimal(m_text.substr(key, KEY)))
            m_cuts.push_back({m_text[end] == ':' ? begin : key, key + KEY, TOKEN_MARK});
        return;
    }
    if (is_key_of_wallet(begin, end)) {
        m_cuts.push_back({begin, end, TOKEN_MARK});
        return;
    }
    size_t from = 0;
    for (size_t parts = 0; parts < 5; ++parts) {
        size_t const joint = from + count_until(word.substr(from), "_.-");
        std::string_view const part = word.substr(from, joint - from);
        constexpr size_t SHORTEST_HEAD = 24; // of the tokens of Discord's bots
        if (parts == 0 && joint < word.size() && word[joint] == '.' && part.size() >= SHORTEST_HEAD && part.size() <= 28
            && is_random(part) && std::ranges::count(word, '.') == 2) {
            m_cuts.push_back({begin, end, TOKEN_MARK});
            return;
        }
        if (parts == 0 && (part.empty() || part.size() > 10 || !text::is_ascii_letter(part[0])))
            return;
        if (parts > 0 && part.size() >= SHORTEST) {
            if (std::ranges::any_of(part, text::is_ascii_digit) && is_random(part)
                && !text::starts_with_any(word, {"sha1-", "sha256-", "sha384-", "sha512-"}))
                m_cuts.push_back({begin, end, TOKEN_MARK});
            return;
        }
        if (joint == word.size())
            return;
        from = joint + 1;
    }
}

// "vbhz tloq yodm zkmt", "YDT59-SGTAH-49AKR-XSVUV", but no words, account numbers and fingerprints
static bool is_in_groups(std::string_view line)
{
    constexpr size_t FEWEST = 4;
    size_t const size = count_until(line, "- ");
    if (size < 4 || size > 6 || (line.size() + 1) % (size + 1) != 0 || (line.size() + 1) / (size + 1) < FEWEST)
        return false;
    size_t letters = 0, vowels = 0, digits = 0, capitals = 0;
    std::bitset<256> different;
    for (size_t i = 0; i < line.size(); ++i) {
        if (i % (size + 1) == size ? line[i] != line[size] : !text::is_ascii_letter_or_digit(line[i]))
            return false;
        different.set(uint8_t(line[i]));
        digits += text::is_ascii_digit(line[i]);
        letters += text::is_ascii_letter(line[i]);
        capitals += text::is_ascii_upper(line[i]);
        vowels += is_any(line[i], "aeiouAEIOU");
    }
    constexpr size_t MOST_ALIKE = 8; // "xxxx-xxxx-xxxx-xxxx", "sub0 sub1 sub2 sub3"
    return different.count() > MOST_ALIKE && letters > digits && (digits > 1 || vowels * 4 < letters)
        && (capitals == 0 || capitals == letters) && count_first(line, "0123456789abcdefABCDEF- ") < line.size();
}

// Whether the last two words are as long as such groups, which hardly any other line has.
static bool may_be_in_groups(std::string_view line)
{
    constexpr size_t LONGEST = 6;
    size_t size = 0;
    while (size <= LONGEST && size < line.size() && text::is_ascii_letter_or_digit(line[line.size() - 1 - size]))
        ++size;
    if (size < 4 || size > LONGEST || line.size() < 4 * size + 3)
        return false;
    char const separator = line[line.size() - 1 - size];
    return is_any(separator, "- ") && line[line.size() - 2 - 2 * size] == separator;
}

void PublishedSecrets::read_line(size_t end)
{
    constexpr size_t LONGEST = 100;
    while (end > 0 && is_any(m_text[end - 1], " \r"))
        --end;
    if (!may_be_in_groups(m_text.substr(0, end)))
        return;
    size_t const begin = line_begin(m_text, end, LONGEST);
    std::string_view line = m_text.substr(begin, end - begin);
    if (size_t const colon = line.rfind(": "); colon != line.npos) // "Serial: …"
        line.remove_prefix(colon + 1);
    line = text::trim(line);
    if (line.size() < LONGEST && is_in_groups(line))
        m_cuts.push_back({end - line.size(), end, TOKEN_MARK});
}

} // namespace vembra::rules
