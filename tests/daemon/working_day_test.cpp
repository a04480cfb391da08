#include "support/working_day.h"

#include "base/text.h"
#include "daemon/capture/content_capture.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/activity/sessions.h"
#include "storage/activity/work_actions.h"
#include "storage/program/privacy_rules.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <map>
#include <unistd.h>

using namespace vembra;
using namespace vembra::daemon;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAreArray;

// What the program remembers of a day at the desktop, from the first window to the store.
TEST(WorkingDay, is_remembered_as_it_was_but_for_what_is_private)
{
    if (auto const missing = test::WorkingDay::missing(); !missing.empty())
        GTEST_SKIP() << missing;
    test::WorkingDay day;
    auto const runtime = DaemonRuntimeState::open({.database = day.home() / "data/vembra.db"}, day.clock()).value();
    ASSERT_TRUE(storage::add_privacy_rule(runtime->storage(), rules::PrivacyRuleKind::UrlDomain, "diary.example", 1));
    ASSERT_TRUE(storage::add_privacy_rule(
        runtime->storage(), rules::PrivacyRuleKind::TitleKeyword, (day.home() / "Secrets").native(), 1));
    ASSERT_TRUE(runtime->privacy_gate().load_rules());

    std::map<std::string, int> looks; // a busy machine may give only a part at first
    day.live([&](std::optional<collector::ForegroundSample> sample, int64_t seconds) {
        // Hours of this day pass in seconds, so nothing that is known of the repository is fresh.
        runtime->resolver_caches().changes.put(day.home() / "engine", {});
        runtime->activity().tick(sample, seconds);
        runtime->activity().wait();
        if (!sample || looks[sample->title]++ > 4)
            return;
        auto capture = day.collector().snapshot_window(sample->window, sample->app_name, sample->title, 16384);
        if (capture) {
            EXPECT_TRUE(capture_focused_content(
                *runtime, {capture->text, sample->title, sample->app_name, capture->url, {}, sample->sampled_at_ms}));
        }
    });
    runtime->activity().flush();

    std::string memory; // all that anybody could ask for later
    std::vector<std::string> sessions;
    for (auto const& session : runtime->activity().recent_sessions()) {
        sessions.push_back(fmt::format("{} +{}: {} | {} | {}", (session.start_time - day.nine_o_clock()) / MINUTE_MS,
            session.duration_seconds / 60, session.project_name.value_or("-"),
            text::file_name(session.file_path.value_or("-")), session.url_domain.value_or("-")));
        memory += records::serialize(session) + "\n";
    }
    auto const documents = storage::list_document_artifacts(runtime->storage(), {}, 100).value();
    std::vector<std::string> titles;
    for (auto const& document : documents) {
        titles.push_back(document.title);
        auto const chunks = storage::load_artifact_chunks_v2(runtime->storage(), document.artifact_id).value();
        for (auto const& chunk : chunks)
            memory += chunk.raw_text + "\n";
    }
    auto const actions = storage::list_work_actions(runtime->storage(), {}, std::nullopt, 100).value();
    for (auto const& action : actions)
        memory += action.summary + action.diff_patch.value_or("") + "\n";

    EXPECT_THAT(sessions,
        ElementsAre("0 +10: engine | - | -", "10 +35: engine | mill.py | -", "45 +15: - | - | lamps.example",
            "60 +18: - | tides.pdf | -", "90 +20: engine | mill.py | -", "114 +1: - | - | onlinebanking.example",
            "115 +1: - | - | mychart.example", "116 +3: gift | readme.txt | -", "119 +3: - | - | -",
            "122 +3: trap | trap | -"));
    std::vector<std::string> expected {"Tides", "tides.pdf", "Mending lamps", "Mill", "Readme"};
    if (::geteuid() == 0) // the editor warns the administrator, and so its window says more than the file
        expected.insert(expected.end(), {"mill.py", "readme.txt"});
    EXPECT_THAT(titles, UnorderedElementsAreArray(expected));
    EXPECT_THAT(memory, HasSubstr("Edited mill.py (+1/-0 lines)"));
    EXPECT_THAT(memory, HasSubstr("Edited plan.txt (+1/-0 lines)")); // which no window showed
    EXPECT_THAT(memory, HasSubstr("Take the old wick out"));
    EXPECT_THAT(memory, HasSubstr("High water at noon"));
    EXPECT_THAT(memory, Not(HasSubstr(test::WorkingDay::SECRET)));
    for (auto const* word : {"KeePass", "diary", "Gifts", "balance", "worry"})
        EXPECT_THAT(memory, Not(HasSubstr(word)));
    EXPECT_FALSE(std::filesystem::exists(day.home() / "trap"));
}
