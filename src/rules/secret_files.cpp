#include "rules/secret_files.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/password_columns.h"

#include <algorithm>

namespace vembra::rules {

namespace {
// Programs and people name them so everywhere.
constexpr std::string_view NAMES[] = {".netrc", "_netrc", ".pgpass", "pgpass.conf", ".my.cnf", ".mylogin.cnf", ".npmrc",
    ".yarnrc.yml", ".pypirc", ".git-credentials", ".htpasswd", ".htdigest", ".vault-token", ".s3cfg", ".boto",
    ".dockercfg", "credentials", "credentials.json", "credentials.csv", "credentials.toml", "credentials.xml",
    "credentials.tfrc.json", "client_secret.json", "service-account.json", "service_account.json",
    "application_default_credentials.json", "accesskeys.csv", "rootkey.csv", "logins.json", "logins.csv", "key4.db",
    "key3.db", "wallet.dat", "shadow", "gshadow", "secring.gpg", "kubeconfig", "master.key", "secrets.tdb",
    "passwd.txt", "authinfo", ".authinfo", "rclone.conf", "wpa_supplicant.conf", "settings-security.xml",
    "terraform.tfvars", "terraform.tfstate", "wp-config.php", "cookies.txt", "cookies.sqlite", "sasl_passwd"};
constexpr std::string_view ENDINGS[] = {".env", ".ppk", ".p12", ".pfx", ".jks", ".keystore", ".bks", ".kdbx", ".kdb",
    ".kwallet", ".agilekeychain", ".opvault", ".1pif", ".1pux", ".psafe3", ".keychain", ".keychain-db", ".keytab",
    ".age", ".wallet", ".nmconnection", ".ovpn"};
// The folders before it tell what a file is whose name says nothing.
constexpr std::string_view PATHS[] = {
    "/.docker/config.json", "/.kube/config", "/gh/hosts.yml", "/composer/auth.json", "/wireguard/wg0.conf"};
constexpr std::string_view KEYS[] = {"id_rsa", "id_dsa", "id_ecdsa", "id_ed25519", "id_ecdsa_sk", "id_ed25519_sk"};
// A note or a list that is called so.
constexpr std::string_view WORDS[] = {"passwords", "passworter", "passwoerter", "kennworter", "kennwoerter",
    "mots de passe", "motsdepasse", "contrasenas", "senhas", "wachtwoorden", "losenord", "hasła", "hesla", "passordene",
    "adgangskoder", "salasanat", "jelszavak", "sifreler", "пароли", "κωδικοι", "密码", "密碼", "パスワード", "비밀번호",
    "סיסמאות", "كلمات المرور", "recovery codes", "recovery-codes", "recovery_codes", "recoverycodes", "backup codes",
    "backup-codes", "backup_codes", "backupcodes", "recovery key", "recovery-key", "recovery_key", "recovery phrase",
    "seed phrase", "seedphrase", "wiederherstellungscodes", "wiederherstellungsschlussel", "backup verification codes",
    "codes de secours", "codigos de recuperacion", "codici di recupero", "bitwarden_export", "lastpass_export",
    "1password export", "1passwordexport", "wallet seed", "tan-liste", "tan liste", "pin-brief", "pin brief",
    "zugangsdaten", "anmeldedaten", "access data", "emergency kit", "emergency-kit"};
constexpr std::string_view WHOLE_NAMES[] = {
    "logins", "pws", "metamask", "keepass", "pins", "pin codes", "credentials", "secrets"};
constexpr std::string_view NOTES[] = {
    "", "txt", "csv", "md", "json", "xml", "html", "rtf", "pdf", "odt", "ods", "docx", "xlsx", "org", "yml", "yaml"};
constexpr size_t LONGEST_ADDITION = 14; // a longer name is a book's
constexpr std::string_view TEMPLATES[] = {"example", "sample", "template", "dist", "defaults", "schema"};

// Password managers and browsers write a table whose first row says so.
bool is_table_of_logins(std::string_view beginning)
{
    std::string_view const columns = beginning.substr(0, beginning.find('\n'));
    auto const fields =
        text::runs_of(columns, [](char32_t c) { return c != ',' && c != ';' && c != '\t' && c != '\r'; });
    return fields.size() > 1 && std::ranges::any_of(fields, [](std::string_view field) {
        return is_column_of_passwords(text::trim_chars(text::trim(field), "\""));
    });
}

// "a1b2c-3d4e5", but not "server-01".
bool is_random(std::string_view word)
{
    int changes = 0;
    for (size_t i = 1; i < word.size(); ++i)
        changes += text::is_ascii_digit(word[i]) != text::is_ascii_digit(word[i - 1]) && word[i] != '-';
    return word.size() >= 8 && word.size() <= 24 && changes >= 3
        && std::ranges::all_of(word, [](char c) { return text::is_ascii_letter_or_digit(c) || c == '-'; });
}

// Codes that open an account once each come as a list of short words that nobody could say.
bool is_list_of_codes(std::string_view beginning)
{
    constexpr size_t FEWEST = 8;
    constexpr size_t MOST_READ = 2000;
    size_t codes = 0;
    size_t others = 0;
    for (std::string_view const word : text::words(beginning.substr(0, MOST_READ))) {
        ++(is_random(word) ? codes : others);
    }
    return codes >= FEWEST && codes <= 40 && codes * 2 >= others;
}
} // namespace

bool is_secret_file(std::string_view path, std::string_view beginning)
{
    std::string const name = text::folded(text::file_name(path));
    auto const parts = text::split(name, ".");
    if (std::ranges::any_of(parts, [](std::string_view part) { return is_one_of(part, TEMPLATES); }))
        return false;
    bool const is_environment = name == ".env" || name.starts_with(".env.") || name == ".envrc";
    bool const is_note = is_one_of(parts.size() > 1 ? parts.back() : "", NOTES);
    bool const is_called_so = is_column_of_passwords(parts.front()) || is_one_of(parts.front(), WHOLE_NAMES)
        || std::ranges::any_of(WORDS, [&](std::string_view written) {
               std::string const word = text::folded(written);
               return parts.front().size() <= word.size() + LONGEST_ADDITION && text::contains(parts.front(), word);
           });
    if (is_environment || (is_note && is_called_so) || is_one_of(name, NAMES) || text::ends_with_any(name, ENDINGS)
        || text::ends_with_any(path, PATHS) || is_one_of(name, KEYS))
        return true;
    return (name.ends_with(".csv") && is_table_of_logins(beginning))
        || (name.ends_with(".txt") && is_list_of_codes(beginning))
        || (name.ends_with(".json") && text::contains(beginning, "\"login\"")
            && text::contains(beginning, "\"password\""));
}

} // namespace vembra::rules
