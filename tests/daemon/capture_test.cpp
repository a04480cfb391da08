#include "base/text.h"
#include "daemon/capture/capture_source.h"
#include "daemon/capture/content_capture.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/workstation_lock.h"
#include "records/record.h"
#include "resolver/git_changes.h"
#include "storage/activity/work_actions.h"
#include "storage/databases/connection.h"
#include "storage/documents/documents.h"
#include "storage/program/audit_log.h"
#include "storage/program/privacy_rules.h"
#include "storage/vaults/protected_settings.h"
#include "storage/vaults/vault_profiles.h"
#include "support/git_repository.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>
#include <thread>

using namespace vembra;
using namespace vembra::daemon;
using testing::ElementsAre;
using testing::StartsWith;

namespace {
struct Capture : testing::Test {
    std::vector<std::string> summaries(VaultId const& vault = {})
    {
        std::vector<std::string> texts;
        auto const actions = storage::list_work_actions(runtime->storage(), vault, std::nullopt, 100).value();
        for (auto const& action : actions)
            texts.push_back(action.summary);
        return texts;
    }
    std::vector<std::string> audited(VaultId const& vault = {}) // the newest two
    {
        auto const read = [&](storage::Connection& db) { return storage::read_audit_chain(db, vault); };
        auto const chain = runtime->storage().read(vault, read).value();
        return {chain.end()[-1].event_type, chain.end()[-2].event_type};
    }

    test::TemporaryHome home;
    test::StoppedClock clock {now_ms()};
    std::shared_ptr<DaemonRuntimeState> runtime =
        DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
};
} // namespace

TEST_F(Capture, keeps_the_text_of_windows_only_where_the_user_wants_it)
{
    FocusedContent const page {.text = "How to mend a lamp: take the old wick out.",
        .title = "Lamps — Mozilla Firefox",
        .app_name = "firefox-esr",
        .page_address = "https://lamps.example/",
        .captured_at_ms = clock.ms};
    auto const is_kept = [&](FocusedContent const& content) {
        auto const stored = capture_focused_content(*runtime, content);
        return stored && *stored;
    };
    EXPECT_TRUE(is_kept(page));

    FocusedContent private_page = page;
    private_page.title = "Lamps — Mozilla Firefox Private Browsing";
    EXPECT_FALSE(is_kept(private_page));
    runtime->activity().toggle_pause();
    EXPECT_FALSE(is_kept(page));
    runtime->activity().toggle_pause();
    for (auto const mode : {ContentCaptureMode::MetadataOnly, ContentCaptureMode::LocalFilesAndDocs}) {
        ASSERT_TRUE(write_content_capture_mode(runtime->storage(), mode));
        EXPECT_FALSE(is_kept(page));
    }
    ASSERT_TRUE(write_content_capture_mode(runtime->storage(), ContentCaptureMode::FullDeepMemory));

    EXPECT_TRUE(zeroize_vault_key_on_lock(*runtime));
    EXPECT_FALSE(zeroize_vault_key_on_lock(*runtime));
    EXPECT_EQ(capture_focused_content(*runtime, page).error().code, ErrorCode::Locked);
    EXPECT_TRUE(restore_vault_key_after_unlock(*runtime));
    EXPECT_FALSE(restore_vault_key_after_unlock(*runtime));
    EXPECT_THAT(audited(), ElementsAre("WORKSTATION_UNLOCK_KEY_RESTORED", "WORKSTATION_LOCK_KEY_ZEROIZED"));
    EXPECT_TRUE(is_kept(page));
}

TEST_F(Capture, forgets_a_page_that_held_a_forbidden_one)
{
    clock.ms = TimeZone::local().start_of_day(clock.ms) + 9 * HOUR_MS; // sessions are those of a day
    auto const read = [&](std::string const& address, std::string const& title) {
        collector::ForegroundSample sample {.title = title, .app_name = "firefox-esr", .browser_url = address};
        sample.sampled_at_ms = clock.ms += MINUTE_MS;
        runtime->activity().tick(sample);
        EXPECT_TRUE(capture_focused_content(
            *runtime, {title + " told at length", title, "firefox-esr", address, {}, clock.ms}));
    };
    std::string const news = "https://news.example/?to=ann@example.org"; // which is noted without the address of Ann
    read(news, "Yesterday's news");
    read("https://lamps.example/", "Lamps");
    clock.ms += HOUR_MS;
    int64_t const since_ms = clock.ms;
    read(news, "Today's news");
    read("https://lamps.example/more", "More lamps");
    ASSERT_TRUE(forget_page(*runtime, news, since_ms));

    std::vector<std::string> titles;
    for (auto const& session : runtime->activity().recent_sessions())
        titles.push_back(session.window_title);
    EXPECT_THAT(titles, ElementsAre("Yesterday's news", "Lamps", "More lamps"));
    titles.clear();
    auto const documents = storage::list_document_artifacts(runtime->storage(), {}, 100).value();
    for (auto const& document : documents)
        titles.push_back(document.title);
    EXPECT_THAT(titles, testing::UnorderedElementsAre("Yesterday's news", "Lamps", "More lamps"));
    auto const stored = runtime->storage().read(
        {}, [](storage::Connection& db) { return db.one<int64_t>("SELECT COUNT(*) FROM activity_sessions"); });
    EXPECT_EQ(stored.value(), 3);
}

TEST_F(Capture, tries_a_failed_job_again_and_goes_on)
{
    std::vector<int> attempts(3);
    runtime->worker().add([&]() -> Result<void> {
        if (++attempts[0] < 2)
            return fail("The disk sleeps");
        return {};
    });
    runtime->worker().add([&]() -> Result<void> {
        ++attempts[1];
        throw std::runtime_error("out of luck");
    });
    runtime->worker().add([&]() -> Result<void> {
        ++attempts[2];
        return fail(ErrorCode::Locked, "Vault is locked");
    });
    runtime->worker().wait();
    EXPECT_THAT(attempts, ElementsAre(2, 3, 1));
}

namespace {
// Looks at a repository now and then, while somebody works in whatever can be seen or not.
struct Edits : Capture {
    using View = SeenTime::View;
    void pass(View view) // some seconds
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(25)); // files are dated in steps
        for (int second = 0; second < 5; ++second)
            runtime->work_actions().note_view(view);
    }
    // What it tells of the time since the last look.
    std::string look()
    {
        pass(View::Seen);
        std::string told;
        for (auto const& action : runtime->work_actions().record_work_action(place))
            told += action.summary + "\n" + action.diff_patch.value_or("") + "\n";
        pass(View::Seen);
        return told;
    }
    void restart()
    {
        runtime.reset();
        runtime = DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
    }

    test::GitRepository repository {home.path() / "engine"};
    Workplace place {.workspace = repository.folder() / "src", .now_ms = clock.ms};
};
} // namespace

TEST_F(Edits, of_a_project_are_told_once)
{
    for (auto const* file : {"bitwarden.c", "diary.txt"})
        repository.write(file, "one\n");
    repository.git("add .");
    repository.git("commit -qm one");
    ASSERT_TRUE(storage::add_privacy_rule(runtime->storage(), rules::PrivacyRuleKind::TitleKeyword, "diary", 1));
    ASSERT_TRUE(runtime->privacy_gate().load_rules());
    EXPECT_EQ(look(), "");

    repository.write("bitwarden.c", "one\ntwo --password=hunter2\n");
    repository.write("diary.txt", "one\ntwo\n");
    EXPECT_EQ(look(), "Edited bitwarden.c (+1/-0 lines)\n@@ -1,0 +2 @@\n+two --password=[REDACTED]\n");
    EXPECT_EQ(look(), "");
    repository.write("Passwords.txt", "shop kingfisher\n"); // which nobody has opened
    repository.git("add .");
    EXPECT_EQ(look(), "Edited Passwords.txt (+1/-0 lines)\n\n");
    repository.git("add .");
    runtime->work_actions().forget();
    pass(View::Seen);
    repository.write("bitwarden.c", "one\ntwo --password=hunter2\nthree\n");
    EXPECT_EQ(look(), "Edited bitwarden.c (+2/-0 lines)\n\n") << "Too early to tell what is new";
    repository.write("bitwarden.c", "one\ntwo --password=hunter2\nthree\nfour\r\n");
    EXPECT_EQ(look(), "Edited bitwarden.c (+3/-0 lines)\n@@ -1,0 +2,3 @@\n+four\n");
    restart();
    EXPECT_EQ(look(), "");
    EXPECT_THAT(summaries(),
        testing::UnorderedElementsAre("Edited Passwords.txt (+1/-0 lines)", "Edited bitwarden.c (+1/-0 lines)",
            "Edited bitwarden.c (+2/-0 lines)", "Edited bitwarden.c (+3/-0 lines)"));
    EXPECT_TRUE(runtime->work_actions().record_work_action({.workspace = home.path(), .now_ms = clock.ms}).empty());
}

TEST(SeenTime, knows_what_was_hidden_whoever_sets_the_clock)
{
    using enum SeenTime::View;
    constexpr int64_t NOON = 12 * HOUR_MS;
    for (int64_t const step : {int64_t(0), -HOUR_MS, HOUR_MS}) {
        SCOPED_TRACE(step);
        SeenTime time;
        auto const pass = [&](SeenTime::View view, int64_t from, int seconds) {
            for (int second = 0; second < seconds; ++second)
                time.note(view, from + second * SECOND_MS);
        };
        pass(Seen, NOON, 60);
        pass(Hidden, NOON + MINUTE_MS, 30);
        int64_t const then = NOON + MINUTE_MS + 30 * SECOND_MS + step; // the clock is set meanwhile
        pass(Hidden, then, 30);
        pass(Seen, then + 30 * SECOND_MS, 60);
        EXPECT_TRUE(time.is_seen(NOON + 30 * SECOND_MS) || step < 0);
        EXPECT_FALSE(time.is_seen(then + 10 * SECOND_MS));
        EXPECT_LE(time.first_hidden_after(then - SECOND_MS), then);
        EXPECT_TRUE(time.is_seen(then + MINUTE_MS));
        EXPECT_EQ(time.first_hidden_after(then + MINUTE_MS), INT64_MAX);
    }
}

// A line about the kingfisher is written while something is in front, and then other programs go on with the file.
TEST_F(Edits, tell_no_line_that_nobody_was_seen_to_write)
{
    struct Case {
        View view;
        char const* then; // one look after each line
        char const* told = "";
    };
    char const* const ONLY_WICK = "Edited a.md (+2/-0 lines)\n@@ -1,0 +2,2 @@\n+wick\n";
    for (auto const& [view, then, told] : std::initializer_list<Case> {
             {View::Seen, "", "Edited a.md (+1/-0 lines)\n@@ -1,0 +2 @@\n+The kingfisher sat there\n"},
             {View::Same, "", "Edited a.md (+1/-0 lines)\n@@ -1,0 +2 @@\n+The kingfisher sat there\n"},
             {View::Seen, "git commit -qam two\ngit mv a.md b.md"},
             {View::Hidden, ""},
             {View::Hidden, "touch a.md"},
             {View::Hidden, "\necho wick >> a.md", ONLY_WICK},
             {View::Hidden, "\nsed -i 's/sat/stood/' a.md; echo wick >> a.md", "Edited a.md (+2/-0 lines)\n\n"},
             {View::Hidden, "\ngit stash -q\ngit stash pop -q\necho wick >> a.md", ONLY_WICK},
             {View::Hidden, "\ngit stash -q; git stash pop -q\necho wick >> a.md", ONLY_WICK},
             {View::Hidden, "restart\necho wick >> a.md", ONLY_WICK},
             {View::Hidden, "restart\nsed -i 's/sat/stood/; $awick' a.md", "Edited a.md (+2/-0 lines)\n\n"},
             {View::Hidden, "\ngit mv a.md b.md"},
             {View::Hidden, "\ncp a.md ../b.md; git rm -qf a.md\nmv ../b.md .; git add b.md"},
             {View::Hidden, "\ncp a.md b.md; git add b.md", "Edited b.md (+2/-0 lines)\n@@ -0,0 +1,2 @@\n+one\n"},
             {View::Hidden, "\ngit checkout -q -b other\ngit checkout -q main"},
             {View::Hidden, "\ngit commit -qam two\ngit reset -q --soft HEAD~1"},
             {View::Hidden, "git commit -qam two\ngit reset -q HEAD~1"},
             {View::Hidden, "\ngit commit -qam two\necho wick >> a.md",
                 "Edited a.md (+1/-0 lines)\n@@ -2,0 +3 @@\n+wick\n"},
             {View::Hidden, "\ngit commit -qam two\nsed -i 's/sat/stood/' a.md", "Edited a.md (+1/-1 lines)\n\n"},
             {View::Hidden, "\ngit commit -qam two\nrestart\nsed -i 's/sat/stood/' a.md",
                 "Edited a.md (+1/-1 lines)\n\n"},
             {View::Hidden, "\ngit commit -qam two\ngit rebase -q --force-rebase HEAD~1"},
         }) {
        SCOPED_TRACE(then);
        std::filesystem::remove_all(repository.folder());
        repository = test::GitRepository(repository.folder());
        restart();
        repository.write("a.md", "one\n");
        repository.git("add .");
        repository.git("commit -qm one");
        EXPECT_EQ(look(), "");
        pass(view);
        repository.write("a.md", "one\nThe kingfisher sat there\n");
        pass(view);
        auto const readable = [&] {
            return runtime->work_actions().without_hidden_lines(
                repository.folder() / "a.md", "one\nThe kingfisher sat there\n");
        };
        EXPECT_EQ(readable(), view == View::Hidden ? "" : "one\nThe kingfisher sat there\n");
        std::string all;
        for (std::string_view const commands : text::split(then, "\n")) {
            if (commands == "restart") {
                restart();
                all += look();
                EXPECT_EQ(readable(), "one\n");
                continue;
            }
            test::output_of("cd '" + repository.folder().string() + "' && export GIT_CONFIG_GLOBAL=/dev/null "
                + "GIT_AUTHOR_NAME=A GIT_AUTHOR_EMAIL=a@b GIT_COMMITTER_NAME=A GIT_COMMITTER_EMAIL=a@b; "
                + std::string(commands.empty() ? ":" : commands));
            all += look();
        }
        EXPECT_EQ(all, told);
    }
}

// It would fill the memory and the database.
TEST_F(Edits, of_much_data_that_was_written_unseen_are_told_without_its_lines)
{
    repository.write("run.csv", "");
    repository.git("add .");
    repository.git("commit -qm one");
    look();
    std::string data;
    for (int line = 0; line < 20'000; ++line)
        data += fmt::format("{} kingfishers sat there\n", line);
    pass(View::Hidden);
    repository.write("run.csv", data);
    repository.write("new.csv", data);
    pass(View::Hidden);
    EXPECT_EQ(look(), "");
    EXPECT_FALSE(storage::get_protected_setting(runtime->storage(), "lines_written_unseen").value());
    repository.write("run.csv", data + "wick\n");
    EXPECT_EQ(look(), "Edited run.csv (+20001/-0 lines)\n\n");
}

TEST_F(Edits, a_project_and_its_changes_are_described_only_by_what_may_be_known)
{
    repository.write("README.md", "# Engine\n");
    repository.git("add .");
    repository.git("commit -qm one");
    runtime->upsert_project_git_metadata("engine", repository.folder());
    for (auto const& [view, word] : {std::pair(View::Seen, "wren"), {View::Hidden, "kingfisher"}}) {
        look();
        pass(view);
        repository.write("README.md", fmt::format("# Engine\n\nHere a {} turns the old mill each morning.\n", word));
        pass(view);
        for (int time = 0; time < 2; ++time) { // before somebody has looked at the edits, and then
            auto const described = records::serialize(runtime->projects().extract("engine", {}).value());
            EXPECT_EQ(text::contains(described, word), view == View::Seen) << time;
            runtime->resolver_caches().changes.put(repository.folder(), {});
            auto const changes = resolver::git::cached_repo_context(runtime->resolver_caches(), repository.folder());
            EXPECT_EQ(text::contains(changes.value().at(0).diff_snippet.value_or(""), word), view == View::Seen);
            look();
        }
    }
}

// Each way in which text comes by itself, with a word that must not get in while only names and times may be noted.
TEST_F(Capture, keeps_no_text_by_itself_while_only_names_may_be_noted)
{
    test::GitRepository repository(home.path() / "engine");
    repository.write("mill.md", "one\n");
    repository.write("README.md", "# Engine\n\nA kingfisher turns the mill.\n");
    repository.git("add .");
    repository.git("commit -qm one");
    repository.write("mill.md", "one\nkingfisher\n");
    std::ofstream(repository.folder() / ".git/COMMIT_EDITMSG") << "kingfisher\n";
    repository.git("add .");
    ASSERT_TRUE(write_content_capture_mode(runtime->storage(), ContentCaptureMode::MetadataOnly));

    collector::ForegroundSample sample {
        .title = (repository.folder() / "mill.md").native() + " - Mousepad", .app_name = "mousepad"};
    for (int second = 0; second < 20; ++second) {
        sample.sampled_at_ms = clock.ms += SECOND_MS;
        runtime->activity().tick(sample); // documents in front, changed lines, commit messages
        runtime->activity().wait();
    }
    EXPECT_FALSE(capture_focused_content(*runtime, {"The kingfisher sat on the fence", "Birds", "evince"}).value());
    std::string memory = records::serialize(runtime->projects().extract("engine", {}).value()); // its introduction
    for (auto const& session : runtime->activity().recent_sessions())
        memory += records::serialize(session);
    auto const actions = storage::list_work_actions(runtime->storage(), {}, std::nullopt, 100).value();
    for (auto const& action : actions)
        memory += records::serialize(action);
    auto const documents = storage::list_document_artifacts(runtime->storage(), {}, 100).value();
    for (auto const& document : documents)
        memory += records::serialize(document);
    EXPECT_THAT(memory, testing::HasSubstr("mill.md"));
    EXPECT_THAT(memory, testing::Not(testing::HasSubstr("kingfisher")));
}

TEST_F(Capture, leaves_an_organisations_content_in_its_vault)
{
    VaultId const org("org:acme");
    ASSERT_TRUE(storage::upsert_vault_profile(runtime->storage(), {.vault_id = org.text(), .display_name = "Acme"}));
    enterprise::router::VaultRouterConfig router;
    auto const guard = [&](VaultId const& source, VaultId const& destination) {
        return guard_cross_vault_capture(
            runtime->storage(), router, {CaptureKind::OcrSnip, "Plans", source, destination});
    };
    EXPECT_TRUE(guard(org, {}));
    router.compliance_mode = "Soc2Strict";
    EXPECT_TRUE(guard(org, org));
    EXPECT_TRUE(guard({}, org));
    EXPECT_THAT(guard(org, {}).error().message, StartsWith("CROSS_VAULT_EXFIL_BLOCKED: cannot persist 'org:acme'"));
    EXPECT_EQ(audited(org)[0], "CROSS_VAULT_EXFIL_BLOCKED");
    router = {.block_cross_vault_clipboard_and_ocr = true};
    EXPECT_FALSE(guard(VaultId("quarantine"), {}));
    EXPECT_EQ(audited()[0], "CROSS_VAULT_EXFIL_BLOCKED");
}
