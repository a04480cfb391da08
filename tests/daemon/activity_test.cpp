#include "daemon/capture/focus.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/documents/documents.h"
#include "storage/program/privacy_rules.h"
#include "storage/vaults/vault_keys.h"
#include "support/git_repository.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <cstdlib>
#include <fmt/format.h>
#include <fstream>
#include <glib.h>
#include <gmock/gmock.h>
#include <thread>

using namespace vembra;
using namespace vembra::daemon;
using records::ActivitySession;
using testing::ElementsAre;

namespace {
// A day at the desktop, one sample a second.
struct Activity : ::testing::Test {
    Activity() { clock.ms = TimeZone::local().start_of_day(now_ms()) + 10 * HOUR_MS; }

    TickOutcome stay(std::string app, std::string title, int seconds, uint32_t idle_seconds = 0)
    {
        TickOutcome outcome;
        for (int i = 0; i < seconds; ++i) {
            clock.ms += SECOND_MS;
            collector::ForegroundSample sample {.title = title, .app_name = app, .browser_url = page};
            sample.sampled_at_ms = clock.ms;
            sample.idle_seconds = idle_seconds ? idle_seconds + uint32_t(i) : 0;
            sample.is_idle = idle_seconds >= 120;
            outcome = runtime->activity().tick(sample);
        }
        return outcome;
    }
    std::vector<std::pair<std::string, int64_t>> stored()
    {
        std::vector<std::pair<std::string, int64_t>> sessions;
        for (ActivitySession const& session : load_today_sessions(*runtime, VaultId::personal()))
            sessions.emplace_back(session.window_title, session.duration_seconds);
        return sessions;
    }

    std::optional<std::string> page; // in the window
    test::TemporaryHome home;
    test::StoppedClock clock;
    std::shared_ptr<DaemonRuntimeState> runtime =
        DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
};
} // namespace

TEST_F(Activity, becomes_sessions_with_their_time)
{
    stay("gedit", "plan.md", 12);
    stay("gedit", "● plan.md", 3);
    stay("kate", "plan.md * — Kate", 2);
    stay("kate", "plan.md  — Kate", 2);
    EXPECT_EQ(stay("evince", "Loan agreement.pdf", 30).switch_count, 2);
    clock.ms += HOUR_MS; // the machine slept
    stay("evince", "Loan agreement.pdf", 5);
    EXPECT_THAT(stored(),
        ElementsAre(std::pair("Loan agreement.pdf", 5), std::pair("Loan agreement.pdf", 30),
            std::pair("plan.md — Kate", 4), std::pair("plan.md", 15)));
}

TEST(ActivitySessions, are_of_one_file_and_place_though_their_titles_are_the_same)
{
    RecentSessions sessions;
    WindowWork work {.app_name = "mupdf", .title = "report.pdf"};
    auto const begins_new = [&] { return sessions.record(work, 1, [](ActivitySession&, WindowWork const&) {}).is_new; };
    begins_new();
    work.document_path = "/home/ada/spring/report.pdf"; // found a little later
    EXPECT_FALSE(begins_new());
    work.document_path = "/home/ada/autumn/report.pdf";
    EXPECT_TRUE(begins_new());
    work = {.app_name = "xterm", .title = "ada@box: ~/lamp", .workspace_path = "/home/ada/lamp"};
    begins_new();
    work.workspace_path.reset(); // tmux has led elsewhere
    EXPECT_TRUE(begins_new());
}

TEST(ActivitySessions, belong_to_no_project_for_the_name_of_a_folder)
{
    test::TemporaryHome const home;
    std::string const name = home.path().filename();
    struct Case {
        std::string project;
        std::optional<std::string> branch;
        std::string title, folder;
        bool is_of_project;
    };
    for (auto const& [project, branch, title, folder, is_of_project] : std::initializer_list<Case> {
             {name, "main", "Tides", "Papers", false}, // all lies in the user's folder
             {name, "main", "Tides", name, true}, {"Letters", "main", "Letters of Ada", "Papers", true},
             {"Letters", std::nullopt, "Letters of Ada", "Papers", false},
             {"Letters", std::nullopt, "Tides", "Letters", false}, // as before its folder was seen
         }) {
        RecentSessions sessions;
        sessions.record({.app_name = "kate",
                            .title = "plan.md",
                            .project = project,
                            .workspace_path = home.path() / project,
                            .git_branch = branch},
            1, [](ActivitySession&, WindowWork const&) {});
        WindowWork work {.app_name = "evince",
            .title = title,
            .document_path = home.path() / folder / "tides.pdf",
            .category = records::AppCategory::Research};
        EXPECT_EQ(sessions.join_recent_project(work), is_of_project) << title << " in " << folder;
    }
}

TEST_F(Activity, belongs_to_a_document_also_before_it_was_saved)
{
    auto const write = [&](uint32_t window, std::string title, int seconds) {
        for (int i = 0; i < seconds; ++i) {
            clock.ms += SECOND_MS;
            runtime->activity().tick(collector::ForegroundSample {
                .title = title, .app_name = "mousepad", .window = window, .sampled_at_ms = clock.ms});
        }
    };
    write(1, "Untitled 1 - Mousepad", 40);
    write(2, "Untitled 2 - Mousepad", 7); // which is never saved
    write(1, "Untitled 1 - Mousepad", 20);
    std::string const letter = home.path() / "letter.txt";
    std::ofstream(letter) << "Dear Ada";
    write(1, letter + " - Mousepad", 5);
    EXPECT_THAT(stored(),
        ElementsAre(std::pair(letter + " - Mousepad", 25), std::pair("Untitled 2 - Mousepad", 7),
            std::pair(letter + " - Mousepad", 40)));
}

TEST_F(Activity, isnt_split_by_clocks_in_titles)
{
    for (int second = 59; second > 39; --second)
        stay("firefox-esr", fmt::format("24:{} - Focus — Mozilla Firefox", second), 1);
    page = "https://example.org/focus";
    stay("firefox-esr", "Loading… — Mozilla Firefox", 1);
    for (int second = 39; second > 20; --second)
        stay("firefox-esr", fmt::format("24:{} - Focus — Mozilla Firefox", second), 1);
    page.reset();
    for (auto const* sign : {"⠋", "⠙", "⠹"})
        stay("xterm", fmt::format("{} turning the mill", sign), 1);
    stay("thunderbird", "Invoice 7", 20);
    EXPECT_EQ(stay("thunderbird", "Invoice 8", 20).switch_count, 4);
    EXPECT_THAT(stored(),
        ElementsAre(std::pair("Invoice 8", 20), std::pair("Invoice 7", 20), std::pair("⠋ turning the mill", 3),
            std::pair("24:34 - Focus — Mozilla Firefox", 20), std::pair("24:59 - Focus — Mozilla Firefox", 20)));
}

TEST_F(Activity, leaves_out_what_must_not_be_kept)
{
    std::filesystem::path const diary = home.path() / "Diary";
    std::filesystem::create_directories(diary / "2027");
    std::ofstream(diary / "2027/may.txt") << "Dear diary";
    for (std::string const& pattern : {std::string("gehalt"), diary.string()})
        ASSERT_TRUE(storage::add_privacy_rule(runtime->storage(), rules::PrivacyRuleKind::TitleKeyword, pattern, 1));
    ASSERT_TRUE(runtime->privacy_gate().load_rules());
    uint64_t const blocked = runtime->privacy_gate().counts().blocked_events;
    stay("keepassxc", "Passwords", 2);
    stay("firefox-esr", "Bank — Mozilla Firefox Private Browsing", 2);
    stay("libreoffice", "Gehaltsliste 2026", 2);
    EXPECT_EQ(runtime->privacy_gate().counts().blocked_events, blocked + 6);
    stay("kate", "may.txt — Kate", 5); // which says no more of it
    EXPECT_TRUE(runtime->activity().toggle_pause());
    stay("gedit", "paused.txt", 5);
    EXPECT_FALSE(runtime->activity().toggle_pause());
    stay("vembra", "Vembra", 5);
    EXPECT_TRUE(stored().empty());
}

TEST_F(Activity, loses_no_second_when_the_program_is_killed)
{
    stay("keepassxc", "Passwords", 8);
    stay("gedit", "plan.md", 9);
    PrivacyCounts const counts = runtime->privacy_gate().counts();
    runtime.reset(); // nothing is written at that
    runtime = DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
    clock.ms += HOUR_MS;
    runtime->activity().tick(std::nullopt);
    EXPECT_THAT(stored(), ElementsAre(std::pair("plan.md", 9)));
    EXPECT_EQ(runtime->privacy_gate().counts(), counts);
}

TEST_F(Activity, knows_the_folder_of_a_project_after_a_restart)
{
    test::GitRepository repository(home.path() / "elsewhere" / "atlas");
    runtime->upsert_project_git_metadata("atlas", repository.folder());
    runtime.reset();
    runtime = DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
    stay("code", "main.py - atlas - Visual Studio Code", 5);
    EXPECT_EQ(load_today_sessions(*runtime, VaultId::personal()).at(0).workspace_path, repository.folder());
}

TEST_F(Activity, writes_little_while_nothing_changes)
{
    auto const written = [&] {
        uintmax_t bytes = 0;
        for (char const* log : {"vembra.db-wal", "vembra.vaults/personal.db-wal"})
            bytes += std::filesystem::file_size(home.path() / "data" / log);
        return bytes;
    };
    struct Case {
        char const* app;
        char const* title;
        uintmax_t most; // bytes a minute
    };
    for (auto const& [app, title, most] :
        {Case {"keepassxc", "Locked", 20'000}, {"gedit", "Letter to ann@example.org", 200'000}}) {
        stay(app, title, 60);
        runtime->activity().wait();
        uintmax_t const before = written();
        stay(app, title, 59);
        EXPECT_LT(written() - before, most) << title;
    }
}

TEST_F(Activity, counts_time_as_idle_once_nobody_is_there)
{
    stay("gedit", "plan.md", 200);
    EXPECT_TRUE(stay("gedit", "plan.md", 10, 120).is_idle);
    ActivitySession const session = load_today_sessions(*runtime, VaultId::personal()).at(0);
    EXPECT_EQ(session.duration_seconds, 80);
    EXPECT_EQ(session.idle_seconds, 130);
}

TEST_F(Activity, of_one_project_is_told_document_by_document)
{
    test::GitRepository repository(home.path() / "lamp");
    for (auto const* name : {"wick.py", "README.md"})
        repository.write(name, "one\n");
    repository.git("add .");
    repository.git("commit -qm one");
    std::string const folder = repository.folder();
    stay("mousepad", folder + "/wick.py - Mousepad", 120);
    stay("mousepad", "*" + folder + "/wick.py - Mousepad", 1);
    stay("mousepad", folder + "/README.md - Mousepad", 20);
    stay("atril", "tides.pdf — Tides", 30); // read for whatever
    EXPECT_THAT(stored(),
        ElementsAre(std::pair("tides.pdf — Tides", 30), std::pair(folder + "/README.md - Mousepad", 20),
            std::pair(folder + "/wick.py - Mousepad", 121)));
    auto const seconds = [&](std::string_view project, int64_t from, int64_t to) {
        return storage::seconds_of_project(runtime->storage(), {}, project, from, to).value();
    };
    EXPECT_EQ(seconds("LAMP", clock.ms - HOUR_MS, clock.ms), 141);
    EXPECT_EQ(seconds("lamp", clock.ms - 40 * SECOND_MS, clock.ms), 10);
    EXPECT_EQ(seconds("tides", clock.ms - HOUR_MS, clock.ms), 0);
    std::filesystem::create_directories(home.path() / "letters");
    std::ofstream(home.path() / "letters/ada.txt") << "Dear Ada";
    EXPECT_EQ(stay("xterm", "nano ~/letters/ada.txt", 1).current_session->project_name, "letters");
    collector::ForegroundSample const tip {
        .title = folder + "/wick.py", .app_name = "soffice.bin", .sampled_at_ms = clock.ms, .is_dialog = true};
    auto const session = runtime->activity().tick(tip).current_session;
    EXPECT_EQ(session->file_path, std::nullopt);
    EXPECT_EQ(session->project_name, std::nullopt);
}

TEST_F(Activity, names_no_document_where_a_reader_shows_its_own_name)
{
    if (home.path() / ".local/share" != g_get_user_data_dir())
        GTEST_SKIP() << "The list of programs stays that of the first home in a process";
    std::filesystem::create_directories(home.path() / ".local/share/applications");
    std::filesystem::copy_file("/bin/true", home.path() / "evince");
    std::ofstream(home.path() / ".local/share/applications/evince.desktop")
        << "[Desktop Entry]\nType=Application\nName=Belge Görüntüleyici\nExec=" << (home.path() / "evince").native();
    EXPECT_EQ(stay("evince", "Belge Görüntüleyici", 1).current_session->file_path, std::nullopt);
    EXPECT_EQ(stay("evince", "Gelgitler", 1).current_session->file_path, "Gelgitler.pdf");
}

TEST_F(Activity, of_the_day_goes_on_after_a_restart_and_so_does_a_pause)
{
    stay("gedit", "plan.md", 20);
    stay("evince", "Loan agreement.pdf", 20);
    runtime->activity().toggle_pause();
    auto const restart = [&] {
        runtime.reset();
        runtime = DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
    };
    restart();
    EXPECT_TRUE(runtime->activity().is_paused());
    stay("gedit", "secret.md", 5);
    EXPECT_FALSE(runtime->activity().toggle_pause());
    restart();
    EXPECT_FALSE(runtime->activity().is_paused());
    EXPECT_EQ(stay("evince", "Loan agreement.pdf", 10).switch_count, 1);
    EXPECT_THAT(stored(), ElementsAre(std::pair("Loan agreement.pdf", 30), std::pair("plan.md", 20)));
}

TEST_F(Activity, rests_on_all_desktops_while_it_is_paused_on_one)
{
    auto const other = DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
    for (bool const is_paused : {true, false}) {
        EXPECT_EQ(other->activity().toggle_pause(), is_paused);
        EXPECT_EQ(stay("gedit", "plan.md", 6).is_paused, is_paused);
    }
    EXPECT_TRUE(runtime->activity().toggle_pause());
    EXPECT_TRUE(stay("gedit", "plan.md", 6).is_paused);
}

TEST_F(Activity, leaves_out_what_was_forbidden_on_another_desktop)
{
    ASSERT_TRUE(storage::add_privacy_rule(runtime->storage(), rules::PrivacyRuleKind::TitleKeyword, "diary", clock.ms));
    stay("gedit", "plan.md", 6);
    EXPECT_FALSE(stay("gedit", "diary.md", 6).is_noted);
    rules::publish_privacy_rules({});
}

TEST_F(Activity, stands_in_the_day_on_which_it_was)
{
    int64_t const midnight = TimeZone::local().start_of_day(clock.ms, 1);
    clock.ms = midnight - 20 * SECOND_MS;
    stay("gedit", "plan.md", 50);
    EXPECT_THAT(stored(), ElementsAre(std::pair("plan.md", 31)));
    auto const before = storage::list_sessions_overlapping(runtime->storage(), {}, 0, midnight - 1, 10).value();
    ASSERT_EQ(before.size(), 1u);
    EXPECT_EQ(before[0].duration_seconds, 19);

    constexpr int64_t YEAR_MS = 365 * DAY_MS; // the clock is ahead, and then it isn't
    clock.ms += YEAR_MS;
    stay("gedit", "plan.md", 5);
    clock.ms -= YEAR_MS;
    stay("gedit", "plan.md", 20);
    EXPECT_THAT(stored(), ElementsAre(std::pair("plan.md", 20), std::pair("plan.md", 31)));
}

TEST_F(Activity, adds_up_to_focus_blocks_that_grow)
{
    stay("gedit", "plan.md", 60);
    auto const first = rebuild_focus_blocks(*runtime, VaultId::personal());
    stay("gedit", "plan.md", 60);
    auto const second = rebuild_focus_blocks(*runtime, VaultId::personal());
    ASSERT_TRUE(first && second);
    ASSERT_EQ(second->size(), 1u);
    EXPECT_EQ(second->at(0).id, first->at(0).id);
    EXPECT_EQ(second->at(0).duration_seconds, 120);
    // What hasn't changed isn't written: other devices would get it again and again.
    auto const third = rebuild_focus_blocks(*runtime, VaultId::personal());
    EXPECT_EQ(third->at(0).hlc_timestamp, second->at(0).hlc_timestamp);
    EXPECT_EQ(third->at(0).updated_at_ms, second->at(0).updated_at_ms);
}

TEST_F(Activity, stores_a_document_that_stays_in_front)
{
    char folder[] = "/tmp/vembra-letters-XXXXXX"; // a place that titles are known to name
    std::filesystem::path const file = std::filesystem::path(mkdtemp(folder)) / "letter.txt";
    std::ofstream(file) << "The crates from Lyon arrive on 8 April.\n";
    stay("gedit", fmt::format("letter.txt ({}) - gedit", folder), 4);
    runtime->activity().wait(); // for what goes on beside the ticks
    EXPECT_TRUE(
        storage::find_artifact_by_path(runtime->storage(), VaultId::personal(), file.native()).value().has_value());
    std::filesystem::remove_all(folder);
}

TEST_F(Activity, tells_of_a_document_no_edit_that_was_written_unseen)
{
    char folder[] = "/tmp/vembra-letters-XXXXXX";
    std::filesystem::path const file = std::filesystem::path(mkdtemp(folder)) / "letter.txt";
    std::string const title = fmt::format("letter.txt ({}) - gedit", folder);
    auto const pass = [] { std::this_thread::sleep_for(std::chrono::milliseconds(25)); }; // files are dated in steps
    auto const add = [&](std::string const& line) {
        pass();
        std::ofstream(file, std::ios::app) << "\n" << line;
        pass();
    };
    auto const read = [&] {
        pass();
        for (int second = 0; second < 6; ++second) {
            stay("gedit", title, 1);
            runtime->activity().wait();
        }
    };
    int written = 0;
    auto const write_unseen = [&] { add(fmt::format("A kingfisher sat there at {}", ++written)); };
    std::pair<char const*, std::function<void()>> const ways[] = {
        {"a pause",
            [&] {
                runtime->activity().toggle_pause();
                write_unseen();
                runtime->activity().toggle_pause();
            }},
        {"saved after a pause",
            [&] {
                pass();
                runtime->activity().toggle_pause();
                runtime->activity().toggle_pause();
                read();
                write_unseen();
            }},
        {"a forbidden program",
            [&] {
                stay("keepassxc", "Passwords.kdbx", 1);
                write_unseen();
                stay("keepassxc", "Passwords.kdbx", 1);
            }},
        {"a locked screen",
            [&] {
                runtime->activity().tick(std::nullopt);
                write_unseen();
                runtime->activity().tick(std::nullopt);
            }},
        {"before the start",
            [&] {
                runtime.reset();
                write_unseen();
                runtime = DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
            }},
    };
    add("The crates from Lyon arrive on 8 April.");
    read();
    for (auto const& [way, write] : ways) {
        SCOPED_TRACE(way);
        write();
        read();
        bool const stood_there = std::string_view(way) == "before the start";
        if (!stood_there) // then somebody goes on in the same line, and in the next one
            std::ofstream(file, std::ios::app) << " and flew away";
        add(way);
        read();
        auto const actions = storage::list_work_actions(runtime->storage(), {}, std::nullopt, 100).value();
        ASSERT_FALSE(actions.empty());
        EXPECT_THAT(actions.front().diff_patch.value_or(""), testing::HasSubstr(way));
        for (auto const& action : actions)
            EXPECT_THAT(records::serialize(action),
                testing::Not(testing::HasSubstr(stood_there ? "+A kingfisher" : "kingfisher")));
    }
    std::filesystem::remove_all(folder);
}

TEST_F(Activity, stores_a_document_in_front_that_the_screen_lock_has_kept_out)
{
    char folder[] = "/tmp/vembra-letters-XXXXXX";
    std::filesystem::path const file = std::filesystem::path(mkdtemp(folder)) / "letter.txt";
    std::ofstream(file) << "The crates from Lyon arrive on 8 April.\n";
    constexpr char PASSPHRASE[] = "four ferries at the pier";
    storage::VaultKeys& keys = runtime->storage().keys();
    ASSERT_TRUE(keys.put_under_passphrase({}, PASSPHRASE));
    std::string const title = fmt::format("letter.txt ({}) - gedit", folder);
    auto const is_stored_after_a_while = [&] {
        stay("gedit", title, 4);
        runtime->activity().wait();
        return storage::find_artifact_by_path(runtime->storage(), {}, file.native()).value().has_value();
    };
    stay("gedit", title, 1);
    keys.forget_all(); // before the document is read
    EXPECT_FALSE(is_stored_after_a_while());
    ASSERT_TRUE(keys.open_with_passphrase({}, PASSPHRASE));
    EXPECT_TRUE(is_stored_after_a_while());
    std::filesystem::remove_all(folder);
}

TEST_F(Activity, tells_who_switches_all_the_time)
{
    FatigueMonitor monitor;
    int alerts = 0;
    for (int i = 0; i < 40; ++i)
        alerts += monitor.note_switch(i * 4000, 4).has_value();
    EXPECT_EQ(alerts, 1);
    FatigueMonitor calm;
    for (int i = 0; i < 40; ++i)
        EXPECT_FALSE(calm.note_switch(i * 9000, 9));
}

TEST(MorningStandup, is_ready_once_when_the_day_begins)
{
    auto const at = [](int day, int hour, int minute, int second = 0) {
        return TimeZone::utc().ms(
            {.year = 2026, .month = 3, .day = day, .hour = hour, .minute = minute, .second = second});
    };
    daemon::MorningStandup standup;
    std::pair<int64_t, bool> const ticks[] = {{at(2, 7, 59, 59), false}, {at(2, 8, 0), true}, {at(2, 8, 1), false},
        {at(3, 10, 30, 1), false}, {at(4, 10, 30), true}};
    for (auto const& [now_ms, is_due] : ticks)
        EXPECT_EQ(standup.is_due(now_ms, TimeZone::utc()), is_due) << now_ms;
}

TEST(DecisionSuggestion, comes_after_an_hour_with_many_changes_and_then_rests)
{
    test::TemporaryHome const home;
    auto const runtime = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    test::GitRepository repository(home.path() / "mill");
    std::string code = "pub fn save_all(x: u8) {\n    let api_key = \"abcdef123456\";\n";
    for (int i = 0; i < 60; ++i)
        code += "    turn(" + std::to_string(i) + ");\n";
    repository.write("mill.rs", code);
    repository.git("add .");
    repository.git("commit -qm turn");
    runtime->upsert_project_git_metadata("Mill", repository.folder()); // which the windows don't tell
    records::ActivitySession session {.id = "s",
        .vault_id = "personal",
        .app_name = "code",
        .project_name = "Mill",
        .end_time = 3'600'000,
        .duration_seconds = 3599};

    daemon::DecisionSuggestion suggestion;
    EXPECT_FALSE(suggestion.look(*runtime, {session}));
    session.duration_seconds = 3600;
    session.app_category = records::AppCategory::Communication;
    EXPECT_FALSE(suggestion.look(*runtime, {session}));
    session.app_category = records::AppCategory::Coding;
    auto const event = suggestion.look(*runtime, {session});
    ASSERT_TRUE(event);
    EXPECT_EQ(event->suggested_title, "ADR: Mill — pub fn save_all (mill.rs)");
    EXPECT_THAT(
        event->suggested_rationale, testing::HasSubstr("Sustained 60m of deep coding on Mill across 62 changed"));
    EXPECT_THAT(event->suggested_rationale, testing::Not(testing::HasSubstr("abcdef")));
    session.end_time += 3'600'000;
    EXPECT_FALSE(suggestion.look(*runtime, {session}));
}
