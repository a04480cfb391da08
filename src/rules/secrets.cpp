#include "rules/secrets.h"

#include "base/base64.h"
#include "base/lists.h"
#include "base/text.h"
#include "rules/password_columns.h"
#include "rules/password_names.h"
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
    R"(|shp(?:at|ca|pa|ss)_[a-f0-9]{32})"                   // Shopify
    R"(|dapi[a-f0-9]{32})"                                  // Databricks
    R"(|rubygems_[a-f0-9]{48})"                             // RubyGems
    R"(|oy2[a-z0-9]{43})"                                   // NuGet
    R"(|(?:NRAK|PMAK)-[A-Za-z0-9-]{27,})"                   // New Relic, Postman
    R"(|EAAC[A-Za-z0-9]{60,}|ATATT[A-Za-z0-9_=-]{60,})"     // Facebook, Atlassian
    R"(|AC[a-f0-9]{32}:[a-f0-9]{32}|key-[a-f0-9]{32})"      // Twilio, Mailgun
    R"(|[MNO][A-Za-z0-9]{23,27}\.[A-Za-z0-9_-]{6}\.[A-Za-z0-9_-]{27,})" // Discord's bots
    R"(|nsec1[a-z0-9]{58})"                                 // Nostr
    R"()\b)"
    R"(|\$(?:[156y]|2[abxy]|apr1|argon2[A-Za-z0-9_]+|scrypt|pbkdf2[A-Za-z0-9_-]*)\$[A-Za-z0-9_./$=,+-]{20,})"; // of passwords, in lists of users

#define SECRET_NAME \
    "[a-z0-9_]*(?:api_?key|secret_?key|aws_secret|secret|token|password|passwd|pwd|private_key|access_key|credential)" \
    "[a-z0-9_]*"
#define QUOTED_VALUE R"re((?:"[^"\r\n]{6,}"|'[^'\r\n]{6,}'))re"

#define PASSWORD "(?:" PASSWORD_NAMES "|\\b(?:psk|psw)\\b)"
#define NAMES_IN_TEXT "(?:" PASSWORD_NAMES "|\\b(?:pw|pwd|psw|psk|clave|parole)\\b|비번|wpa[23]?[ -](?:psk|key)|(?:wi-?fi|wlan|network|netzwerk|router)[ -]?(?:key|pass|schlüssel|sleutel))"
#define ESCAPED_VALUE R"re((?:"(?:[^"\\\r\n]|\\.){6,}"|'(?:[^'\\\r\n]|\\.){6,}'))re"
#define TOKEN "(?:secret|token|pwd|credential|(?:api|access|private|secret|auth|encryption|signing|shared|master)[_-]?key|\\bclave)"
// Between a name and its value, in settings, source text and notes.
#define SETS "[\"'\\]*_]*(?:[ \\t]*(?::=|=>|[:=：→])|[ \\t]+->)(?:[*_]{1,2})?[ \\t]*`?"
#define VALUE "[^\\s\"'<>,;:=][^\\s\"'<>,;]+"
#define IS "(?:is|ist|lautet|wäre|est|c'est|es|è|é|er|är|on|jest|je|это|είναι|是|は|adalah|là)"
// One word behind a program's option, and what stands between the program and that.
#define WORD R"re((?:"[^"\n]*"?|'[^'\n]*'?|[^\s"']+))re"
#define REST "[^\\n|;&]*?\\s"
// Letters of all other scripts, near enough: naming each of them makes a pattern that takes long to build.
#define FOREIGN "\u00c0-\u1fff\u2070-\u2fff\u3040-\ufeff\uff10-\uff19\uff21-\U0010ffff"
#define CODE_NAMES "(?:(?:your|ihr|dein|votre|ton|su|tu|il tuo|seu) (?:code|codice|c[oó]digo)|code de (?:la |ma )?carte(?: bleue| bancaire)?|schloss[ -]?code|\\b(?:2fa|sms|door|gate|alarm|guard|garage|safe|tür|haus|garagen|sperr|entsperr)[ -]?code|(?:one-time|verification|security|login|authentication|confirmation)[ -](?:pass)?code" \
    "|(?:access|activation|unlock|entry|pairing)[ -]code|(?:bestätigungs|sicherheits|einmal|anmelde|freischalt|aktivierungs|zugangs)-?code|code (?:secret|pin)|code de (?:vérification|sécurité|confirmation)" \
    "|c[oó]digo (?:secreto|pin)|c[oó]digo de (?:verifica|seguridad|segurança|confirma)[a-z" FOREIGN "]*|codice (?:segreto|pin)|codice di (?:verifica|sicurezza|conferma)" \
    "|geheimzahl|pincode|verificatiecode|kod weryfikacyjny|код подтверждения|验证码|認証コード|인증번호)"
#define DIGITS R"(\d(?:[\d -]{2,8})\d\b)"
// What nobody would take for a word: letters and digits together.
#define IN_VALUE "[^ \\t\\r\\n\"'<>,;|]"
#define MADE_UP IN_VALUE "*(?:[A-Za-z]" IN_VALUE "*[0-9]|[0-9]" IN_VALUE "*[A-Za-z])" IN_VALUE "*"
#define PLAIN_WORD "[^ \\t\\r\\n0-9:=<>\"'.!?;()]+"

bool is_typed_password(std::string_view match);
bool is_typed_behind_option(std::string_view match);
bool is_random_value(std::string_view match);
bool is_told_password(std::string_view match);
bool is_said_password(std::string_view match);
bool is_said_in_list(std::string_view match);
bool is_said_in_call(std::string_view match);
bool is_random_key(std::string_view match);
bool is_in_groups(std::string_view match);
bool is_given(std::string_view match);
bool is_no_name(std::string_view match);
bool is_no_folder_or_message(std::string_view match);
bool is_defined(std::string_view match);
bool ends_with_number(std::string_view match);
bool is_strong(std::string_view match);
bool is_in_brackets(std::string_view match);
bool is_random_line(std::string_view match);
bool is_random_part(std::string_view match);
bool is_random_token(std::string_view match);
bool is_random_word(std::string_view match);
bool is_basic_login(std::string_view match);
bool is_said_before(std::string_view match);
bool is_phrase(std::string_view match);

// In the order in which they run, after the private keys.
#define PASSWORDS "(?i)" NAMES_IN_TEXT
#define IN_SECRET_NAMES "(?i)api_?key|secret|token|passw|pwd|private_key|access_key|credential"
#define LOGIN_OPTION "\\s(?:-[uUaA]|--user|--auth|--proxy-user)[ =]*[\"']?[A-Za-z0-9_.@]+[:,]"
#define COMMAND(PROGRAMS, OPTION) {"(\\b(?:" PROGRAMS ")\\b" REST OPTION ")" WORD, "[REDACTED]", nullptr, "\\b(?:" PROGRAMS ")\\b"}
constexpr TextRule RULES[] = {
    {PROVIDER_TOKENS, "[REDACTED_TOKEN]"},
    // Others begin with a name, too, and go on with what no name is like.
    {R"(((?:^|[\s"'`=:(\[{,;|>]|[^\x00-\x7f]))[A-Za-z][A-Za-z0-9]{0,9}(?:[_.-][A-Za-z0-9]{1,12}){0,3}[_.-][A-Za-z0-9]{20,}(?:_[A-Za-z0-9]+)?\b)", "[REDACTED_TOKEN]", is_random_token, "[_.-][A-Za-z0-9]{20}"},
    {R"((\b1//0)[A-Za-z0-9_-]{40,})", "[REDACTED_TOKEN]"}, // Google's, for good
    {R"((\b[Bb]asic\s+)[A-Za-z0-9+/]{8,}={0,2})", "[REDACTED_TOKEN]", is_basic_login},
    {R"((?i)(\bauthorization\s*:\s*digest\s+)[^\r\n]+)", "[REDACTED_TOKEN]"},
    {R"((?i)(\b(?:token|(?:secret|private|api|access|signing)[ _-]?key)\s+(?:0x)?)[A-Za-z0-9+/=_-]{24,})", "[REDACTED_TOKEN]", is_random_word},
    {R"((?i)(\bauthorization\s*:\s*bearer\s+|\bbearer\s+)[A-Za-z0-9._~+/=-]{16,})", "[REDACTED_TOKEN]"},
    {R"re((?i)(\bConvertTo-SecureString\s+(?:-String\s+)?)["'][^"'\n]+["'])re", "[REDACTED]"},
    {R"re((?i)((?:^|[^A-Za-z0-9_-])--?(?:[a-z0-9]+[-_])*(?:api[-_]?key|access[-_]?token|auth[-_]?token|client[-_]?secret|secret[-_]?key|password|passwd)(?:\s+|=))["']?[^\s"']{6,}["']?)re",
        "[REDACTED]", is_typed_behind_option},
    {R"((?i)(\b(?:postgres(?:ql)?|mysql|mariadb|mongodb(?:\+srv)?|rediss?|amqps?)://[^/\s:@]*:)[^@\s]+(@))",
        "[REDACTED]"},
    {R"((?i)((?:\b[a-z][a-z0-9+.-]*:)?//[^/\s:@<\[]*:)[^@\s/<]+(@))", "[REDACTED]"},
    {R"((://)[A-Za-z0-9_-]{20,}(@))", "[REDACTED]"},
    {R"((?i)(/(?:reset|password|magic|verify|confirm|activate|invite|login|signin)[a-z_-]*(?:/|\?[a-z_]+=))[A-Za-z0-9_-]{20,})", "[REDACTED]", is_random_part},
    {R"((?i)([?&#](?:token|auth_token|access_token|refresh_token|id_token|api_key|apikey|secret|client_secret|code|password|passwd|session_key|sig|signature|x-amz-signature|x-amz-security-token)=)[^&#\s]+)",
        "[REDACTED]"},
    {R"((Private-Lines: \d+\s+)(?:[A-Za-z0-9+/=]{20,}\s*)+)", "[REDACTED_PRIVATE_KEY]\n"}, // PuTTY's
    {R"(((?:hooks\.slack\.com/(?:services|workflows|triggers)|discord(?:app)?\.com/api/webhooks/\d+)/)[A-Za-z0-9/_-]{20,})", "[REDACTED_TOKEN]"},
    // Commands, as they stand in scripts and in the titles of terminals. Their names and options are ASCII, and a class of
    // all letters would make these patterns many times as large.
    COMMAND("(?:mysql|mariadb)[A-Za-z0-9_-]*", "-p"),
    {"(\\b(?:curl|wget|https?|xh|svn)\\b" REST "(?:-u|-a|--user|--auth|--proxy-user)[ =]*[\"'][^:\"'\\n]+:)[^\"'\\n]+([\"'])", "[REDACTED]", nullptr, LOGIN_OPTION},
    {"(\\b(?:curl|wget|https?|xh|ab|svn|ftp|lftp)\\b" REST "(?:-u|-U|-A|-a|--user|--auth|--proxy-user)[ =]*[\"']?[^\\s:\"',]+[:,])" WORD, "[REDACTED]", nullptr, LOGIN_OPTION},
    COMMAND("sshpass|(?:docker|podman|helm registry|az|oc) login|mongo(?:sh|dump|restore)?|7z[ar]?|(?:un)?rar|rdesktop|psexec", "-h?p\\s*"),
    COMMAND("curl", "(?:-b|--cookie)[ =]*[\"']?[^\\s=\"']+="),
    COMMAND("(?:un)?zip|mosquitto_[A-Za-z0-9_]+|sqlcmd|osql|bcp", "-P\\s*"),
    COMMAND("redis-cli", "-a\\s*"),
    COMMAND("ldap[A-Za-z0-9_]+", "-w\\s*"),
    COMMAND("xfreerdp", "/p:"),
    COMMAND("snmp[A-Za-z0-9_]+", "-A\\s*"),
    COMMAND("snmp[A-Za-z0-9_]+", "-X\\s*"),
    COMMAND("smbclient|rpcclient|net (?:ads|rpc)", "-U\\s*[\"']?[^\\s%\"']+%"),
    COMMAND("sqlplus|impdp|expdp|rman", "[A-Za-z0-9_.]+/"),
    COMMAND("schtasks", "/rp\\s+"),
    COMMAND("rclone", "(?:pass|obscure)\\s+"),
    COMMAND("kubectl create secret", "--from-literal=[^\\s=]+="),
    COMMAND("ansible-vault encrypt_string", ""),
    COMMAND("ssh-keygen", "-N\\s*"),
    COMMAND("openssl enc", "-k\\s+"),
    COMMAND("nmcli", "password\\s+"),
    COMMAND("net use", "/user:\\S+\\s+"),
    {R"((\bqpdf\b[^\n]*\s--encrypt\s+)\S+\s+\S+)", "[REDACTED]", nullptr, "\\bqpdf\\b"},
    {R"((\s(?:-[uo]?pw|(?:input|owner|user)_pw)[ \t]+))" WORD, "[REDACTED]", is_given},
    {R"((\b(?:requirepass|masterauth|wpa_passphrase\s+\S+|openssl\s+passwd(?:\s+-\S+)*|htpasswd\s+-[A-Za-z0-9_]*b[A-Za-z0-9_]*\s+\S+\s+\S+)\s+)[^\s-]\S*)", "[REDACTED]"},
    {R"((?i)((?:#define|%define|\benv|\bsetenv|\bsetx|\bset -[a-z]*x[a-z]*|\bconfig(?:ure)? set)\s+(?:[A-Za-z0-9_/.:-]*[_:/])?(?:)" SECRET_NAME R"(|[A-Za-z0-9_]*pass|[A-Za-z0-9_]*pw)[ \t]+))" WORD, "[REDACTED]", is_defined, "(?i)(?:#define|%define|\\benv|\\bsetenv|\\bsetx|set -[a-z]*x|config(?:ure)? set)\\s"},
    {R"re((?i)(\bnet\s+use\s+(?:\S:\s+)?\\\\\S+\s+)[^\s/]\S*)re", "[REDACTED]", nullptr, "(?i)\\bnet\\s+use\\s"},
    {R"re((?i)(\bnet\s+user\s+[^\s/]+\s+)[^\s/]\S*(\s+/))re", "[REDACTED]"},
    {R"((\b(?:secret-tool|sudo|chpasswd|vncpasswd|kinit|cryptsetup|gpg)\b[^\n]*<<<\s*))" WORD, "[REDACTED]", nullptr, "<<<"},
    {R"re((?i)(assword:?\s*["'}][^\n]*\n?[^\n]*\bsend\s+(?:--\s+)?")[^"\\\n]+)re", "[REDACTED]", nullptr, "\\bsend\\s"}, // expect's scripts
    {R"re((?i)((?:basic_?auth|log_?in|sign_?in|authenticate|credentials?|getConnection|wifi\.begin)\((?:[^()"'\n]*,)?\s*|\bauth\s*=\s*\(\s*)["'][^"'\n]*["']\s*,\s*["'][^()\n]*["'])re", "[REDACTED]", nullptr, "(?i)(?:auth|log_?in|sign_?in|authenticate|credentials?|getConnection|begin)\\s*(?:=\\s*)?\\("},
    {R"re((?i)([a-z_]*passw(?:or)?d\(\s*)["'][^\s"']+["'](\s*\)))re", "[REDACTED]", is_said_in_call},
    {R"((?i)(\b(?:set-)?cookie2?["']?\s*:\s*["']?)[^\s=;"'\[]+=[^"'\r\n]+)", "[REDACTED]", nullptr, "(?i)cookie"},
    {R"re((?i)(\bauthorization["']?\s*[:=,]\s*["']?(?:token|basic|digest|apikey)\s+)[A-Za-z0-9._~+/=-]{8,})re", "[REDACTED_TOKEN]"},
    {R"re(("auth"\s*:\s*")[A-Za-z0-9+/=]{8,})re", "[REDACTED_TOKEN]"},
    {R"((\b)LS0tLS1CRUdJTi[A-Za-z0-9+/=]+)", "[REDACTED_PRIVATE_KEY]"}, // what "-----BEGIN" is in Base64
    {R"((\blogin\s+\S+\s+password\s+)[^\s{$<]\S*([ \t]*(?:[\r\n#]|$|machine\b|account\b)))", "[REDACTED]"}, // .netrc
    {R"re((?i)(\b(?:user|grant)\b[^;\n]*\bidentified\b[^;'"\n]*\bby\s+|\bwith\s+(?:encrypted\s+)?password\s+)(?:'[^'\n]+'|"[^"\n]+"))re", "[REDACTED]", nullptr, "(?i)identified|password"},
    {R"((\s--[a-z-]*(?:token|secret|api-?key)(?:[ \t]+|=))[A-Za-z0-9._/+=-]{16,})", "[REDACTED]"},
    {R"((\s-pass(?:in|out)?\s+pass:))" WORD, "[REDACTED]"},
    {R"((\s--?(?:[a-z]+-)*(?:store|key|dest|src)?pass(?:phrase)?(?:[ \t]+|=)))" WORD, "[REDACTED]", is_given},
    {R"((\becho\s+(?:-[A-Za-z0-9_]+\s+)?))" WORD R"((\s*\|\s*(?:sudo\s+(?:-[A-Za-z0-9_]+\s+)*-[A-Za-z0-9_]*S|(?:sudo\s+)?(?:chpasswd|passwd|smbpasswd|cryptsetup|kinit)|(?:docker|podman)\s+login)\b))", "[REDACTED]", nullptr, "\\becho\\s"},
    {R"re((?i)(\b(?:define|setenv|putenv|set_?(?:config|option|env|var)?)\s*\(\s*["'])re" SECRET_NAME R"re(["']\s*,\s*))re" QUOTED_VALUE, R"("[SECRET_REDACTED]")", nullptr, IN_SECRET_NAMES},
    {R"re((?i)(\bset\s+password\b[^;\n=]*=\s*)["'][^"'\n]+["'])re", "[REDACTED]", nullptr, "(?i)\\bset\\s+password\\b"},
    {R"re((?i)(\b(?:pragma\s+key\s*=|attach\b[^;\n]*\skey)\s*)["'][^"'\n]+["'])re", "[REDACTED]", nullptr, "(?i)\\b(?:pragma|attach)\\s"},
    {R"((?i)(\binsert\s+into\b[^;()]*\([^()]*passw[^()]*\)\s*values\s*)\([^;\n]*)", "[REDACTED]", nullptr, "(?i)\\binsert\\s+into\\b"},
    // The names of what is assigned stay.
    {"(?i)(" PASSWORD "[A-Za-z0-9_" FOREIGN "-]*" "[\"'\\])]*(?::|[ \\t]*=>?)[ \\t]*[rbu]?#*)" ESCAPED_VALUE, "\"[SECRET_REDACTED]\"", is_no_name, PASSWORDS},
    {R"((?i)(\b)" SECRET_NAME R"(\b\s*(?::[^=\r\n]+)?=>?\s*))" QUOTED_VALUE, R"("[SECRET_REDACTED]")", nullptr, IN_SECRET_NAMES},
    {R"re((?i)(["']?)re" SECRET_NAME R"re(["']?\s*:\s*))re" QUOTED_VALUE, R"("[SECRET_REDACTED]")", is_no_folder_or_message, IN_SECRET_NAMES},
    {R"re((?i)(<[A-Za-z0-9_:.-]*(?:password|passwd|pwd|secret|api_?key)>)[^<>\s][^<>\n]*(</))re", "[SECRET_REDACTED]", nullptr, IN_SECRET_NAMES},
    {R"re((?i)((?:key|name)=["'][^"'\n]*(?:password|passwd|pwd|secret|api_?key)["']\s+value=["'])[^"'\n]+(["']))re", "[SECRET_REDACTED]", nullptr, IN_SECRET_NAMES},
    {R"re((?i)(<[^<>\n]*\b(?:key|name)=["'][^"'\n]*(?:password|passwd|pwd|secret|api_?key|token)["'][^<>\n]*>)[^<>\s][^<>\n]*(</))re", "[SECRET_REDACTED]", nullptr, IN_SECRET_NAMES},
    // Where a name and its value are two settings.
    {R"re((?i)(\b(?:name|key|variable)["']?\s*[:= ]\s*["']?)re" SECRET_NAME R"re(["']?[,;]?\s*\{?\s*["']?(?:value|default)["']?\s*[:=]\s*["']?)[^\s"',{}$][^"',\n]{5,})re", "[SECRET_REDACTED]", nullptr, IN_SECRET_NAMES},
    {"(?i)((?:pass ?phrase|phrase secrète|frase (?:secreta|segreta))" SETS ")(?:[a-z0-9]+[ -]){2,9}[a-z0-9]+", "[SECRET_REDACTED]", is_phrase, "(?i)phrase|frase"},
    {"(?i)(" PASSWORD_NAMES SETS ")(?:[a-z]{4}[ -]){3}[a-z]{4}\\b", "[SECRET_REDACTED]", nullptr, PASSWORDS}, // for one program
    {"(?i)(" PASSWORD_NAMES "[A-Za-z0-9_" FOREIGN "-]*:[ \\t]*[|>][+-]?[ \\t]*\\r?\\n[ \\t]+)[^\\r\\n]+", "[SECRET_REDACTED]", nullptr, PASSWORDS}, // YAML
    {"(?i)(" PASSWORD "[A-Za-z0-9_" FOREIGN "-]*" SETS ")" VALUE, "[SECRET_REDACTED]", is_typed_password, PASSWORDS},
    {"(?i)(" PASSWORD_NAMES "[A-Za-z_" FOREIGN "-]*[ \\t]+(?:for|für|vom?|zum?r?|of|to|pour|d[eu]\\b|para|per|voor|till|\\()[A-Za-z0-9_" FOREIGN " ()@.-]{0,30}(?:->|=>|[:：→])[ \\t]*)" VALUE, "[SECRET_REDACTED]", is_typed_password, PASSWORDS},
    {"(?i)(" NAMES_IN_TEXT "[A-Za-z_" FOREIGN "-]*(?:[ \\t]+" PLAIN_WORD "){0,4}?(?:[ \\t]\\([^()\\n]{1,20}\\))?(?:[*_]{0,2}[ \\t]*(?:[:→]|->)[*_]{0,2}[ \\t]*`?|(?:[ \\t]*" IS "|'s|’s)[ \\t]+|[ \\t]*(?:は|是|는|은)[ \\t]*)[\"'“„«]?)" VALUE, "[SECRET_REDACTED]", is_said_password, PASSWORDS},
    {"(?i)(" NAMES_IN_TEXT "[A-Za-z_" FOREIGN "-]*(?:[ \\t]+" PLAIN_WORD "){0,4}(?:[ \\t]\\([^()\\n]{1,20}\\))?[:=>]*(?:(?:[ \\t]*\\r?\\n){1,2}[ \\t]*|[ \\t]+)(?:[0-9][ \\t]+)?[\"']?)" MADE_UP, "[SECRET_REDACTED]", is_told_password, PASSWORDS},
    {"(?i)(" PASSWORD_NAMES "[ \\t]+\\()[^\\s()]+(\\))", "[SECRET_REDACTED]", is_in_brackets, PASSWORDS},
    {"(?i)(\"" PASSWORD_NAMES "\",[ \\t]*\")[^\"\\n]+(\")", "[SECRET_REDACTED]", is_said_in_call, PASSWORDS}, // a table of two columns
    {"(?i)()" MADE_UP "([ \\t]+(?:is|as|ist|als|est|comme|es|como)[ \\t]+(?:" PLAIN_WORD "[ \\t]+){0,2}" PASSWORD_NAMES ")", "[SECRET_REDACTED]", is_said_before, PASSWORDS},
    {"((?:^|[^A-Za-z0-9_-])(?:(?:[Pp][Ww]|[Pp]assw?)[ \\t]*[:=]|PASS=)[ \\t]*)" MADE_UP, "[SECRET_REDACTED]", is_typed_password},
    {"(?i)(\\b(?:wlan|wi-?fi|user(?:name)?/pass(?:word)?|credentials|creds|login|zugangsdaten|anmeldedaten|identifiants|credenciales|credenziali)"
     "[ \\t]*:[ \\t]*[^ \\t\\r\\n]+[ \\t]*[/|,]?[ \\t]+)" MADE_UP, "[SECRET_REDACTED]", is_told_password, "(?i)(?:wlan|wi-?fi|pass|cred(?:ential)?s|login|daten|identifiants|credenciales|credenziali)[ \\t]*:"},
    {"(?i)(\\b(?:master|encryption|signing|shared|auth)[_-]?key[\"']?[ \\t]*[:=][ \\t]*)" QUOTED_VALUE, "\"[SECRET_REDACTED]\""},
    {"(?im)(^auth[ \\t]*=[ \\t]*)" MADE_UP, "[SECRET_REDACTED]", is_told_password},
    {"(?i)((?:schlüssel|clé|clave|chiave|chave|sleutel|nyckel|klucz|klíč|ключ)[ \\t]*:[ \\t]*)" VALUE, "[SECRET_REDACTED]", is_strong},
    {R"((\b[A-Za-z0-9_.-]+:)[^\s@:/"']+(@(?:tcp|unix)\())", "[REDACTED]"}, // Go's databases
    {R"re((?i)(\b(?:passwords|passwd|pins)["']?\s*[:=]\s*)\{[^{}]+\})re", "[SECRET_REDACTED]", is_said_in_list},
    {"(?i)(;[ \\t]*pwd=)[^\\s;\"']+", "[SECRET_REDACTED]"},
    {R"re((\b(?:root|admin|administrator|guest) ?[/:] ?)[^\s"'<>,;:@/\\().]{8,})re", "[SECRET_REDACTED]", is_strong},
    {R"((?i)(\buser\s+\S+\s+pass\s+)\S+)", "[SECRET_REDACTED]", is_said_password},
    {R"re((@[A-Za-z0-9.-]+\.[a-z]{2,}[ \t]*[/|,]?[ \t]*\r?\n?[ \t]*)[^\s"'<>,;:@/\\()]{8,})re", "[SECRET_REDACTED]", is_strong},
    {"(?i)(\\b[a-z0-9_.-]+_(?:pass|pw)" SETS ")" VALUE, "[SECRET_REDACTED]", is_typed_password, "(?i)(?:pass|pw)" SETS}, // DB_PASS=
    {"(?i)(\\b(?:[a-z0-9.]+[_.])*(?:pass|pw)" SETS ")" QUOTED_VALUE, "\"[SECRET_REDACTED]\"", nullptr, "(?i)(?:pass|pw)" SETS},
    {"(?i)(" TOKEN "[a-z0-9_-]*" SETS "[\"']?)" VALUE, "[SECRET_REDACTED]", is_random_value, "(?i)" TOKEN},
    {"(?i)((?:schlüssel|clé|clave|chiave|chave|sleutel|nyckel|klucz|klíč|ключ|密钥|密鑰|キー|키)(?:[ -]api)?" SETS ")[A-Za-z0-9+/=_-]{20,}", "[SECRET_REDACTED]", is_random_key},
    {"(?i)(\\b(?:(?:public|host|ssh)[ -])?(?:key|token|secret|schlüssel|clé|clave)\\b[^\\n-]*\\r?\\n\\s*)[A-Za-z0-9+/=_-]{24,}", "[SECRET_REDACTED]", is_random_line, "(?i)\\b(?:key|token|secret|schlüssel|clé|clave)\\b[^\\n-]*\\r?\\n\\s*[A-Za-z0-9+/=_-]{24}"},
    {"(?i)(\\b[a-z0-9_]*key[a-z0-9_]*" SETS "[\"']?(?:base64:)?)[A-Za-z0-9+/=_-]{20,}", "[SECRET_REDACTED]", is_random_key, "(?i)key[a-z0-9_]*" SETS},
    {R"((?m)(^[^\s:]+:(?:\d{4,5}|\*):[^\s:]+:[^\s:]+:)[^\s:]+$)", "[REDACTED]", nullptr, ":(?:[0-9]{4,5}|\\*):"}, // .pgpass
    {"(?i)((?:\\b(?:pin|puk|tan|otp|cvv|cvc)|暗証番号)[12]?(?:[ -](?:code|number|nummer))?(?: (?:of|for|to|vom|von|für|der|zur|de|du|per|para)(?: " PLAIN_WORD "){1,3})?[*_]{0,2}(?:[ \\t]*" IS ":?|['’]s|[ \\t]*[:=])[*_]{0,2}[ \\t]*`?)" DIGITS, "[REDACTED_CODE]", nullptr, "(?i)\\b(?:pin|puk|tan|otp|cvv|cvc)[12]?\\b|暗証番号"},
    {"(?i)(" CODE_NAMES "(?: (?:for|vom|von|fürs?|der|de|du|del) " PLAIN_WORD "(?: " PLAIN_WORD ")?)?"
     "[ \\t]*" IS "?[:=：]?[ \\t]*)(?:" DIGITS "|(?-i:[A-Z0-9]{2,6}(?:-[A-Z0-9]{2,6})+\\b|(?:[A-Z]+[0-9]|[0-9]+[A-Z])[A-Z0-9]{2,6}\\b))", "[REDACTED_CODE]", ends_with_number, "(?i)" CODE_NAMES},
    {R"((\b(?:PUK[12]?|TAN|OTP|CVV2?|CVC2?)[ :]+)\d{3,8}\b)", "[REDACTED_CODE]"},
    {R"((\bPIN[12]?[ :]+)\d{4,8}\b)", "[REDACTED_CODE]"},
    {R"((?im)(^(?:code|kode?|код|c[oó]digo|codice)[ :]+)\d{6}\b)", "[REDACTED_CODE]"},
    {R"((?i)(\buse )\d{3} ?\d{3}( to (?:verify|log|sign|confirm|complete)))", "[REDACTED_CODE]"},
    {R"((?i)(\bverify with )\d{3} ?\d{3}\b)", "[REDACTED_CODE]"},
    {R"((?i)(\bcv[cv]2?[ :]+)\d{3,4}\b)", "[REDACTED_CODE]"},
    {R"((?i)(\b(?:code|otp) )\d{4,8}( (?:to|zum|zur|pour|para|per) (?:sign|log|verif|confirm|complete|authenticate|anmeld|bestätig|connect|iniciar|accedere)))", "[REDACTED_CODE]"},
    // Codes that open an account again stand in groups, one after the other or in a list.
    {"(?i)(\\b(?:(?:recovery|backup|rescue|emergency|setup|reset|wiederherstellungs|sicherungs|notfall|einmal|totp|2fa|mfa|otp|authenticator)[ -]?(?:keys?|codes?|secret|seed|schlüssel)"
     "|codes? de (?:secours|récupération)|c[oó]digos? de (?:recuperación|recuperação|respaldo)|codici di recupero)"
     "[ \\t]*(?:" IS "|[:=：])?\\s+(?:(?:\\d{1,2}[.)]|[•·*-])\\s+)?)"
     "(?:[A-Z]{2}-)?[A-Za-z0-9]{4,10}(?:[ \\t,;-]*(?:\\r?\\n)?(?:\\d{1,2}[.)])?[ \\t•·*-]*\\b[A-Za-z0-9]{4,10}\\b){1,40}", "[SECRET_REDACTED]", is_in_groups, "(?i)(?:recovery|backup|rescue|emergency|setup|reset|rungs|notfall|einmal|totp|[2m]fa|otp|authenticator)[ -]?(?:key|code|se|schl)|codes? de |c[oó]digos? de |codici di "},
    {R"((?i)(\b(?:totp|2fa|mfa|otp) (?:secret|key|seed)[ :]+)(?-i:[A-Z2-7]{16,}))", "[SECRET_REDACTED]"},
    {R"((?i)()\b(?:\d{3}[ -]\d{3}|\d{4,8})( (?:is your|ist ihr|ist dein|est votre|es tu|es su) [A-Za-z)" FOREIGN " -]{0,30}code)", "[REDACTED_CODE]", nullptr, "(?i)\\d (?:is your|ist|est votre|es tu|es su) "},
};
// clang-format on

// "name: value", "name := value", "name -> value"
std::string_view value_in(std::string_view match)
{
    size_t begin = match.size();
    for (std::string_view const sign : {":", "=", "->", "：", "→"})
        begin = std::min(begin, match.find(sign));
    std::string_view value = text::trim_start_chars(match.substr(begin), ":=-> \t");
    for (std::string_view const sign : {"：", "→"})
        value.remove_prefix(value.starts_with(sign) ? sign.size() : 0);
    value = text::trim(value);
    return text::trim_end_chars(value, ".:)}!?");
}

// Source text names types and other values there, settings and people the password itself.
bool is_typed_password(std::string_view match)
{
    static constexpr std::string_view TYPES[] = {"string", "str", "text", "char", "varchar", "bytes", "byte", "int",
        "integer", "number", "bool", "boolean", "true", "false", "none", "null", "nil", "undefined", "any", "void",
        "object", "self", "required", "optional", "option", "secretstr", "hidden", "password", "passwort", "!vault"};
    constexpr size_t SHORTEST = 4;
    std::string_view const value = value_in(match);
    if (value.size() < SHORTEST || value.ends_with("_t")
        || text::contains_any(value, {"(", "[", "{", "::", "->", "**", "\u2022"})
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

bool is_technical(std::string_view value)
{
    static constexpr std::string_view TECHNICAL[] = {"sha", "md5", "aes", "rsa", "argon", "pbkdf", "oauth", "base64",
        "utf", "2fa", "mfa", "windows", "1password", "python", "http", "version", "pkcs", "rfc", "socks", "latin", "§"};
    return text::starts_with_any(text::ascii_lower(value), TECHNICAL);
}

// Behind "is", in the next line or only after a blank.
bool is_told_password(std::string_view match)
{
    // "the password of server01", "ein Passwort mit sha256"
    static constexpr std::string_view BEFORE_OTHERS[] = {"of", "for", "on", "in", "at", "by", "with", "from", "and",
        "or", "than", "like", "using", "via", "von", "für", "auf", "im", "am", "mit", "und", "oder", "als", "pour",
        "de", "du", "des", "avec", "et", "para", "do", "da", "con", "per", "di", "van", "voor", "met", "en"};
    constexpr size_t SHORTEST = 6;
    auto const words = text::words(match);
    std::string_view const value =
        text::trim_end_chars(text::trim_start_chars(words.empty() ? "" : words.back(), "\"'"), ".)!?:");
    bool const is_name = value.find_first_of("_-") != value.npos && std::ranges::none_of(value, text::is_ascii_upper);
    return value.size() >= SHORTEST && value.find_first_of("/\\.([{=") == value.npos && value.front() != '*' && !is_name
        && !is_technical(value)
        && !(words.size() > 1 && is_one_of(text::lower(words[words.size() - 2]), BEFORE_OTHERS));
}

// "The password is …": what follows may also tell something of it.
bool is_said(std::string_view value)
{
    constexpr size_t SHORTEST = 5;
    value = text::trim_end_chars(text::trim_chars(value, "\"'*`"), ".,)!?:”“»");
    bool const has_digit = std::ranges::any_of(value, text::is_ascii_digit);
    bool const has_letter = std::ranges::any_of(value, text::is_ascii_letter);
    bool const has_sign = value.find_first_of("!#$%&*+@^~", 1) != value.npos;
    size_t const dot = value.rfind('.');
    bool const is_file = dot != value.npos && value.size() - dot <= 5
        && std::ranges::all_of(value.substr(dot + 1), text::is_ascii_lower);
    bool const is_measure = !value.empty() && text::is_ascii_digit(value.front()) && text::contains(value, '-');
    constexpr size_t SHORTEST_CODE = 6; // shorter numbers count something
    if (value.size() >= SHORTEST_CODE && std::ranges::all_of(value, text::is_ascii_digit))
        return true;
    return value.size() >= SHORTEST && ((has_digit && has_letter) || has_sign) && !is_file && !is_measure
        && value.find_first_of("/\\([{<=") == value.npos && !is_technical(value);
}

bool is_said_password(std::string_view match)
{
    std::string_view const last = text::words(match).back();
    size_t const colon = match.find(':');
    bool const is_joined = colon < match.size() && match.data() + colon >= last.data();
    return is_said(is_joined ? match.substr(colon + 1) : last);
}

// "set_password("Kingfisher7")"
bool is_said_in_call(std::string_view match)
{
    size_t const end = match.find_last_of("\"'");
    size_t const begin = match.find_last_of("\"'", end - 1);
    return is_said(match.substr(begin + 1, end - begin - 1));
}

// "{'ada': 'Kingfisher7'}"
bool is_said_in_list(std::string_view match)
{
    return std::ranges::any_of(text::split(match.substr(match.find('{')), ","), [](std::string_view entry) {
        return is_said(text::trim_chars(text::trim(entry.substr(entry.find(':') + 1)), "\"'}\r\n "));
    });
}

bool is_in_brackets(std::string_view match)
{
    return is_said(match.substr(match.find('(') + 1, match.size() - match.find('(') - 2));
}

bool is_said_before(std::string_view match)
{
    return is_said(text::words(match).front());
}

// People and programs write names in words. What comes out of a dice changes between small letters, capitals and digits
// at nearly every second character. Digests and numbers of records have no other letters than these.
bool is_random(std::string_view value)
{
    if (value.find_first_not_of("0123456789abcdefABCDEF") == value.npos)
        return false;
    auto const kind = [](char c) { return text::is_ascii_digit(c) ? 0 : text::is_ascii_upper(c) ? 1 : 2; };
    size_t changes = 0;
    for (size_t i = 1; i < value.size(); ++i)
        changes += kind(value[i]) != kind(value[i - 1]);
    return changes * 5 >= value.size() * 2;
}

bool is_made_by_dice(std::string_view value) // of a key, which may also be hexadecimal
{
    constexpr size_t LONG = 32;
    return is_random(value)
        || (value.size() >= LONG && value.find_first_not_of("0123456789abcdefABCDEFx") == value.npos);
}

bool is_random_key(std::string_view match)
{
    static constexpr std::string_view NO_SECRETS[] = {
        "pub", "sha", "md5", "cache", "sort", "primary", "foreign", "host", "idempot"};
    std::string_view const value = text::trim_chars(value_in(match), "\"' `");
    return std::ranges::any_of(value, text::is_ascii_digit) // others are names of functions
        && is_made_by_dice(value)
        && !text::contains_any(text::ascii_lower(match.substr(0, match.find_first_of(":="))), NO_SECRETS);
}

// Words may stand there as well: "Recovery codes open an account once".
bool is_in_groups(std::string_view match)
{
    auto const has_digit = [](std::string_view group) { return std::ranges::any_of(group, text::is_ascii_digit); };
    auto const has_both = [&](std::string_view group) {
        return has_digit(group) && std::ranges::any_of(group, text::is_ascii_letter);
    };
    std::string_view const codes = match.substr(std::min(match.find_first_of("0123456789"), match.size()));
    auto const groups = text::alphanumeric_runs(codes);
    auto const mixed = size_t(std::ranges::count_if(groups, has_both));
    return groups.size() > 1 && (mixed * 2 >= groups.size() || (has_digit(groups[0]) && has_digit(groups[1])));
}

bool is_random_token(std::string_view match)
{
    if (text::contains_any(match, {"sha1-", "sha256-", "sha384-", "sha512-"})) // of packages, in lists of them
        return false;
    return std::ranges::any_of(text::alphanumeric_runs(match), [](std::string_view part) {
        constexpr size_t SHORTEST = 20;
        return part.size() >= SHORTEST && std::ranges::any_of(part, text::is_ascii_digit) && is_random(part);
    });
}

bool is_random_word(std::string_view match)
{
    return is_made_by_dice(text::words(match).back());
}

// "PWD": "/home/ada" is where somebody works, and "NoToken": "This is none" what a program says.
bool is_no_folder_or_message(std::string_view match)
{
    size_t const end_of_name = std::min(match.find(':'), match.size());
    std::string const name = text::ascii_lower(match.substr(0, end_of_name));
    std::string_view const value = text::trim(match.substr(end_of_name));
    bool const is_message = text::contains(name, "token") && !text::contains_any(name, {"passw", "secret"})
        && text::words(value).size() > 3;
    return !is_message && (!text::contains(name, "pwd") || !text::contains(match, "\"/"));
}

bool ends_with_number(std::string_view match)
{
    return std::ranges::any_of(text::words(match).back(), text::is_ascii_digit);
}

bool is_random_part(std::string_view match)
{
    return is_random(match.substr(match.find_last_of("/=") + 1));
}

// "Copy your new key now:", and then the key.
bool is_random_line(std::string_view match)
{
    return !text::contains_any(
               text::ascii_lower(match.substr(0, match.find('\n'))), {"public", "host", "fingerprint", "ssh"})
        && is_random_word(match);
}

// Behind somebody's address: nothing but a password has letters of both kinds and digits or signs.
bool is_strong(std::string_view match)
{
    std::string_view const value = text::words(match).back();
    auto const has = [&](auto const& is_kind) { return std::ranges::any_of(value, is_kind); };
    return !text::contains(value, '@') && has(text::is_ascii_lower) && has(text::is_ascii_upper)
        && (has(text::is_ascii_digit) || value.find_first_of("!#$%&*+?^~") != value.npos);
}

bool is_basic_login(std::string_view match)
{
    auto const login = base64_decode(text::words(match).back());
    return login && text::contains(std::string_view(reinterpret_cast<char const*>(login->data()), login->size()), ':');
}

// "PASSPHRASE_LOCKED" and "ofOthers" are names in source text.
bool is_no_name(std::string_view match)
{
    std::string_view const value = text::trim_chars(match.substr(match.find_last_of("\"'", match.size() - 2)), "\"'");
    bool const is_in_capitals = text::contains(value, '_')
        && std::ranges::all_of(value, [](char c) { return text::is_ascii_upper(c) || c == '_'; });
    bool const is_joined = !value.empty() && text::is_ascii_lower(value.front())
        && std::ranges::all_of(value, text::is_ascii_letter) && std::ranges::any_of(value, text::is_ascii_upper);
    return !is_in_capitals && !is_joined;
}

// An option may name the place of a password instead.
bool is_given(std::string_view match)
{
    match = text::trim_start(match);
    size_t const end_of_name = std::min(match.find_first_of(" \t\r\n="), match.size());
    std::string_view const value = text::trim_chars(match.substr(end_of_name), " \t\r\n=\"'");
    return !value.empty()
        && !text::starts_with_any(value, {"-", "$", "/", "\\", "~", "<", "%", "[", "{", "(", "env:", "file:", "pass:"});
}

// In C, only what is quoted is a text: "#define NO_SECRET OPTION_BIT(0)".
bool is_defined(std::string_view match)
{
    std::string_view const value = text::words(match).back();
    bool const is_name = match.starts_with("#define") && !value.ends_with('"');
    return value != "\\" && !std::ranges::all_of(value, text::is_ascii_digit) && !is_name
        && !text::starts_with_any(value, {"$", "{", "(", "<", "%"});
}

// Manuals speak of options, too: "the --password option", "--password  Tells the password".
bool is_typed_behind_option(std::string_view match)
{
    static constexpr std::string_view IN_MANUALS[] = {
        "option", "options", "argument", "parameter", "switch", "setting", "command", "instead", "should", "without"};
    match = text::trim_start(match);
    std::string_view const value = text::trim_chars(text::words(match).back(), "\"'`.,;:)");
    bool const is_far = match.find_first_of("\r\n") != match.npos || text::contains(match, "  ");
    return !is_one_of(value, IN_MANUALS) && (!is_far || std::ranges::any_of(value, text::is_ascii_digit));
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
