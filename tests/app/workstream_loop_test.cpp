#include "app/loop/workstream_loop.h"

#include "daemon/runtime/runtime_state.h"
#include "storage/documents/documents.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <gmock/gmock.h>

namespace vembra::app {

namespace {
struct EmptyDesktop : platform::Desktop {
    explicit EmptyDesktop(bool& is_locked)
        : m_is_locked(is_locked)
    {
    }
    std::optional<platform::DesktopWindow> foreground_window() override { return window; }
    std::string window_title(uint64_t) override { return title; }
    uint64_t change_count() override { return 0; }
    uint32_t idle_seconds() override { return 5; }
    bool is_locked() override { return m_is_locked; }
    bool& m_is_locked;
    std::optional<platform::DesktopWindow> window;
    std::string title = "Salaries 2026.ods";
};

struct KeptEvents : EventSink {
    void emit(std::string_view event, std::string_view json) override { kept[std::string(event)] = json; }
    bool send(uint32_t, std::string_view) override { return true; }
    std::map<std::string, std::string> kept;
};
} // namespace

TEST(WorkstreamLoop, keeps_the_key_out_of_memory_while_the_screen_is_locked)
{
    test::TemporaryHome const home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "memory.db"}).value();
    auto const events = std::make_shared<KeptEvents>();
    daemon->events().connect(events);
    bool is_locked = false;
    WorkstreamLoop::Shown shown;
    WorkstreamLoop loop(*daemon,
        std::make_unique<collector::ActivityCollector>(
            std::make_unique<EmptyDesktop>(is_locked), nullptr, daemon->clock()),
        [&](WorkstreamLoop::Shown now) { shown = std::move(now); });

    loop.tick();
    EXPECT_EQ(shown.tooltip, "Vembra — Listening Silently");
    EXPECT_TRUE(daemon->active_vault().key->holds_key());
    EXPECT_THAT(events->kept["workstream-tick"],
        testing::StartsWith(R"({"activeSession":null,"contextSwitchCountToday":0,"flowStatePercent":)"));
    EXPECT_THAT(events->kept["workstream-tick"], testing::HasSubstr(R"("idleSeconds":5,"isIdle":false)"));

    is_locked = true;
    loop.tick();
    EXPECT_EQ(shown.tooltip, "Vembra — Workstation Locked (DEK Zeroized)");
    EXPECT_FALSE(daemon->active_vault().key->holds_key());

    is_locked = false;
    loop.tick();
    EXPECT_TRUE(daemon->active_vault().key->holds_key());
}

TEST(WorkstreamLoop, notes_nothing_until_the_user_has_chosen_what_may_be_kept)
{
    test::TemporaryHome const home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "memory.db"}).value();
    bool is_locked = false;
    auto desktop = std::make_unique<EmptyDesktop>(is_locked);
    desktop->window = platform::DesktopWindow {.id = 1, .pid = 1, .window_class = "soffice"};
    WorkstreamLoop loop(*daemon,
        std::make_unique<collector::ActivityCollector>(
            std::move(desktop), platform::open_window_contents(), daemon->clock()),
        [](WorkstreamLoop::Shown const&) {});

    loop.tick();
    EXPECT_THAT(daemon->activity().recent_sessions(), testing::IsEmpty());

    ASSERT_TRUE(daemon::write_content_capture_mode(daemon->storage(), daemon::ContentCaptureMode::MetadataOnly));
    loop.tick();
    EXPECT_THAT(daemon->activity().recent_sessions(), testing::SizeIs(1));
}

TEST(WorkstreamLoop, leaves_no_gap_in_the_day_where_a_title_names_an_organisations_site)
{
    test::TemporaryHome const home;
    test::StoppedClock clock {now_ms()};
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "memory.db"}, clock).value();
    ASSERT_TRUE(daemon::write_content_capture_mode(daemon->storage(), daemon::ContentCaptureMode::MetadataOnly));
    ASSERT_TRUE(daemon->storage().write_system([](storage::Connection& system) {
        return system.execute(
            "INSERT INTO org_policy_manifests VALUES ('m', 'acme', 'Acme', '[\"acme.com\"]', 0, 0, 0, "
            "1, '[]', '[]', 'key', 'signature', 1)");
    }));
    bool is_locked = false;
    auto desktop = std::make_unique<EmptyDesktop>(is_locked);
    desktop->window = platform::DesktopWindow {.id = 1, .pid = 4194303, .window_class = "thunderbird"};
    desktop->title = "An offer of acme.com";
    WorkstreamLoop loop(*daemon,
        std::make_unique<collector::ActivityCollector>(
            std::move(desktop), platform::open_window_contents(), daemon->clock()),
        [](WorkstreamLoop::Shown const&) {});
    for (int second = 0; second < 60; ++second) {
        clock.ms += SECOND_MS;
        loop.tick();
    }
    auto const sessions = daemon->activity().recent_sessions();
    EXPECT_THAT(sessions, testing::Not(testing::IsEmpty()));
    for (auto const& session : sessions)
        EXPECT_EQ(session.vault_id, "personal") << session.duration_seconds;
}

TEST(WorkstreamLoop, tells_once_that_nothing_can_be_kept_and_once_that_it_can_again)
{
    test::TemporaryHome const home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "memory.db"}).value();
    auto const events = std::make_shared<KeptEvents>();
    daemon->events().connect(events);
    bool is_locked = false;
    WorkstreamLoop loop(*daemon,
        std::make_unique<collector::ActivityCollector>(
            std::make_unique<EmptyDesktop>(is_locked), nullptr, daemon->clock()),
        [](WorkstreamLoop::Shown const&) {});

    daemon->storage_health().record_failure(Error(ErrorCode::Full, "database or disk is full"));
    loop.tick();
    EXPECT_THAT(
        events->kept["storage-degraded"], testing::StartsWith(R"({"code":"SQLITE_FULL","message":"database or disk)"));
    events->kept.clear();
    loop.tick();
    EXPECT_FALSE(events->kept.contains("storage-degraded"));
    ASSERT_TRUE(daemon->storage_health().write_canary());
    loop.tick();
    EXPECT_EQ(events->kept["storage-recovered"], "true");
}

TEST(WorkstreamLoop, tells_of_a_document_that_another_program_stored)
{
    test::TemporaryHome const home;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "memory.db"}).value();
    auto const events = std::make_shared<KeptEvents>();
    daemon->events().connect(events);
    bool is_locked = false;
    WorkstreamLoop loop(*daemon,
        std::make_unique<collector::ActivityCollector>(
            std::make_unique<EmptyDesktop>(is_locked), nullptr, daemon->clock()),
        [](WorkstreamLoop::Shown const&) {});
    loop.tick();

    auto const other = daemon::DaemonRuntimeState::open({.database = home.path() / "memory.db"}).value();
    ASSERT_TRUE(storage::save_document(
        other->storage(), {.artifact_id = "1", .vault_id = "personal", .file_path_or_url = "/home/me/plan.md"}, {}));
    loop.tick();
    EXPECT_THAT(events->kept["document-ingested"], testing::HasSubstr("plan.md"));
    events->kept.clear();
    loop.tick();
    EXPECT_FALSE(events->kept.contains("document-ingested"));
}

TEST(WorkstreamLoop, the_tray_tells_what_matters_most)
{
    LiveWorkstreamTick tick;
    tick.active_session = {.app_name = "evince", .app_category = records::AppCategory::Research};
    EXPECT_EQ(tray_tooltip(tick), "Vembra — evince (Research)");
    tick.active_session->git_branch = "main";
    EXPECT_EQ(tray_tooltip(tick), "Vembra — evince (Research • main)");
    tick.is_idle = true;
    tick.idle_seconds = 180;
    EXPECT_EQ(tray_tooltip(tick), "Vembra — Idle (180s)");
    tick.tracking_paused = true;
    EXPECT_EQ(tray_tooltip(tick), "Vembra — Tracking Paused");
    tick.storage_degraded = true;
    EXPECT_EQ(tray_tooltip(tick), "Vembra — Storage Degraded");
}

} // namespace vembra::app
