#include "collector/activity_collector.h"

#include "base/text.h"
#include "resolver/window_classifier.h"
#include "rules/privacy.h"
#include "rules/secrets.h"
#include "support/desktop_session.h"
#include "support/pdf_file.h"
#include "support/stopped_clock.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::collector;

namespace {
// What a desktop tells, as the test sets it. Windows belong to the test itself.
struct Scene {
    std::optional<platform::DesktopWindow> window =
        platform::DesktopWindow {.id = 7, .pid = uint32_t(::getpid()), .window_class = "Editor"};
    std::string title = "plan.md";
    uint64_t change_count = 1;
    uint32_t idle_seconds = 0;
    bool is_locked = false;
    int titles_read = 0;
};

class SetDesktop : public platform::Desktop {
public:
    explicit SetDesktop(Scene& scene)
        : m_scene(scene)
    {
    }
    std::optional<platform::DesktopWindow> foreground_window() override { return m_scene.window; }
    std::string window_title(uint64_t) override
    {
        ++m_scene.titles_read;
        return m_scene.title;
    }
    uint64_t change_count() override { return m_scene.change_count; }
    uint32_t idle_seconds() override { return m_scene.idle_seconds; }
    bool is_locked() override { return m_scene.is_locked; }

private:
    Scene& m_scene;
};

struct ActivityCollectorTest : testing::Test {
    std::optional<std::string> title()
    {
        auto const sample = collector.sample();
        return sample ? std::optional(sample->title) : std::nullopt;
    }

    Scene scene;
    test::StoppedClock clock;
    ActivityCollector collector {std::make_unique<SetDesktop>(scene), clock};
};
} // namespace

TEST_F(ActivityCollectorTest, samples_the_window_in_front)
{
    scene.title = "curl https://example.org/?password=lamp";
    scene.idle_seconds = 3;
    auto sample = collector.sample();
    ASSERT_TRUE(sample);
    EXPECT_EQ(sample->title, "curl https://example.org/?password=[REDACTED]");
    EXPECT_EQ(sample->app_name, "vembra_collector_tests");
    EXPECT_TRUE(sample->exe_path.ends_with("/vembra_collector_tests"));
    EXPECT_EQ(sample->sampled_at_ms, clock.ms);
    EXPECT_FALSE(sample->is_idle);

    clock.ms += 1000;
    scene.idle_seconds = 120;
    scene.title = "seen when the user is back";
    sample = collector.sample();
    EXPECT_EQ(sample->sampled_at_ms, clock.ms);
    EXPECT_TRUE(sample->is_idle);
    EXPECT_EQ(scene.titles_read, 1);
    scene.idle_seconds = 0;
    EXPECT_EQ(title(), "seen when the user is back");

    scene.is_locked = true;
    EXPECT_FALSE(title());
    scene = {.window = std::nullopt};
    EXPECT_FALSE(title());
}

TEST_F(ActivityCollectorTest, leaves_out_what_is_private_and_counts_it)
{
    uint64_t const blocked = rules::BLOCKED_EVENTS_TOTAL;
    EXPECT_EQ(title(), "plan.md");
    rules::publish_privacy_rules({{"plan", rules::PrivacyRuleKind::TitleKeyword}});
    scene.idle_seconds = 200;
    EXPECT_FALSE(title());
    EXPECT_FALSE(title());
    EXPECT_EQ(rules::BLOCKED_EVENTS_TOTAL, blocked + 2);
    rules::publish_privacy_rules({});
    EXPECT_EQ(title(), "plan.md");

    scene.window->id = 8;
    scene.window->window_class = "KeePass2"; // shown by an interpreter
    EXPECT_FALSE(title());
    EXPECT_EQ(rules::BLOCKED_EVENTS_TOTAL, blocked + 3);
}

TEST_F(ActivityCollectorTest, leaves_out_windows_that_are_nobodys_work)
{
    scene.title = "Vembra — Today";
    EXPECT_FALSE(title());
    scene.title = "Vembraverse";
    EXPECT_EQ(title(), "Vembraverse");
    scene.window->id = 8;
    scene.window->kind = platform::WindowKind::Desktop;
    EXPECT_FALSE(title());
}

TEST(RealWindows, are_seen_as_people_see_them)
{
    if (auto const missing = test::DesktopSession::missing({"xterm", "mousepad", "atril", "keepassxc"});
        !missing.empty())
        GTEST_SKIP() << missing;
    test::DesktopSession desktop;
    auto const collector = ActivityCollector::create();
    EXPECT_FALSE(collector->sample());

    std::filesystem::create_directories(desktop.home() / "engine");
    std::ofstream(desktop.home() / "engine/mill.py") << "print('turn')\n";
    test::PdfFile tides;
    tides.add_page(test::pdf_lines({"High water at noon"}));
    std::ofstream(desktop.home() / "tides.pdf") << tides.bytes();

    // Waits until the program's window is in front.
    auto const seen = [&](std::string const& program, std::string const& word) {
        std::optional<ForegroundSample> sample;
        test::wait_until([&] {
            sample = collector->sample();
            return sample && sample->app_name == program && text::contains(sample->title, word);
        });
        return sample.value_or(ForegroundSample());
    };
    struct Work {
        std::vector<std::string> command;
        char const* shows;
        resolver::WindowClassification expected;
    };
    std::string const home = desktop.home();
    using enum records::AppCategory;
    for (auto const& [command, shows, expected] : std::initializer_list<Work> {
             {{"xterm", "-T", "ada@box: ~/engine"}, "engine",
                 {.project = "engine", .document = home + "/engine", .path = home + "/engine", .category = Coding}},
             {{"mousepad", home + "/engine/mill.py"}, "mill",
                 {.project = "engine",
                 .document = "mill.py",
                 .path = home + "/engine",
                 .language = "Python",
                 .category = Coding}},
             {{"atril", home + "/tides.pdf"}, "tides", {.document = "tides.pdf", .category = Research}},
         }) {
        pid_t const program = desktop.run(command);
        ForegroundSample const sample = seen(command[0], shows);
        EXPECT_EQ(sample.pid, uint32_t(program));
        EXPECT_EQ(resolver::classify_window_title(sample.app_name, sample.title), expected) << sample.title;
    }

    uint64_t const blocked = rules::BLOCKED_EVENTS_TOTAL;
    desktop.run({"keepassxc"});
    EXPECT_TRUE(test::wait_until([&] { return !collector->sample(); }));
    EXPECT_GT(rules::BLOCKED_EVENTS_TOTAL, blocked);
}
