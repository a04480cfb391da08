#include "rules/secrets.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/password_columns.h"
#include "rules/private_keys.h"
#include "rules/recovery_phrases.h"

#include <algorithm>

namespace vembra::rules {

std::atomic<uint64_t> REDACTED_TOKENS_TOTAL = 0;
std::atomic<uint64_t> BLOCKED_EVENTS_TOTAL = 0;

namespace {
// clang-format off
// The tokens that providers hand out, by the prefixes they publish.
constexpr char PROVIDER_TOKENS[] = R"(\b(?:)"
    R"([sr]k_(?:live|test)_[A-Za-z0-9]{16,})"               // Stripe
    R"(|whsec_[A-Za-z0-9]{20,})"                            // Stripe's webhooks
    R"(|sk-(?:ant-|proj-|svcacct-)?[A-Za-z0-9_-]{20,})"     // Anthropic, OpenAI
    R"(|gh[pousr]_[A-Za-z0-9]{20,})"                        // GitHub
    R"(|github_pat_[A-Za-z0-9_]{20,})"                      // GitHub, for single repositories
    R"(|gl(?:pat|rt|ptt|dt|cbt)-[A-Za-z0-9_-]{20,})"        // GitLab
    R"(|xox[baprs]-[A-Za-z0-9-]{16,})"                      // Slack
    R"(|xapp-[0-9]-[A-Za-z0-9-]{16,})"                      // Slack's apps
    R"(|AIza[A-Za-z0-9_-]{35})"                             // Google
    R"(|(?:AKIA|ASIA)[A-Z0-9]{16})"                         // AWS
    R"(|hf_[A-Za-z0-9]{24,})"                               // Hugging Face
    R"(|npm_[A-Za-z0-9]{24,})"                              // npm
    R"(|pypi-[A-Za-z0-9_-]{24,})"                           // PyPI
    R"(|SG\.[A-Za-z0-9_-]{16,}\.[A-Za-z0-9_-]{16,})"        // SendGrid
    R"(|sbp_[A-Za-z0-9]{24,})"                              // Supabase
    R"(|pplx-[A-Za-z0-9]{24,})"                             // Perplexity
    R"(|lin_api_[A-Za-z0-9]{24,})"                          // Linear
    R"(|eyJ[A-Za-z0-9_-]{10,}(?:\.[A-Za-z0-9_-]{10,}){2})"  // JSON Web Tokens
    R"(|AGE-SECRET-KEY-1[A-Z0-9]{50,})"                     // age
    R"(|dop_v1_[a-f0-9]{64})"                               // DigitalOcean
    R"(|ya29\.[A-Za-z0-9_-]{20,})"                          // Google's, for an hour
    R"(|[0-9]{8,10}:AA[A-Za-z0-9_-]{30,})"                  // Telegram's bots
    R"(|xprv[A-Za-z0-9]{100,}|[5KL][1-9A-HJ-NP-Za-km-z]{50,51})" // wallets
    R"(|(?:[0-9]{6}-){7}[0-9]{6})"                          // BitLocker
    R"()\b)";

#define SECRET_NAME \
    "[a-z0-9_]*(?:api_?key|secret_?key|aws_secret|secret|token|password|passwd|pwd|private_key|access_key|credential)" \
    "[a-z0-9_]*"
#define QUOTED_VALUE R"re((?:"[^"\r\n]{6,}"|'[^'\r\n]{6,}'))re"

// What people and settings call a password, in the languages of most desktops.
#define PASSWORD \
    "(?:passwor[dt]|passwd|passcode|passphrase|kennwort|mot de passe|contrase\u00f1a|senha|palavra-passe|wachtwoord|l\u00f6senord" \
    "|adgangskode|passord|salasana|has\u0142o|heslo|jelsz\u00f3|parol[a\u0103]|\u015fifre|\u043f\u0430\u0440\u043e\u043b\u044c" \
    "|\u5bc6\u7801|\u5bc6\u78bc|\u30d1\u30b9\u30ef\u30fc\u30c9|\ube44\ubc00\ubc88\ud638)"
#define TOKEN "(?:secret|token|pwd|credential|(?:api|access|private|secret|auth|encryption|signing|shared)[_-]?key|psk)"
#define SETS "[\"']?[ \\t]*(?::=|=>|[:=\uff1a])[ \\t]*"
#define VALUE "[^\\s\"'<>,;=][^\\s\"'<>,;]+"
// One word behind a program's option, and what stands between the program and that.
#define WORD R"re(["']?[^\s"']+["']?)re"
#define REST R"([^\n|;&]*?\s)"
// Letters of all other scripts, near enough: naming each of them makes a pattern that takes long to build.
#define FOREIGN "\u00c0-\u1fff\u2070-\u2fff\u3040-\ufeff\uff10-\uff19\uff21-\U0010ffff"
#define CODE_OF "(?:one-time|verification|security|login|authentication|confirmation)[ -](?:pass)?code" \
    "|(?:best\u00e4tigungs|sicherheits|einmal|anmelde)-?code|code de (?:v\u00e9rification|s\u00e9curit\u00e9|confirmation)" \
    "|c[o\u00f3]digo de (?:verifica|seguridad|seguran\u00e7a|confirma)[a-z" FOREIGN "]*|codice di (?:verifica|sicurezza|conferma)" \
    "|verificatiecode|kod weryfikacyjny|\u043a\u043e\u0434 \u043f\u043e\u0434\u0442\u0432\u0435\u0440\u0436\u0434\u0435\u043d\u0438\u044f" \
    "|\u9a8c\u8bc1\u7801|\u8a8d\u8a3c\u30b3\u30fc\u30c9|\uc778\uc99d\ubc88\ud638"
#define DIGITS R"(\d(?:[\d -]{2,8})\d\b)"
// What nobody would take for a word: letters and digits together.
#define IN_VALUE "[^ \\t\\r\\n\"'<>,;|]"
#define MADE_UP IN_VALUE "*(?:[A-Za-z]" IN_VALUE "*[0-9]|[0-9]" IN_VALUE "*[A-Za-z])" IN_VALUE "*"
#define PLAIN_WORD "[^ \\t\\r\\n0-9:=<>\"'.!?;()]+"

bool is_typed_password(std::string_view match);
bool is_random_value(std::string_view match);
bool is_told_password(std::string_view match);
bool is_phrase(std::string_view match);

// In the order in which they run, after the private keys.
constexpr TextRule RULES[] = {
    {PROVIDER_TOKENS, "[REDACTED_TOKEN]"},
    {R"((?i)(\bauthorization\s*:\s*bearer\s+|\bbearer\s+)[A-Za-z0-9._~+/=-]{16,})", "[REDACTED_TOKEN]"},
    {R"re((?i)(--?(?:api[-_]?key|access[-_]?token|auth[-_]?token|client[-_]?secret|secret[-_]?key|password|passwd)(?:\s+|=))["']?[^\s"']{6,}["']?)re",
        "[REDACTED]"},
    {R"((?i)(\b(?:postgres(?:ql)?|mysql|mariadb|mongodb(?:\+srv)?|rediss?|amqps?)://[^/\s:@]*:)[^@\s]+(@))",
        "[REDACTED]"},
    {R"((?i)(\b[a-z][a-z0-9+.-]*://[^/\s:@]*:)[^@\s/]+(@))", "[REDACTED]"},
    {R"((?i)([?&#](?:token|auth_token|access_token|refresh_token|id_token|api_key|apikey|secret|client_secret|code|password|passwd|session_key|sig|signature|x-amz-signature|x-amz-security-token)=)[^&#\s]+)",
        "[REDACTED]"},
    {R"((Private-Lines: \d+\s+)[A-Za-z0-9+/=\s]{40,})", "[REDACTED_PRIVATE_KEY]\n"}, // PuTTY's
    {R"(((?:hooks\.slack\.com/(?:services|workflows|triggers)|discord(?:app)?\.com/api/webhooks/\d+)/)[A-Za-z0-9/_-]{20,})", "[REDACTED_TOKEN]"},
    // Commands, as they stand in scripts and in the titles of terminals. Their names and options are ASCII, and \w would
    // make these patterns many times as large.
    {R"((\b(?:mysql|mariadb)[A-Za-z0-9_-]*)" REST "-p)" WORD, "[REDACTED]"},
    {R"((\b(?:curl|wget|https?|xh|ab|svn|ftp|lftp)\b)" REST R"((?:-u|-U|-A|-a|--user|--auth|--proxy-user)[ =]*["']?[^\s:"',]+[:,]))" WORD, "[REDACTED]"},
    {R"((\b(?:sshpass|(?:docker|podman|helm registry|az|oc) login|mongo(?:sh|dump|restore)?|7z[ar]?)\b)" REST R"(-p\s*))" WORD, "[REDACTED]"},
    {R"((\b(?:redis-cli\b)" REST R"(-a|ldap[A-Za-z0-9_]+\b)" REST R"(-w|(?:un)?zip\b)" REST R"(-P|mosquitto_[A-Za-z0-9_]+\b)" REST R"(-P|xfreerdp\b)" REST R"(/p:)\s*))" WORD, "[REDACTED]"},
    {R"((\b(?:smbclient|rpcclient|net)\b)" REST R"(-U\s*["']?[^\s%"']+%))" WORD, "[REDACTED]"},
    {R"re((?i)(\bnet\s+user\s+[^\s/]+\s+)[^\s/]\S*(\s+/))re", "[REDACTED]"},
    {R"((?i)(\bsetx\s+)" SECRET_NAME R"(\s+))" WORD, "[REDACTED]"},
    {R"((\bssh-keygen\b)" REST R"(-N\s*))" WORD, "[REDACTED]"},
    {R"((\b(?:secret-tool|sudo|chpasswd|vncpasswd|kinit|cryptsetup|gpg)\b[^\n]*<<<\s*))" WORD, "[REDACTED]"},
    {R"re((?i)(assword:?\s*["'}][^\n]*\n?[^\n]*\bsend\s+(?:--\s+)?")[^"\\\n]+)re", "[REDACTED]"}, // expect's scripts
    {R"re((?i)(basic_?auth\(\s*|\bauth\s*=\s*\(\s*)(?:["'][^"'\n]*["'])\s*,\s*["'][^"'\n]+["'])re", "[REDACTED]"},
    {R"re((?i)(\bauthorization["']?\s*[:=,]\s*["']?(?:token|basic|digest|apikey)\s+)[A-Za-z0-9._~+/=-]{8,})re", "[REDACTED_TOKEN]"},
    {R"re(("auth"\s*:\s*")[A-Za-z0-9+/=]{8,})re", "[REDACTED_TOKEN]"},
    {R"((\b)LS0tLS1CRUdJTi[A-Za-z0-9+/=]+)", "[REDACTED_PRIVATE_KEY]"}, // what "-----BEGIN" is in Base64
    {R"((\blogin\s+\S+\s+password\s+)[^\s{$<]\S*)", "[REDACTED]"},
    {R"re((?i)(\b(?:user|grant)\b[^;'"\n]*\bidentified\b[^;'"\n]*\bby\s+|\bwith\s+(?:encrypted\s+)?password\s+)(?:'[^'\n]+'|"[^"\n]+"))re", "[REDACTED]"},
    {R"((\s-pass(?:in|out)?\s+pass:))" WORD, "[REDACTED]"},
    {R"((\s--pass(?:phrase)?(?:\s+|=)))" WORD, "[REDACTED]"},
    {R"((\b(?:openssl\s+enc\b)" REST R"(-k|nmcli\b)" REST R"(password|rclone\s+obscure|net\s+use\b)" REST R"(/user:\S+|htpasswd\s+-[A-Za-z0-9_]*b[A-Za-z0-9_]*\s+\S+\s+\S+)\s+))" WORD, "[REDACTED]"},
    {R"((\becho\s+(?:-[A-Za-z0-9_]+\s+)?))" WORD R"((\s*\|\s*(?:sudo\s+(?:-[A-Za-z0-9_]+\s+)*-[A-Za-z0-9_]*S|(?:sudo\s+)?(?:chpasswd|passwd|smbpasswd|cryptsetup|kinit)|(?:docker|podman)\s+login)\b))", "[REDACTED]"},
    {R"re((?i)(\b(?:define|setenv|putenv|set_?(?:config|option|env|var)?)\s*\(\s*["'])re" SECRET_NAME R"re(["']\s*,\s*))re" QUOTED_VALUE, R"("[SECRET_REDACTED]")"},
    // The names of what is assigned stay.
    {R"((?i)(\b)" SECRET_NAME R"(\b\s*(?::[^=\r\n]+)?=>?\s*))" QUOTED_VALUE, R"("[SECRET_REDACTED]")"},
    {R"re((?i)(["']?)re" SECRET_NAME R"re(["']?\s*:\s*))re" QUOTED_VALUE, R"("[SECRET_REDACTED]")"},
    {R"re((?i)(<[a-z0-9_:.)re" FOREIGN R"re(-]*(?:password|passwd|pwd|secret|api_?key)>)[^<>\s][^<>\n]*(</))re", "[SECRET_REDACTED]"},
    {R"re((?i)((?:key|name)=["'][^"'\n]*(?:password|passwd|pwd|secret|api_?key)["']\s+value=["'])[^"'\n]+(["']))re", "[SECRET_REDACTED]"},
    {"(?i)((?:pass ?phrase|phrase secr\u00e8te|frase (?:secreta|segreta))" SETS ")(?:[a-z0-9]+[ -]){2,9}[a-z0-9]+", "[SECRET_REDACTED]", is_phrase},
    {"(?i)(" PASSWORD SETS ")(?:[a-z]{4}[ -]){3}[a-z]{4}\\b", "[SECRET_REDACTED]"}, // for one program
    {"(?i)(" PASSWORD "[a-z0-9" FOREIGN "_-]*(?:[ \\t]+[a-z0-9" FOREIGN "(][A-Za-z0-9_" FOREIGN " ()@.-]{0,20})?" SETS ")" VALUE, "[SECRET_REDACTED]", is_typed_password},
    {"(?i)((?:" PASSWORD "|wpa[23]?[ -](?:psk|key)|(?:wi-?fi|wlan|network|netzwerk|router)[ -]?(?:key|schl\u00fcssel|sleutel))"
     "[a-z" FOREIGN "_-]*(?:[ \\t]+" PLAIN_WORD "){0,4}[:=>]*(?:(?:[ \\t]*\\r?\\n){1,2}[ \\t]*|[ \\t]+)[\"']?)" MADE_UP, "[SECRET_REDACTED]", is_told_password},
    {"((?:^|[^A-Za-z0-9_" FOREIGN "-])(?:[Pp][Ww]|[Pp]assw?)[ \\t]*[:=][ \\t]*)" MADE_UP, "[SECRET_REDACTED]", is_typed_password},
    {"(?i)(\\b(?:wlan|wi-?fi|user(?:name)?/pass(?:word)?|credentials|login|zugangsdaten|anmeldedaten|identifiants|credenciales|credenziali)"
     "[ \\t]*:[ \\t]*[^ \\t\\r\\n]+[ \\t]*[/|,]?[ \\t]+)" MADE_UP, "[SECRET_REDACTED]", is_told_password},
    {"(?i)(\\b[a-z0-9_.-]+_(?:pass|pw)" SETS ")" VALUE, "[SECRET_REDACTED]", is_typed_password}, // DB_PASS=
    {"(?i)(\\b(?:[a-z0-9.]+[_.])?(?:pass|pw)" SETS ")" QUOTED_VALUE, "\"[SECRET_REDACTED]\""},
    {"(?i)(" TOKEN "[a-z0-9_-]*" SETS ")" VALUE, "[SECRET_REDACTED]", is_random_value},
    {R"((?i)(\b(?:pin|tan|otp|cvv|cvc)2?(?:[ -](?:code|number|nummer))?[ \t]*(?:is|ist|lautet|est|es|[:=])[ \t]*))" DIGITS, "[REDACTED_CODE]"},
    {"(?i)((?:" CODE_OF "|\\b(?:your|ihr|dein|votre|ton|su|tu|il tuo|seu) code|\\b(?:2fa|sms|door|gate|alarm|t\u00fcr|haus|garagen)[ -]?code(?: (?:of|for|vom|von|f\u00fcr|der) " PLAIN_WORD "(?: " PLAIN_WORD ")?)?)"
     "[ \\t]*(?:is|ist|lautet|est|es|\u00e8|[\u662f\u306f])?[:=\uff1a]?[ \\t]*)" DIGITS, "[REDACTED_CODE]"},
    {R"((\b(?:TAN|OTP|CVV2?|CVC2?)[ :]+)\d{3,8}\b)", "[REDACTED_CODE]"},
    {"(?i)(\\b(?:recovery|wiederherstellungs)[ -]?(?:key|schl\u00fcssel)[ :=]+)(?:[A-Z0-9]{4}-){4,}[A-Z0-9]{4}\\b", "[SECRET_REDACTED]"},
    {"(?i)((?:totp|2fa|otp|authenticator)[ -](?:secret|key|seed)[ :=]+)(?:[A-Z2-7]{4} ?){4,}", "[SECRET_REDACTED]"},
    {R"((?i)()\b\d{4,8}( (?:is your|ist ihr|ist dein|est votre|es tu|es su) [A-Za-z)" FOREIGN " -]{0,30}code)", "[REDACTED_CODE]"},
};
// clang-format on

// "name: value", "name := value"
std::string_view value_in(std::string_view match)
{
    std::string_view value = match.substr(std::min(match.find_first_of(":="), match.size()));
    if (value.empty()) // a wide colon
        value = match.substr(match.rfind("\uff1a"));
    return text::trim_end_chars(text::trim_start_chars(value, ":=> \t\xef\xbc\x9a"), ".)!?");
}

// Source text names types and other values there, settings and people the password itself.
bool is_typed_password(std::string_view match)
{
    static constexpr std::string_view TYPES[] = {"string", "str", "text", "char", "varchar", "bytes", "byte", "int",
        "integer", "number", "bool", "boolean", "true", "false", "none", "null", "nil", "undefined", "any", "void",
        "object", "self", "required", "optional", "option", "secretstr", "hidden", "password", "passwort"};
    constexpr size_t SHORTEST = 4;
    std::string_view const value = value_in(match);
    if (value.size() < SHORTEST || text::contains_any(value, {"(", "[", "{", "::", "->", "**", "\u2022"})
        || text::starts_with_any(value, {"$", "%", "&", "*", "/"}) || is_one_of(text::ascii_lower(value), TYPES))
        return false;
    bool const has_digit = std::ranges::any_of(value, text::is_ascii_digit);
    bool const is_path = std::ranges::all_of(value, [](char c) {
        return text::is_ascii_letter(c) || c == '.' || c == '_';
    }) && value.find_first_of("._") != value.npos;
    bool const is_variable = text::is_ascii_lower(value[0]) && std::ranges::all_of(value, text::is_ascii_letter)
        && std::ranges::any_of(value, text::is_ascii_upper);
    return has_digit || (!is_path && !is_variable);
}

// Behind "is", in the next line or only after a blank.
bool is_told_password(std::string_view match)
{
    // "the password of server01", "ein Passwort mit sha256"
    static constexpr std::string_view BEFORE_OTHERS[] = {"of", "for", "on", "in", "at", "by", "with", "from", "and",
        "or", "than", "like", "using", "via", "von", "f\u00fcr", "auf", "im", "am", "mit", "und", "oder", "als", "pour",
        "de", "du", "des", "avec", "et", "para", "do", "da", "con", "per", "di", "van", "voor", "met", "en"};
    static constexpr std::string_view TECHNICAL[] = {"sha", "md5", "aes", "rsa", "argon", "pbkdf", "oauth", "base64",
        "utf", "2fa", "mfa", "windows", "1password", "python", "http", "version", "\u00a7"};
    constexpr size_t SHORTEST = 6;
    auto const words = text::words(match);
    std::string_view const value =
        text::trim_end_chars(text::trim_start_chars(words.empty() ? "" : words.back(), "\"'"), ".)!?:");
    bool const is_name = value.find_first_of("_-") != value.npos && std::ranges::none_of(value, text::is_ascii_upper);
    return value.size() >= SHORTEST && value.find_first_of("/\\.([{=*") == value.npos && !is_name
        && !text::starts_with_any(text::ascii_lower(value), TECHNICAL)
        && !(words.size() > 1 && is_one_of(text::lower(words[words.size() - 2]), BEFORE_OTHERS));
}

// Explanations stand behind a colon, too: "passphrase: the one used to open the store".
bool is_phrase(std::string_view match)
{
    static constexpr std::string_view IN_SENTENCES[] = {"the", "a", "an", "to", "of", "for", "is", "or", "and", "used",
        "with", "in", "your", "if", "der", "die", "das"};
    std::string const phrase = text::lower(value_in(match));
    auto const words = text::words(phrase);
    return std::ranges::none_of(words, [](std::string_view word) { return is_one_of(word, IN_SENTENCES); });
}

bool is_random_value(std::string_view match)
{
    constexpr size_t SHORTEST = 8;
    std::string_view const value = value_in(match);
    return value.size() >= SHORTEST && is_typed_password(match) && std::ranges::any_of(value, text::is_ascii_digit)
        && std::ranges::any_of(value, text::is_ascii_letter);
}
} // namespace

static Redacted redact(std::string_view text, bool& inside_key)
{
    static TextRules const& rules = *new TextRules(RULES); // for good: a thread may still redact when the program ends
    Redacted result {std::string(text)};
    result.count = cut_private_keys(result.text, inside_key) + cut_recovery_phrases(result.text)
        + cut_password_columns(result.text);
    result.count += rules.apply(result.text);
    if (result.text == text)
        result.count = 0; // "password=[REDACTED]" was found again
    if (result.count > 0)
        REDACTED_TOKENS_TOTAL += result.count;
    return result;
}

Redacted redact_secrets_counted(std::string_view text)
{
    bool inside_key = false;
    return redact(text, inside_key);
}

std::string redact_secrets(std::string_view text)
{
    return redact_secrets_counted(text).text;
}

Redacted PieceRedactor::redact(std::string_view piece)
{
    return rules::redact(piece, m_in_private_key);
}

} // namespace vembra::rules
