#include "rules/secrets.h"

#include <chrono>
#include <gtest/gtest.h>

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

TEST(Secrets, values_assigned_in_source_text_go_and_their_names_stay)
{
    std::pair<char const*, char const*> const cases[] = {
        {"+DB_PASSWORD = 'correct horse'", "+DB_PASSWORD = \"[SECRET_REDACTED]\""},
        {"let apiKey: String = \"abcdef\";", "let apiKey: String = \"[SECRET_REDACTED]\";"},
        {"{\"apiKey\": \"0123456789\", \"port\": \"localhost\"}",
            "{\"apiKey\": \"[SECRET_REDACTED]\", \"port\": \"localhost\"}"},
        {"password = \"short\"", "password = \"short\""},
        {"password = read_password()", "password = read_password()"},
        {"token = \"abc\ndef\"", "token = \"abc\ndef\""},
    };
    for (auto const& [source, expected] : cases)
        EXPECT_EQ(redact_assigned_secrets(source), expected);
}

TEST(Secrets, hostile_text_takes_linear_time)
{
    std::string text;
    for (int i = 0; i < 30'000; ++i)
        text += "A: " + BEGIN + "\n";
    auto const start = std::chrono::steady_clock::now();
    redact_secrets(text);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}
