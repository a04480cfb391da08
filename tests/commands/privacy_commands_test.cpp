#include "base/text.h"
#include "daemon/capture/focus.h"
#include "daemon/capture/tracker.h"
#include "platform/file_mark.h"
#include "support/command_test.h"
#include "support/git_repository.h"

#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>

using namespace vembra;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {
struct PrivacyCommands : test::CommandTest {
    std::string call(std::string_view command, std::string_view arguments)
    {
        auto const answered = answer(command, arguments);
        return answered ? *answered : answered.error().message;
    }
    std::string add(std::string_view kind, std::string_view pattern)
    {
        return call(
            "add_privacy_rule", fmt::format(R"({{"kind":"{}","pattern":"{}","purgeExisting":true}})", kind, pattern));
    }
    void see(std::string title)
    {
        collector::ForegroundSample sample {.title = std::move(title), .app_name = "gedit"};
        sample.sampled_at_ms = now_ms();
        daemon->activity().tick(sample);
    }
};
} // namespace

TEST_F(PrivacyCommands, a_rule_holds_at_once_and_for_what_is_kept_already)
{
    see("Salaries 2026");
    EXPECT_THAT(call("get_today_sessions", "{}"), HasSubstr("Salaries 2026"));
    EXPECT_THAT(add("titleKeyword", "  Salaries "), HasSubstr(R"("pattern":"salaries")"));
    EXPECT_THAT(call("get_today_sessions", "{}"), Not(HasSubstr("Salaries")));
    see("Salaries 2027");
    EXPECT_EQ(call("get_today_sessions", "{}"), "[]");
}

TEST_F(PrivacyCommands, patterns_are_kept_in_the_form_that_windows_have)
{
    struct Case {
        std::string_view kind, typed, kept;
    };
    Case const cases[] = {
        {"executable", "/usr/bin/KeePassXC", R"("pattern":"keepassxc")"},
        {"executable", "/usr/bin/", "Executable name cannot be empty."},
        {"titleKeyword", " Annual   Report ", R"("pattern":"annual report")"},
        {"titleKeyword", "x", "Title keyword must be at least 2 characters."},
        {"urlDomain", "https://www.Example.org:8443/a?b=c", R"("pattern":"example.org")"},
        {"urlDomain", "two words", "URL domain pattern must be a valid hostname or domain."},
        {"urlDomain", "  ", "Privacy rule pattern cannot be empty."},
    };
    for (Case const& one : cases)
        EXPECT_THAT(add(one.kind, one.typed), HasSubstr(one.kept)) << one.typed;
}

TEST_F(PrivacyCommands, what_is_typed_says_itself_what_it_will_leave_out)
{
    see("Riverbank café notes");
    see("ÄRZTIN suchen");
    std::string const folder = home.path() / "secret";
    std::filesystem::path const script = home.path() / "bin/notes";
    std::filesystem::create_directory(script.parent_path());
    std::ofstream(script) << "#!/bin/sh\ncd ~/notes\nexec /usr/bin/featherpad \"$@\"\n";
    std::filesystem::permissions(script, std::filesystem::perms::owner_all);
    struct Case {
        std::string_view typed, kind, pattern, left_out;
    };
    for (auto const& [typed, kind, pattern, left_out] : std::initializer_list<Case> {
             {"diary.txt", "titleKeyword", "diary.txt", "[]"},
             {"bank", "titleKeyword", "bank", "[]"},
             {"ärztin", "titleKeyword", "ärztin", R"(["ÄRZTIN suchen"])"},
             {"intranet:8080", "urlDomain", "intranet", "[]"},
             {"127.0.0.1:8080/wiki", "urlDomain", "127.0.0.1:8080", "[]"},
             {"x.com", "urlDomain", "x.com", "[]"},
             {"bücher.example", "urlDomain", "bücher.example", "[]"},
             {"*.bank.example", "urlDomain", "bank.example", "[]"},
             {"EXAMPLE.ORG.", "urlDomain", "example.org", "[]"},
             {"192.168.1.5", "urlDomain", "192.168.1.5", "[]"},
             {"https://*.bank.example/*", "urlDomain", "bank.example", "[]"},
             {"ann@example.org", "titleKeyword", "ann@example.org", "[]"},
             {"*.pdf", "titleKeyword", "*.pdf", "[]"},
             {"*diary*", "titleKeyword", "diary", "[]"},
             {"“diary”", "titleKeyword", "diary", "[]"},
             {"diary/", "titleKeyword", "diary", "[]"},
             {"fe80::1", "urlDomain", "[fe80::1]", "[]"},
             {"MÜNCHEN.DE", "urlDomain", "münchen.de", "[]"},
             {"/opt/foo.AppImage", "executable", "foo", "[]"},
             {"xn--bcher-kva.xn--p1ai", "urlDomain", "bücher.рф", "[]"},
             {"http://[2001:DB8:0:0::1]:80/a", "urlDomain", "[2001:db8::1]", "[]"},
             {"ＥＸＡＭＰＬＥ.com", "urlDomain", "example.com", "[]"},
             {"Müller & Co.", "titleKeyword", "müller & co", "[]"},
             {"mailto:ann@example.org", "titleKeyword", "ann@example.org", "[]"},
             {"../secret", "titleKeyword", "secret", "[]"},
             {"「日記」", "titleKeyword", "日記", "[]"},
             {"$HOME/secret", "titleKeyword", folder, "[]"},
             {"diary*", "titleKeyword", "diary", "[]"},
             {"/usr/bin/foo", "executable", "foo", "[]"},
             {script.native(), "executable", "featherpad", "[]"},
             {"foo.desktop", "executable", "foo", "[]"},
             {"org.example.Editor", "executable", "org.example.editor", "[]"},
             {"/home/ann/secret/", "titleKeyword", "/home/ann/secret", "[]"},
             {"file:///home/ann/my%20secret", "titleKeyword", "/home/ann/my secret", "[]"},
             {"~/secret/*", "titleKeyword", folder, "[]"},
             {"gedit", "executable", "gedit", R"(["ÄRZTIN suchen","Riverbank café notes"])"},
         }) {
        auto const answer = call("explain_privacy_rule", fmt::format(R"({{"pattern":"{}"}})", typed));
        EXPECT_THAT(answer, HasSubstr(fmt::format(R"("kind":"{}","pattern":"{}")", kind, pattern))) << typed;
        EXPECT_THAT(answer, HasSubstr(fmt::format(R"("leftOutToday":{})", left_out))) << typed;
    }
}

TEST_F(PrivacyCommands, a_folder_is_kept_out_by_whatever_way_it_comes_in)
{
    test::GitRepository secret(home.path() / "secret");
    auto const use = [&](std::string const& file) {
        std::ofstream(home.path() / file) << "The kingfisher sits on its lamp";
        call("ingest_document_path", fmt::format(R"({{"filePath":"{}"}})", (home.path() / file).native()));
        see(fmt::format(
            "{} (~/{}) - gedit", text::file_name(file), std::filesystem::path(file).parent_path().native()));
    };
    auto const memory = [&] {
        daemon->activity().wait();
        return call("get_recent_document_artifacts", R"({"limit":9})") + call("get_today_sessions", "{}")
            + call("get_tracked_projects", "{}") + call("get_recent_work_actions", R"({"sessionId":null,"limit":9})");
    };
    use("secret/plan.txt");
    EXPECT_THAT(memory(), AllOf(HasSubstr("plan.txt"), HasSubstr(R"("name":"secret")")));
    EXPECT_THAT(add("titleKeyword", "~/secret"), HasSubstr("secret"));
    EXPECT_THAT(memory(), AllOf(Not(HasSubstr("plan.txt")), Not(HasSubstr("secret"))));

    use("secret/more.txt");
    see("ann@box: ~/secret");
    EXPECT_THAT(memory(), AllOf(Not(HasSubstr("more.txt")), Not(HasSubstr("secret"))));
    std::filesystem::rename(secret.folder(), home.path() / "plans");
    use("plans/moved.txt");
    bool const is_known_again = !platform::lasting_mark(home.path()).empty(); // not every disk tells
    EXPECT_EQ(text::contains(memory(), "moved.txt"), !is_known_again);
    use("open.txt");
    EXPECT_THAT(memory(), HasSubstr("open.txt"));
}

TEST_F(PrivacyCommands, pausing_ends_when_it_is_asked_for_again)
{
    EXPECT_THAT(call("toggle_tracking_pause", "{}"), HasSubstr(R"("trackingPaused":true)"));
    see("While nobody looks");
    EXPECT_THAT(call("toggle_tracking_pause", "{}"), HasSubstr(R"("trackingPaused":false)"));
    EXPECT_EQ(call("get_today_sessions", "{}"), "[]");
}
