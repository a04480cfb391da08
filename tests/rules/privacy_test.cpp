#include "rules/privacy.h"
#include "rules/secrets.h"
#include "rules/web_address.h"

#include <gtest/gtest.h>

using namespace vembra::rules;

TEST(Privacy, knows_what_keeps_and_asks_for_passwords)
{
    for (auto const* program : {" KeePassXC.EXE ", "1password", "pinentry-gnome3", "polkit-kde-authentication-agent-1",
             "seahorse", "ssh-askpass"})
        EXPECT_TRUE(is_sensitive_window(program, "")) << program;
    for (auto const* title : {"New Private Window", "Mail - InPrivate - Edge", "Vault - Bitwarden"})
        EXPECT_TRUE(is_sensitive_window("firefox", title)) << title;
    EXPECT_FALSE(is_sensitive_window("firefox-esr", "Passwords through the ages"));

    for (auto const* url : {" CHROME://Settings/Passwords ", "about:logins", "https://vault.bitwarden.com/#/vault"})
        EXPECT_TRUE(is_sensitive_url(url)) << url;
    for (auto const* url : {"", "  ", "https://example.org/"})
        EXPECT_FALSE(is_sensitive_url(url)) << url;

    EXPECT_TRUE(is_ehr_portal("chrome", "MyChart - Home", ""));
    EXPECT_TRUE(is_banking_site("https://secure.chase.com/web"));
    EXPECT_TRUE(is_banking_site("https://www.santander.co.uk"));
    EXPECT_FALSE(is_banking_site("https://purchase.com/"));
}

TEST(Privacy, follows_the_users_rules)
{
    struct Case {
        PrivacyRuleKind kind;
        char const* pattern;
        char const* program;
        char const* title;
        char const* url;
        bool matches;
    };
    using enum PrivacyRuleKind;
    for (auto const& [kind, pattern, program, title, url, matches] : std::initializer_list<Case> {
             {Executable, "notepad.exe", "./Notepad.EXE", "", "", true},
             {Executable, "notepad", "notepad.exe", "", "", true},
             {Executable, "notepad", R"(c:\windows\notepad.exe)", "", "", false},
             {Executable, "note", "notepad.exe", "", "", false},
             {Executable, "firefox", "firefox-esr", "", "", true},
             {TitleKeyword, "diary", "", "My DIARY, 2024", "", true},
             {UrlDomain, "example.org", "", "", "https://me@WWW.example.org:8080/a", true},
             {UrlDomain, "example.org", "", "", "https://a.example.org", true},
             {UrlDomain, "example.org", "", "", "https://b.test/?next=example.org", true},
             {UrlDomain, "example.org", "", "example.org", "", false},
             {TitleKeyword, "", "a", "b", "https://c.test", false},
         }) {
        std::vector<PublishedPrivacyRule> const rules {{pattern, kind}};
        EXPECT_EQ(matches_custom_privacy_rule(rules, program, title, url), matches)
            << pattern << " on " << program << url;
    }

    uint64_t const before = published_privacy_rules_generation();
    publish_privacy_rules({{" Diary ", TitleKeyword}, {"  ", TitleKeyword}, {"Example.org", UrlDomain}});
    EXPECT_EQ(published_privacy_rules_generation(), before + 1);
    EXPECT_TRUE(is_privacy_blocked_window("gedit", "diary.txt"));
    EXPECT_FALSE(is_privacy_blocked_window("gedit", "plan.txt"));
    EXPECT_TRUE(is_url_blocked("https://example.org/x"));
    publish_privacy_rules({});
    EXPECT_FALSE(is_url_blocked("https://example.org/x"));
}

TEST(WebAddress, reads_an_address_bar)
{
    struct Case {
        std::string shown;
        std::optional<std::string> address;
    };
    for (auto const& [shown, address] : std::initializer_list<Case> {
             {" https://example.org/a?b=c ", "https://example.org/a?b=c"},
             {"https://me:secret@example.org:8080/a@b", "https://example.org:8080/a@b"},
             {"example.org/a", "https://example.org/a"},
             {"localhost:5173/app", "http://localhost:5173/app"},
             {"https://example.org/?token=abcdef", "https://example.org/?token=[REDACTED]"},
             {"About:Blank", {}},
             {"how to mend a lamp", {}},
             {"report.pdf", {}},
             {"192.168.0.1", {}},
             {"intranet", {}},
             {".example.org", {}},
             {"my_host.org", {}},
             {"", {}},
             {"https://example.org/" + std::string(2048, 'a'), {}},
         })
        EXPECT_EQ(normalize_browser_url(shown), address) << shown;

    uint64_t const blocked = BLOCKED_EVENTS_TOTAL;
    EXPECT_EQ(normalize_browser_url("https://my.1password.com/home"), std::nullopt);
    EXPECT_EQ(BLOCKED_EVENTS_TOTAL, blocked + 1);
}

TEST(WebAddress, has_a_host)
{
    struct Case {
        char const* address;
        std::optional<std::string> host;
    };
    for (auto const& [address, host] : std::initializer_list<Case> {
             {"https://me@www.Example.org:8080/a", "example.org"},
             {"127.0.0.1:8080/x", "127.0.0.1:8080"},
             {"http://[::1]:80/", "[::1]"},
             {"https://", {}},
             {" ", {}},
         })
        EXPECT_EQ(url_host(address), host) << address;
}
