#include "base/text.h"
#include "rules/confidential.h"
#include "rules/privacy.h"
#include "rules/secrets.h"
#include "rules/spelled_alike.h"
#include "rules/web_address.h"
#include "support/temporary_home.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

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
             {Executable, "vim", "vim.basic", "", "", true},
             {Executable, "vim", "vimb", "", "", false},
             {Executable, "libreoffice", "libreoffice-writer", "", "", true},
             {TitleKeyword, "diary", "", "My DIARY, 2024", "", true},
             {TitleKeyword, "bank", "", "Riverbank café notes", "", false},
             {TitleKeyword, "gehalt", "", "Gehaltsliste", "", true},
             {TitleKeyword, "ärztin", "", "ÄRZTIN suchen", "", true},
             {TitleKeyword, "Schließung", "", "Die SCHLIESSUNG des Werks", "", true},
             {TitleKeyword, "kayıt", "", "KAYIT 2027", "", true},
             {TitleKeyword, "日記", "", "私の日記帳", "", true},
             {UrlDomain, "example.org", "", "", "https://me@WWW.example.org:8080/a", true},
             {UrlDomain, "example.org", "", "", "https://a.example.org", true},
             {UrlDomain, "example.org", "", "", "https://b.test/?next=example.org", true},
             {UrlDomain, "example.org", "", "", "https://b.test/?u=https%3A%2F%2Fa.example.org%2Fx", true},
             {UrlDomain, "my-lamps.org", "", "", "https://www-my--lamps-org.translate.goog/a?_x_tr_sl=de", true},
             {UrlDomain, "example.org", "", "", "https://www-example-org.cdn.ampproject.org/c/s/a", true},
             {UrlDomain, "example.org", "", "", "https://example.org./a", true},
             {UrlDomain, "x.com", "", "", "https://www.netflix.com/", false},
             {UrlDomain, "bücher.example", "", "", "https://xn--bcher-kva.example/a", true},
             {UrlDomain, "intranet", "", "", "http://intranet:8080/wiki", true},
             {UrlDomain, "localhost", "", "", "http://localhost:3000/", true},
             {UrlDomain, "example.org", "", "example.org", "", false},
             {UrlDomain, "example.org", "", "[10%] | http://example.org/today", "", true},
             {TitleKeyword, "/home/ann/Diary", "", "2027.txt (/home/ann/diary/old) - Editor", "", true},
             {TitleKeyword, "/home/ann/diary", "", "/home/ann/diary2/a.txt - Editor", "", false},
             {TitleKeyword, "/home/ann/diary", "thunar", "Diary - Thunar", "", true},
             {TitleKeyword, "/home/ann/diary", "editor", "Diary - Editor", "", false},
             {TitleKeyword, "/home/ann/diary", "", "", "file:///home/ann/diary/2027.html", true},
             {TitleKeyword, R"(c:\diary)", "", R"(C:\Diary\2027.txt - Notepad)", "", true},
             {TitleKeyword, "*.pdf", "", "Tides.PDF — Viewer", "", true},
             {TitleKeyword, "*.pdf", "", "", "https://b.test/tides.pdf?page=2", true},
             {TitleKeyword, "*.c", "", "main.cpp", "", false},
             {TitleKeyword, "scheidung", "", "Die Schei\u00addung", "", true}, // as web pages break words
             {TitleKeyword, "", "a", "b", "https://c.test", false},
             // Words, as people write them.
             {TitleKeyword, "παπάς", "", "Ο ΠΑΠΑΣ", "", true},
             {TitleKeyword, "istanbul", "", "İSTANBUL gezisi", "", true},
             {TitleKeyword, "łódź", "", "LODZ 2027", "", true},
             {TitleKeyword, "møte", "", "Mote med banken", "", true},
             {TitleKeyword, "bank", "", "ＢＡＮＫ", "", true},
             {TitleKeyword, "finance", "", "ﬁnance", "", true},
             {TitleKeyword, "развод", "", "РАЗВОД и раздел", "", true},
             {TitleKeyword, "גירושין", "", "‏גירושין — מכתב", "", true},
             {TitleKeyword, "طلاق", "", "طَلاق.pdf", "", true},
             {TitleKeyword, "גירושין", "", "מכתב הגירושין", "", true},
             {TitleKeyword, "הגירושין", "", "גירושין 2027", "", true},
             {TitleKeyword, "לב", "", "כלב", "", false},
             {TitleKeyword, "طلاق", "", "أوراق والطلاق", "", true},
             {TitleKeyword, "הוד", "", "הודעה", "", true},
             {TitleKeyword, "หย่า", "", "เรื่องหย่าร้าง", "", true},
             {TitleKeyword, "がん", "", "胃がん検査", "", true},
             {TitleKeyword, "がん", "", "かんづめ", "", false},
             {TitleKeyword, "이혼", "", "협의이혼 신청", "", true},
             {TitleKeyword, "기", "", "김치", "", false},
             {TitleKeyword, "हिंदी", "", "मेरी हिंदी डायरी", "", true},
             {TitleKeyword, "❤️", "", "From Ada ❤ to you", "", true},
             {TitleKeyword, "👩‍⚕️", "", "👩‍⚕️ Tuesday", "", true},
             {TitleKeyword, "tax return", "", "Tax_Return-2026.pdf", "", true},
             {TitleKeyword, "tax return", "", "Tax\u00a0return", "", true},
             {TitleKeyword, "tax return", "", "tax, return", "", false},
             {TitleKeyword, "o’brien", "", "O'Brien vs Lamp", "", true},
             {TitleKeyword, "c++", "", "C++ in a week", "", true},
             // Addresses and folders say words, too.
             {TitleKeyword, "divorce", "", "Results", "https://find.example/?q=old+divorce%20papers", true},
             {TitleKeyword, "scheidung", "", "Start", "https://www.scheidung.example/", true},
             {TitleKeyword, "bücher", "", "Start", "https://xn--bcher-kva.example/a", true},
             {TitleKeyword, "facebook", "", "Lamps", "https://lamp.example/?utm_source=facebook", false},
             {TitleKeyword, "hr", "", "Lamps", "https://lamp.example/?id=Xy4hR9Kx2HrQ7b", false},
             {TitleKeyword, "https", "", "Lamps", "https://lamp.example/", false},
             {TitleKeyword, "com", "", "Lamps", "https://lamp.com/", false},
             {TitleKeyword, "intranet", "", "Lamps", "http://intranet/", true},
             {TitleKeyword, "diary", "", "", "file:///home/ann/Diary/may.html", true},
             // Sites.
             {UrlDomain, "[2001:db8::1]", "", "", "http://[2001:DB8:0:0::1]:8080/a", true},
             {UrlDomain, "192.168.1.5", "", "", "http://192.168.1.50/", false},
             {UrlDomain, "localhost:3000", "", "", "http://localhost:3001/", false},
             {UrlDomain, "straße.example", "", "", "https://xn--strae-oqa.example/", true},
             {UrlDomain, "пример.рф", "", "", "https://ПРИМЕР.РФ/путь", true},
             {UrlDomain, "example.org", "", "", "https://example.org.evil.test/", false},
             {UrlDomain, "example.org", "", "", "https://notexample.org/", false},
             {UrlDomain, "example.org", "", "", "view-source:https://example.org/", true},
             {UrlDomain, "example.org", "", "", "https://web.archive.org/web/2026/https://example.org/", true},
             {UrlDomain, "example.org", "", "Mail from ann@example.org", "", false},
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

TEST(Privacy, keeps_out_folders_by_whatever_way_they_are_reached)
{
    vembra::test::TemporaryHome const home;
    std::filesystem::path const diary = home.path() / "Diary";
    std::filesystem::create_directories(diary / "old");
    std::filesystem::create_symlink(diary, home.path() / "link");
    publish_privacy_rules({{diary, PrivacyRuleKind::TitleKeyword}});
    for (auto const* file : {"Diary", "Diary/old/2026.txt", "link/2027.txt", "Diary/"})
        EXPECT_TRUE(is_file_blocked(home.path() / file)) << file;
    for (auto const* file : {"Diary.txt", "Diary of a lamp/a.txt", ""})
        EXPECT_FALSE(is_file_blocked(home.path() / file)) << file;
    EXPECT_TRUE(is_privacy_blocked_window("xterm", "ann@box: ~/diary/old"));
    EXPECT_FALSE(is_privacy_blocked_window("xterm", "ann@box: ~/lamps"));

    publish_privacy_rules({{"diary", PrivacyRuleKind::TitleKeyword}});
    EXPECT_TRUE(is_file_blocked(home.path() / "diary.txt"));
    EXPECT_TRUE(is_file_blocked(diary / ""));
    for (auto const* file : {"Diary/old/2026.txt", "link/2027.txt", "letters/My diary/a.txt"})
        EXPECT_TRUE(is_file_blocked(home.path() / file)) << file;
    publish_privacy_rules({{home.path().filename(), PrivacyRuleKind::TitleKeyword}});
    EXPECT_FALSE(is_file_blocked(home.path() / "lamps.txt")) << "The home's own name is no word about a file";
    publish_privacy_rules({});
}

TEST(Privacy, knows_all_names_in_a_forbidden_folder)
{
    vembra::test::TemporaryHome const home;
    std::filesystem::path const diary = home.path() / "Diary";
    auto const write = [&](std::filesystem::path const& file) { std::ofstream(file) << "x"; };
    std::filesystem::create_directories(diary / "many");
    for (int i = 0; i < 25'000; ++i)
        write(diary / "many" / std::to_string(i));
    std::filesystem::create_directories(diary / "many" / "last" / "of all");
    write(diary / "many" / "last" / "of all" / "may.pdf");
    publish_privacy_rules({{diary, PrivacyRuleKind::TitleKeyword}});
    auto const is_blocked = [](std::string_view name) {
        auto const file = blocked_file_named(name);
        return file && is_file_blocked(*file);
    };
    EXPECT_TRUE(is_blocked("may.pdf"));
    // Until all is searched, any file may lie there.
    while (is_blocked("june.pdf"))
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(is_blocked("may.pdf"));
    write(diary / "many" / "last" / "june.pdf");
    EXPECT_TRUE(is_blocked("june.pdf"));
    publish_privacy_rules({});
    EXPECT_FALSE(is_blocked("may.pdf"));
}

TEST(Confidential, is_who_says_so_in_any_language_and_who_is_known)
{
    for (auto const* page :
        {"https://secure.chase.com/web", "https://www.commerzbank.example/", "https://sparkasse-ulm.example/",
            "https://ma-banque.example/", "https://www.praxis-dr-lamp.example/termine", "https://mychart.example/",
            "https://labanquepostale.example/", "https://www.frauenarzt-ulm.example/", "https://bancsabadell.example/",
            "https://translate.example/?u=https://www.chase.com/", "https://secure-chase-com.translate.goog/"})
        EXPECT_TRUE(is_money_or_health_site(page)) << page;
    for (auto const* page : {"https://purchase.com/", "https://databank.example/", "https://example.org/lamps",
             "https://werkbank.example/", "https://bankett-im-garten.example/"})
        EXPECT_FALSE(is_confidential_page(page, "How to mend a lamp")) << page;
    EXPECT_TRUE(is_confidential_page("https://example.org/", "Mein Kontostand"));
    EXPECT_TRUE(is_confidential_page("https://example.org/", "東京病院 予約"));
    for (auto const* title : {"Your test results", "Ihre Befunde", "Twoje wyniki badań", "My appointments - Dr. Lamp",
             "Log in | Lamp Bank", "Inloggen - Mijn bank"})
        EXPECT_TRUE(is_confidential_page("https://example.org/", title)) << title;
    // Work about banks and hospitals is work.
    for (auto const* title :
        {"Riverbank café notes", "Bank - Wikipedia", "Hospital opens new wing", "How food banks work - 5 min read",
            "Bank account validation fails · Issue #3 · lamp/shop", "Test results - build 4711"})
        EXPECT_FALSE(is_confidential_page("https://example.org/", title)) << title;
    EXPECT_TRUE(asks_for_money("Numéro de carte id=cc1"));
    EXPECT_TRUE(asks_for_money("html-input-name=cardNumber"));
    EXPECT_TRUE(asks_for_health("Diagnose id=dx"));
    EXPECT_FALSE(asks_for_money("Your comment id=comment") || asks_for_health("Your comment id=comment"));
    for (auto const* confidential : {"Available balance $3,482.11", "Solde 3 482,11 EUR, virement loyer",
             "Cholesterin 5,2 mmol/l\nPatientin Ada", "血糖 5.4 mmol/L 患者"})
        EXPECT_TRUE(is_confidential_page("https://example.org/", "", confidential)) << confidential;
    for (auto const* open :
        {"A trade balance of $3.4 billion", "balance 2.5.10 is released", "5 mmol/l is much", "Patients like our café"})
        EXPECT_FALSE(is_confidential_page("https://example.org/", "", open)) << open;
    for (auto const* field : {"Wiederherstellungsphrase", "Phrase de récupération", "Frase de recuperación", "恢复短语",
             "Фраза восстановления", "id=seed_phrase"})
        EXPECT_TRUE(asks_for_secrets(field)) << field;
    EXPECT_FALSE(asks_for_secrets("Your comment id=comment"));
}

TEST(SpelledAlike, writes_shared_words_in_one_way)
{
    for (auto const& [word, others] : std::initializer_list<std::pair<std::string, std::vector<std::string>>> {
             {"psikolog", {"psychologue", "Psykolog", "psicólogo", "психолог", "ψυχολόγος"}},
             {"resept", {"Recepty", "Rezept", "resept", "рецепт"}},
             {"pasient", {"patiente", "paciente", "пациент"}},
             {"患者", {"患者"}},
         }) {
        for (std::string const& other : others)
            EXPECT_TRUE(spelled_alike(vembra::text::folded(other)).starts_with(word)) << other;
    }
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
