#include "base/text.h"
#include "rules/secret_files.h"
#include "rules/secrets.h"

#include <algorithm>
#include <chrono>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::rules;

namespace {
// Put together here, so that no scanner takes this file for a leak.
std::string const BODY = "MIIEvQIBADANBgkqhkiG9w0BAQEFAASCBKcwggSjAgEAAoIBAQC7VJTUt9Us8cKj";
std::string const BEGIN = std::string("-----") + "BEGIN PRIVATE KEY-----";
std::string const END = std::string("-----") + "END PRIVATE KEY-----";
std::string const GITHUB = std::string("ghp") + "_abcdefghijklmnopqrstuvwxyz0123456789";
} // namespace

TEST(Secrets, replaces_what_opens_a_door_and_keeps_the_rest)
{
    std::pair<std::string, std::string> const cases[] = {
        {"", ""},
        {"task-based risk-assessment-of-the-whole", "task-based risk-assessment-of-the-whole"},
        {"a " + GITHUB + " b", "a [REDACTED_TOKEN] b"},
        {"密码是" + GITHUB + "。", "密码是[REDACTED_TOKEN]。"},
        {"my_" + GITHUB, "my_" + GITHUB}, // part of a longer name
        {"AKIA"
         "ABCDEFGHIJKLMNOP",
            "[REDACTED_TOKEN]"},
        {"AKIA"
         "ABCDEFGHIJKLMNOPQ",
            "AKIA"
            "ABCDEFGHIJKLMNOPQ"},
        {"x eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0In0.dBjftJeZ4CVPmB92K27u", "x [REDACTED_TOKEN]"},
        {"Authorization: Bearer " + GITHUB, "Authorization: Bearer [REDACTED_TOKEN]"},
        {"authorization : bearer abc.def~ghi+jkl/mn==", "authorization : bearer [REDACTED_TOKEN]"},
        {"Authorization: Bearer short", "Authorization: Bearer short"},
        {"login --Password='hunter22' now", "login --Password=[REDACTED] now"},
        {"login --password hunt5", "login --password hunt5"},
        {"postgres://bob:s3:cret@db/x", "postgres://bob:[REDACTED]@db/x"},
        {"redis://:s3cret@cache:6379", "redis://:[REDACTED]@cache:6379"},
        {"postgres://bob@db/x", "postgres://bob@db/x"},
        {"https://a.b/c?Code=12&page=3#id_token=z", "https://a.b/c?Code=[REDACTED]&page=3#id_token=[REDACTED]"},
    };
    for (auto const& [text, expected] : cases) {
        Redacted const result = redact_secrets_counted(text);
        EXPECT_EQ(result.text, expected);
        EXPECT_EQ(result.count > 0, text != expected);
    }
}

TEST(Secrets, cuts_private_keys_whole_or_as_far_as_they_reach)
{
    std::string const rsa = std::string("-----") + "BEGIN RSA PRIVATE KEY-----";
    std::string const certificate = std::string("-----") + "BEGIN CERTIFICATE-----\n" + BODY;
    std::pair<std::string, std::string> const cases[] = {
        {"a\n" + BEGIN + "\n" + BODY + "\n" + END + "\nb " + rsa + "." + END + " c",
            "a\n[REDACTED_PRIVATE_KEY]\nb [REDACTED_PRIVATE_KEY] c"},
        {"a " + BEGIN + "\n" + BODY + "\n" + BODY + "; b", "a [REDACTED_PRIVATE_KEY]; b"},
        {"{\"k\":\"" + BEGIN + "\\n" + BODY + "\\n\"}", "{\"k\":\"[REDACTED_PRIVATE_KEY]\"}"},
        {rsa + "\nProc-Type: 4,ENCRYPTED\nDEK-Info: AES,01\n\n" + BODY + "-", "[REDACTED_PRIVATE_KEY]-"},
        {"the line " + BEGIN + " starts one", "the line " + BEGIN + " starts one"},
        {certificate, certificate},
    };
    for (auto const& [text, expected] : cases)
        EXPECT_EQ(redact_secrets(text), expected);
}

TEST(Secrets, follows_a_private_key_through_the_pieces_of_a_text)
{
    PieceRedactor redactor;
    EXPECT_EQ(redactor.redact("key: " + BEGIN + "\n" + BODY).text, "key: [REDACTED_PRIVATE_KEY]");
    EXPECT_EQ(redactor.redact(BODY + "\n" + BODY).text, "[REDACTED_PRIVATE_KEY]");
    EXPECT_EQ(redactor.redact(BODY + "\nshort==\n" + END + "\nport: 80").text, "[REDACTED_PRIVATE_KEY]\nport: 80");
    EXPECT_EQ(redactor.redact(BODY).text, BODY);

    // A key that was cut off must not swallow what follows it.
    redactor.redact(BEGIN + "\n" + BODY);
    EXPECT_EQ(redactor.redact("Introduction\n\nThis text").text, "Introduction\n\nThis text");
    EXPECT_EQ(redactor.redact(BODY).text, BODY);
}

TEST(Secrets, what_is_assigned_goes_and_its_name_stays)
{
    std::pair<char const*, char const*> const cases[] = {
        {"+DB_PASSWORD = 'correct horse'", "+DB_PASSWORD = \"[SECRET_REDACTED]\""},
        {"let apiKey: String = \"abcdef\";", "let apiKey: String = \"[SECRET_REDACTED]\";"},
        {"{\"apiKey\": \"0123456789\", \"port\": \"localhost\"}",
            "{\"apiKey\": \"[SECRET_REDACTED]\", \"port\": \"localhost\"}"},
        {"      POSTGRES_PASSWORD: kingfisher\n      POSTGRES_USER: ada",
            "      POSTGRES_PASSWORD: [SECRET_REDACTED]\n      POSTGRES_USER: ada"},
        {"spring.datasource.password=Kf7-bird", "spring.datasource.password=[SECRET_REDACTED]"},
        {"- DB_PASS=Kk11Compose", "- DB_PASS=[SECRET_REDACTED]"},
        {"PrivateKey = yAnz5TF+lXXJte14tji3zlMNq+hd2rYUIgJBgB3fBmk=", "PrivateKey = [SECRET_REDACTED]"},
        {"Das neue Passwort lautet anders. Passwort: Eisvogel7",
            "Das neue Passwort lautet anders. Passwort: [SECRET_REDACTED]"},
        {"Mot de passe : martin-pecheur", "Mot de passe : [SECRET_REDACTED]"},
        {"пароль: зимородок", "пароль: [SECRET_REDACTED]"},
        {"密码：翠鸟1234", "密码：[SECRET_REDACTED]"},
        {"Your PIN is 4711, see you", "Your PIN is [REDACTED_CODE], see you"},
        {"Ihr Bestätigungscode: 123 456", "Ihr Bestätigungscode: [REDACTED_CODE]"},
        {"482913 is your login code", "[REDACTED_CODE] is your login code"},
        {"TAN 482915, your code is 482916", "TAN [REDACTED_CODE], your code is [REDACTED_CODE]"},
        {"Ihr Bestätigungscode lautet: 482919", "Ihr Bestätigungscode lautet: [REDACTED_CODE]"},
        {"my wifi password is Kf7birds.", "my wifi password is [SECRET_REDACTED]"},
        {"Kennwort für den Router lautet Kf7birds", "Kennwort für den Router lautet [SECRET_REDACTED]"},
        {"Password\nKf7birds\nSign in", "Password\n[SECRET_REDACTED]\nSign in"},
        {"WPA2 key: Kf7birds", "WPA2 key: [SECRET_REDACTED]"},
        {"pw: Kf7birds", "pw: [SECRET_REDACTED]"},
        {"Login: ann@example.org / Kf7birds", "Login: ann@example.org / [SECRET_REDACTED]"},
        {"<password>kingfisher</password>", "<password>[SECRET_REDACTED]</password>"},
        {"<add key=\"DbPassword\" value=\"king fisher\" />", "<add key=\"DbPassword\" value=\"[SECRET_REDACTED]\" />"},
        {":password => \"kingfisher\"", ":password => \"[SECRET_REDACTED]\""},
        {"Passphrase: correct horse battery staple", "Passphrase: [SECRET_REDACTED]"},
        {"Google app password: abcd efgh ijkl mnop", "Google app password: [SECRET_REDACTED]"},
        {"| Site | Name | Password |\n| --- | --- | --- |\n| Shop | ada | king fisher |\nDone | ada | x\n\na | b | c",
            "| Site | Name | Password |\n| --- | --- | --- |\n| Shop | ada | [SECRET_REDACTED] |\nDone | ada | x\n\na "
            "| b | c"},
    };
    for (auto const& [source, expected] : cases)
        EXPECT_EQ(redact_secrets(source), expected);
    for (auto const* harmless : {"password = \"short\"", "password = read_password()", "token = \"abc\ndef\"",
             "password: string, token: string", "std::string password = request.password;", "token = tokens[i]",
             "token: parser", "if (password == other)", "const password = newPassword;", "Password: ********",
             "password=${DB_PASSWORD}", "GPIO pin 17 18", "the verification code of the program", "Password:\nhunters",
             "The password of server01 is hashed with sha256.", "Password rules: at least 8 characters, 1 digit",
             "Forgot your password? Call extension 44a77.", "password reset in user_settings_v2", "PASS: test_login2",
             "your error code is 40412", "Password | Hint\n\nking | fisher"})
        EXPECT_EQ(redact_secrets(harmless), harmless);
}

TEST(Secrets, commands_lose_their_passwords)
{
    std::pair<char const*, char const*> const cases[] = {
        {"mysql -u ada -pkingfisher shop", "mysql -u ada -p[REDACTED] shop"},
        {"mysqldump -p'king fisher", "mysqldump -p[REDACTED]"},
        {"mysql -u ada -p shop", "mysql -u ada -p shop"},
        {"curl -s -u ada:kingfisher https://example.org", "curl -s -u ada:[REDACTED] https://example.org"},
        {"sshpass -p kingfisher ssh box", "sshpass -p [REDACTED] ssh box"},
        {"gpg --passphrase kingfisher -d a", "gpg --passphrase [REDACTED] -d a"},
        {"openssl enc -aes-256-cbc -k kingfisher", "openssl enc -aes-256-cbc -k [REDACTED]"},
        {"nmcli dev wifi connect home password kingfisher", "nmcli dev wifi connect home password [REDACTED]"},
        {"htpasswd -b users ada kingfisher", "htpasswd -b users ada [REDACTED]"},
        {"net use x: /user:ada kingfisher", "net use x: /user:ada [REDACTED]"},
        {"echo kingfisher | sudo -S ls", "echo [REDACTED] | sudo -S ls"},
        {"echo ada:kingfisher | chpasswd", "echo [REDACTED] | chpasswd"},
        {"echo vm.swappiness=1 | sudo tee -a /etc/sysctl.conf", "echo vm.swappiness=1 | sudo tee -a /etc/sysctl.conf"},
        {"define('DB_PASSWORD', 'kingfisher');", "define('DB_PASSWORD', \"[SECRET_REDACTED]\");"},
        {"PGPASSWORD=kingfisher psql", "PGPASSWORD=[SECRET_REDACTED] psql"},
        {"docker login -u ada -p kingfisher", "docker login -u ada -p [REDACTED]"},
        {"redis-cli -h box -a kingfisher get x", "redis-cli -h box -a [REDACTED] get x"},
        {"git clone https://ada:kingfisher@example.org/x", "git clone https://ada:[REDACTED]@example.org/x"},
        {"openssl rsa -passin pass:kingfisher", "openssl rsa -passin pass:[REDACTED]"},
        {"machine box login ada password kingfisher", "machine box login ada password [REDACTED]"},
        {"net user ada kingfisher /add", "net user ada [REDACTED] /add"},
        {"CREATE USER ada IDENTIFIED BY 'king fisher';", "CREATE USER ada IDENTIFIED BY [REDACTED];"},
        {"secret-tool store --label=x a b <<< kingfisher", "secret-tool store --label=x a b <<< [REDACTED]"},
        {"HTTPBasicAuth('ada', 'kingfisher')", "HTTPBasicAuth([REDACTED])"},
        {"{\"auth\":\"YWRhOmtpbmdmaXNoZXI=\"}", "{\"auth\":\"[REDACTED_TOKEN]\"}"},
        {"client-key-data: LS0tLS1CRUdJTiBQUklWQVRF", "client-key-data: [REDACTED_PRIVATE_KEY]"},
        {"db_pw = \"king fisher\"", "db_pw = \"[SECRET_REDACTED]\""},
    };
    for (auto const& [command, expected] : cases)
        EXPECT_EQ(redact_secrets(command), expected);
}

TEST(Secrets, recovery_phrases_go_and_sentences_stay)
{
    std::string const words = "legal winner thank year wave sausage worth useful legal winner thank yellow";
    EXPECT_EQ(
        redact_secrets("Keep this:\n" + words + "\nand tell nobody"), "Keep this:\n[REDACTED_PHRASE]\nand tell nobody");
    EXPECT_EQ(redact_secrets("Wiederherstellung: " + words), "Wiederherstellung: [REDACTED_PHRASE]");
    std::string numbered;
    for (std::string_view const word :
        text::words("marble velvet ocean tiger lamp rocket window garden silver planet copper"))
        numbered += std::to_string(std::ranges::count(numbered, '\n') + 1) + ". " + std::string(word) + "\n";
    EXPECT_EQ(redact_secrets(numbered), numbered);
    numbered += "12. forest\n";
    EXPECT_EQ(redact_secrets(numbered + "Done"), "[REDACTED_PHRASE]\nDone");
    EXPECT_EQ(redact_secrets("Once " + words + " said nobody"), "Once [REDACTED_PHRASE] said nobody");
    for (std::string const& harmless : {words.substr(0, words.rfind(' ')), std::string("1. lamp\n2. wick\n")})
        EXPECT_EQ(redact_secrets(harmless), harmless);
}

TEST(Secrets, files_made_for_them_are_known)
{
    for (auto const* path : {"/home/ada/shop/.env", "shop/.env.production", "/home/ada/.ssh/id_ed25519", "box.ppk",
             "github-recovery-codes.txt", "Passwörter.csv", "Zugangsdaten.txt", "PINs.txt", "ada.kdbx", "비밀번호.txt",
             "Hasła.txt", "/home/ada/.docker/config.json", "Home.nmconnection", "PIN-Brief.pdf",
             "C:\\Users\\ada\\.aws\\credentials"})
        EXPECT_TRUE(is_secret_file(path)) << path;
    for (auto const* path : {".env.example", "environment.md", "id_rsa.pub", "password.cpp", "recovery_codes.py",
             "passwords-through-the-ages-of-kings.pdf", "spins.md", "plan.txt", "/home/ada/lamp/config.json"})
        EXPECT_FALSE(is_secret_file(path)) << path;
    EXPECT_TRUE(is_secret_file("export.csv", "name,url,username,password\nshop,https://shop.example,ada,kingfisher\n"));
    EXPECT_TRUE(is_secret_file("codes.txt",
        "a1b2c-3d4e5 f6a7b-8c9d0 e1f2a-3b4c5 d6e7f-8a9b0\na1b2c-3d4e5 f6a7b-8c9d0 e1f2a-3b4c5 d6e7f-8a9b0"));
    EXPECT_FALSE(is_secret_file("lamps.csv", "name,price\nlamp,7\n"));
    EXPECT_FALSE(
        is_secret_file("hosts.txt", "server-01 server-02 server-03 server-04 server-05 server-06 server-07 server-08"));
}

TEST(Secrets, hostile_text_takes_linear_time)
{
    std::string text;
    for (int i = 0; i < 30'000; ++i)
        text += "A: " + BEGIN + "\n";
    std::vector<std::string> texts {text};
    for (std::string const unit : {"password", "password: ", "is password ", "password = x ", "code 1234 ", "a@b.c ",
             "-eyJ", "sk-", "//a:", "schlüssel ", "密码", "a1b2-", "mysql -p ", "password,a\n", "recovery code ",
             "password:x", "?token=$", "'", "seed ", "seed legal ", "legal winner ", "lamp\n", "シードあい", "助记词的",
             "lock 4-7-1-1 ", "first pet: a ", "login \"", "login !", "password is Heron71Egret "}) {
        texts.emplace_back();
        while (texts.back().size() < 500'000)
            texts.back() += unit;
    }
    for (std::string const& hostile : texts) {
        auto const start = std::chrono::steady_clock::now();
        redact_secrets(hostile);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5)) << hostile.substr(0, 20);
    }
}
