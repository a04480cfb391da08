#include "daemon/reports/reports.h"

#include "daemon/reports/open_loops.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/activity/project_intelligence.h"
#include "storage/activity/projects.h"
#include "storage/activity/sessions.h"
#include "storage/knowledge/decisions.h"
#include "storage/meetings/meetings.h"
#include "support/git_repository.h"
#include "support/sessions.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::daemon;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {
struct Reports : ::testing::Test {
    void work(int64_t start_ms, int64_t seconds, std::string title, std::optional<std::string> project = {},
        std::optional<std::string> workspace = {})
    {
        ASSERT_TRUE(storage::save_activity_session(runtime->storage(),
            test::writing(start_ms, seconds, std::move(title), std::move(project), std::move(workspace))));
    }
    int64_t at(int day, int hour) const { return zone.ms({2026, 3, day, hour}); }

    test::TemporaryHome home;
    test::StoppedClock clock;
    TimeZone const zone = TimeZone::local();
    std::shared_ptr<DaemonRuntimeState> const runtime =
        DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
    VaultId const vault = VaultId::personal();
};
} // namespace

// 12 March 2026 is a Thursday.
TEST_F(Reports, before_noon_the_standup_tells_of_the_last_working_day)
{
    work(at(13, 15), 61, "Friday's letter");
    work(at(15, 15), 60, "Sunday's walk");
    work(at(16, 9), 600, "plan.md - gedit", "roof");
    struct Case {
        int day, hour;
        std::string_view label;
        std::vector<std::string_view> past, today;
    };
    Case const cases[] = {
        {16, 11, "Friday–Sunday (2026-03-15)", {"Friday's letter", "Sunday's walk"}, {"plan.md"}},
        {16, 12, "Today (2026-03-16)", {"plan.md"}, {}},
        {14, 8, "Friday (2026-03-13)", {"Friday's letter"}, {}},
        {15, 8, "Saturday (2026-03-14)", {}, {}},
        {17, 8, "Yesterday (2026-03-16)", {"plan.md"}, {}},
    };
    auto const titles = [](std::vector<records::StandupProjectSummary> const& projects) {
        std::vector<std::string_view> titles;
        for (auto const& project : projects)
            titles.insert(titles.end(), project.achievements.rbegin(), project.achievements.rend());
        return titles;
    };
    for (Case const& one : cases) {
        StandupReport const report = build_standup_report(*runtime, vault, at(one.day, one.hour));
        EXPECT_EQ(report.temporal_lookback_mode, one.label);
        EXPECT_EQ(titles(report.project_summaries), one.past) << one.label;
        EXPECT_EQ(titles(report.today_in_progress), one.today) << one.label;
    }
    StandupReport const monday = build_standup_report(*runtime, vault, at(16, 11));
    EXPECT_THAT(
        monday.markdown_content, HasSubstr("### gedit (Writing) (3 min)\n- Sunday's walk\n- Friday's letter\n"));
    EXPECT_THAT(monday.markdown_content, HasSubstr("### Today (In-Progress)\n#### roof (10 min)\n- plan.md\n"));
    EXPECT_THAT(monday.linear_content, HasSubstr("- [ ] plan.md"));
    EXPECT_THAT(monday.teams_content, HasSubstr("\"$schema\""));
}

TEST_F(Reports, after_days_off_the_last_day_with_work_is_told)
{
    EXPECT_EQ(build_latest_standup_report(*runtime, vault, at(16, 14)).date, "2026-03-16"); // there is none
    work(at(12, 15), 600, "Thursday's letter");
    work(at(13, 15), 0, "Friday's glance");
    for (auto const& [day, hour] : {std::pair(16, 14), {14, 8}}) {
        StandupReport const report = build_latest_standup_report(*runtime, vault, at(day, hour));
        EXPECT_EQ(report.temporal_lookback_mode, "Last recorded day (2026-03-12)");
        EXPECT_THAT(report.markdown_content, HasSubstr("(2026-03-12)\n\n### gedit (Writing) (10 min)\n- Thursday's"));
    }
    work(at(16, 9), 60, "plan.md");
    EXPECT_EQ(build_latest_standup_report(*runtime, vault, at(16, 14)).temporal_lookback_mode, "Today (2026-03-16)");
}

TEST_F(Reports, the_handoff_tells_what_is_left_open)
{
    test::GitRepository repository(home.path() / "roof");
    repository.write("plan.md", "one\n");
    repository.git("add . && git -c user.name=a -c user.email=a@b commit -qm First");
    repository.write("plan.md", "one\ntwo\n");
    work(at(12, 9), 600, "plan.md - gedit", "roof", repository.folder());
    auto const note = [&](std::string_view title, std::string_view category) {
        ASSERT_TRUE(storage::save_decision_or_note(
            runtime->storage(), storage::new_decision_or_note("personal", "roof", title, title, category, {})));
    };
    note("Who receives the crates?", "note");
    note("Ask for the skylights", "task");
    note("We take slate", "decision");
    ASSERT_TRUE(storage::store_project_intelligence(runtime->storage(), vault,
        {.project_name = "roof",
            .next_steps_json = R"(["Count the nails"])",
            .suggested_questions_json = R"(["What is the architecture of roof?"])"}));
    StandupReport const report = build_evening_handoff(*runtime, vault, at(12, 18)).value();
    EXPECT_THAT(report.markdown_content, HasSubstr("- [roof] Count the nails\n"));
    EXPECT_THAT(report.markdown_content, Not(HasSubstr("architecture")));
    EXPECT_THAT(report.markdown_content, HasSubstr("- **roof**: `main` (HEAD `"));
    EXPECT_THAT(report.markdown_content, HasSubstr("- **roof** — `plan.md` (+1/-0)\n  ```diff\n"));
    EXPECT_THAT(report.markdown_content, HasSubstr("- [roof] Who receives the crates?\n"));
    EXPECT_THAT(report.markdown_content, Not(HasSubstr("slate")));
    EXPECT_THAT(report.slack_content, HasSubstr("_Today's Focus Time: 10m_"));
    EXPECT_THAT(report.teams_content, StartsWith("{\n  \"type\": \"AdaptiveCard\",\n  \"$schema\""));

    std::string const project = storage::upsert_personal_project(runtime->storage(), {.name = "roof"}).value();
    ASSERT_TRUE(storage::create_meeting(
        runtime->storage(), {.id = "m", .vault_id = "personal", .project_id = project, .title = "On the roof"}));
    ASSERT_TRUE(storage::replace_meeting_action_items(runtime->storage(), vault, "m",
        {{.id = "i", .vault_id = "personal", .description = "Order slate", .status = "open", .created_at_ms = 1}}));
    auto const loops = collect_open_loops(runtime->storage(), vault, 5).value();
    ASSERT_EQ(loops.size(), 2u);
    EXPECT_EQ(loops[0].title, "Ask for the skylights");
    EXPECT_EQ(loops[1].project_name, "roof");
}
