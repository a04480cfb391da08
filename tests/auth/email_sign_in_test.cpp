#include "auth/email_sign_in.h"

#include "net/url.h"
#include "storage/databases/connection.h"
#include "storage/storage.h"
#include "support/redirected_client.h"
#include "support/stopped_clock.h"
#include "support/temporary_storage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>
#include <regex>

using namespace vembra;
using namespace vembra::auth::portal;
using testing::HasSubstr;
using testing::Not;

namespace {
struct EmailSignIn : testing::Test {
    test::TemporaryStorage storage;
    test::HttpServer service;
    test::StoppedClock clock;
    auth::manager::AuthManager manager {*storage, clock,
        {.client = std::make_shared<test::RedirectedClient>(service),
            .open_browser = [](auto&) { return Result<void>(); }}};
    std::string code;
    std::string link;

    EmailSignIn()
    {
        ::setenv("RESEND_API_KEY", "re_0123456789", true);
        service.set("/emails", {.body = R"({"id": "mail-1"})"});
    }
    ~EmailSignIn() override { ::unsetenv("RESEND_API_KEY"); }

    EmailChallengeResponse ask()
    {
        auto const challenge = send_magic_link_email(manager, " Ann@Example.com ");
        EXPECT_TRUE(challenge) << challenge.error().message;
        std::string const request = service.last_request();
        auto const mail = nlohmann::json::parse(request.substr(request.find("\r\n\r\n") + 4));
        code = std::string(mail["subject"]).substr(std::string("Your Vembra Verification Code: ").size());
        std::string const html = mail["html"];
        std::smatch found;
        EXPECT_TRUE(std::regex_search(html, found, std::regex("vembra://[^\"]*")));
        link = found[0];
        return *challenge;
    }
    std::string verify(std::string const& id, std::string const& secret)
    {
        auto const account = verify_email_challenge(manager, id, secret);
        return account ? account->email : account.error().message;
    }
};
} // namespace

TEST_F(EmailSignIn, whoever_reads_the_mail_is_signed_in_once)
{
    EmailChallengeResponse const challenge = ask();
    EXPECT_EQ(challenge.expires_at_ms, clock.now_ms() + 15 * MINUTE_MS);
    EXPECT_TRUE(std::regex_match(code, std::regex("[1-9][0-9]{5}")));
    EXPECT_EQ(verify("chl_x", code), "Verification challenge 'chl_x' not found");
    EXPECT_EQ(verify(challenge.challenge_id, " " + code + " "), "ann@example.com");
    EXPECT_EQ(verify(challenge.challenge_id, code), "Challenge has already been consumed");

    // The link does the same, also without the name of its challenge.
    ask();
    std::string const unnamed = link.substr(0, link.find("&challenge="));
    auto const account = verify_email_link(manager, unnamed);
    ASSERT_TRUE(account) << account.error().message;
    EXPECT_EQ(account->email, "ann@example.com");
    EXPECT_EQ(verify_email_link(manager, link).error().message, "Challenge has already been consumed");
}

TEST_F(EmailSignIn, nobody_can_try_all_codes)
{
    EmailChallengeResponse const challenge = ask();
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(verify(challenge.challenge_id, "1"), "Invalid verification code or magic link token");
    EXPECT_EQ(verify(challenge.challenge_id, code), "Maximum verification attempts (5) exceeded");

    EmailChallengeResponse const late = ask();
    clock.ms += 15 * MINUTE_MS + 1;
    EXPECT_EQ(verify(late.challenge_id, code), "Verification challenge has expired");
}

TEST_F(EmailSignIn, nothing_stored_tells_the_code)
{
    ask();
    std::string stored;
    ASSERT_TRUE(storage->read_system([&](storage::Connection& system) {
        return system.each("SELECT code_hash || token_hash FROM email_verification_challenges",
            [&](storage::Row const& row) { stored += row.text(0); });
    }));
    EXPECT_THAT(stored, Not(HasSubstr(code)));
    ChallengeSalt const salt = {1, 2, 3};
    std::string const hash = magic_link_secret_hash("123456", salt);
    EXPECT_EQ(hash.size(), 100);
    EXPECT_TRUE(matches_secret_hash("123456", hash));
    for (std::string const& other : {std::string(hash).replace(3, 1, ""), std::string("v1:") + hash.substr(3),
             std::string("v2:"), std::string(hash).replace(99, 1, hash.back() == '0' ? "1" : "0")})
        EXPECT_FALSE(matches_secret_hash("123456", other)) << other;
}

TEST_F(EmailSignIn, mail_that_is_not_sent_is_told)
{
    service.set("/emails", {.status = 422, .body = "no such address"});
    EXPECT_EQ(send_magic_link_email(manager, "ann").error().message,
        "Failed to send verification email: Resend fallback failed (422 Unprocessable Entity): no such address");
    ::unsetenv("RESEND_API_KEY");
    EXPECT_EQ(send_magic_link_email(manager, "ann@example.com").error().message, "RESEND_API_KEY is not configured");
}

TEST(EmailLink, only_the_programs_own_forms_are_read)
{
    struct {
        std::string link;
        std::string told;
    } const cases[] = {
        {"vembra://auth/verify?token=t&email=a%40b&id=c", "c t a@b"},
        {"vembra://verify?otp=1+2&mail=m", " 1 2 m"},
        {"vembra://auth/verify/?token=t&email=e", "Unsupported deep link route: host='auth', path='/verify/'"},
        {"https://auth/verify?token=t&email=e", "Invalid URI scheme 'https'; expected 'vembra'"},
        {"vembra://auth/verify?email=e", "Missing token or code parameter in deep link"},
        {"vembra://auth/verify?token=t", "Missing email parameter in deep link"},
    };
    for (auto const& [link, told] : cases) {
        auto const read = parse_verify_deep_link(link);
        EXPECT_EQ(read ? read->challenge_id + " " + read->token + " " + read->email : read.error().message, told);
    }
}
