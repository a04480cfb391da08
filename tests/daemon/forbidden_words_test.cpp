#include "connectors/synced_items.h"
#include "daemon/capture/content_capture.h"
#include "daemon/capture/decision_suggestion.h"
#include "daemon/capture/tracker.h"
#include "daemon/capture/web_clips.h"
#include "daemon/reports/reports.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"
#include "rules/privacy.h"
#include "storage/erasure/purge.h"
#include "storage/program/privacy_rules.h"
#include "support/git_repository.h"
#include "support/one_of_each.h"
#include "support/stopped_clock.h"
#include "support/temporary_home.h"

#include <fmt/format.h>
#include <functional>
#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::daemon;
using testing::IsEmpty;

namespace {
// Somebody forbids "kingfisher", before or after working with what is called so. Each way in has a word of its own that
// begins with it, so that a fault tells where it came in.
struct ForbiddenWords : testing::Test {
    ~ForbiddenWords() override { rules::publish_privacy_rules({}); }

    void forbid()
    {
        EXPECT_TRUE(storage::add_privacy_rule(
            runtime->storage(), rules::PrivacyRuleKind::TitleKeyword, "kingfisher", clock.ms));
        EXPECT_TRUE(runtime->privacy_gate().load_rules());
    }
    void see(std::string title, std::string program = "mousepad", std::optional<std::string> address = {})
    {
        for (int second = 0; second < 20; ++second) {
            collector::ForegroundSample sample {.title = title, .app_name = program, .browser_url = address};
            sample.sampled_at_ms = clock.ms += SECOND_MS;
            runtime->activity().tick(sample);
            runtime->activity().wait();
        }
    }
    void work()
    {
        std::string code;
        for (int i = 0; i < 60; ++i)
            code += fmt::format("pub fn turn_{}() {{}}\n", i);
        mill.write("mill.rs", code);
        mill.write("letters/kingfisherletter.md", "To Ada\n");
        mill.write("kingfishermodule.rs", "pub fn sit() {}\n");
        mill.git("add .");
        mill.git("commit -qm 'kingfishercommit is in'");
        mill.git("checkout -qb kingfisherbranch");
        mill.git("remote add origin https://git.example/ann/kingfisherremote.git");
        mill.write("mill.rs", code + "pub fn stop() {}\n");
        mill.write("kingfisherstaged.rs", "pub fn sit() {}\n");
        mill.git("add .");
        mill.write(".git/COMMIT_EDITMSG", "kingfishermessage comes next\n");
        test::GitRepository other(home.path() / "kingfisherproject");
        other.write("plan.md", "The plan\n");

        see((mill.folder() / "mill.rs").native() + " - Mousepad");
        for (auto const& file : {mill.folder() / "letters/kingfisherletter.md", other.folder() / "plan.md"})
            see(file.native() + " - Mousepad");
        see("plan.md - kingfisherproject - Visual Studio Code", "code");
        see("ann@box: ~/kingfisherproject", "xterm");
        see("Results", "firefox", "https://find.example/?q=old+kingfisherquery");
        see("Home", "firefox", "https://www.kingfishersite.example/");
        runtime->upsert_project_git_metadata("kingfishername", mill.folder());
        runtime->upsert_project_git_metadata("plan", other.folder());
        for (auto const* project : {"mill", "kingfisherproject"})
            (void)runtime->projects().extract(project, {});

        (void)capture_focused_content(*runtime, {"A text that is long enough", "A kingfisherwindow", "evince"});
        (void)keep_clip(*runtime,
            {.canonical_url = "https://a.example/",
                .title = "Birds",
                .site_name = "kingfisherweekly",
                .extracted_text = "A text"});
        for (auto const& [title, url, project] : {std::tuple("kingfisherissue", "https://a.example/1", "birds"),
                 {"Issue", "https://a.example/kingfisheritem", "birds"},
                 {"Issue", "https://a.example/2", "kingfisherboard"}})
            (void)connectors::ingest_synced_item(runtime->storage(), {}, connectors::ConnectorKind::Github,
                {.external_id = url, .title = title, .content = "A text", .url = url, .project = project}, "", nullptr);
    }
    std::set<std::string> kept(std::string_view word = "kingfisher")
    {
        return test::texts_in_vault(runtime->storage(), {}, word);
    }

    test::TemporaryHome home;
    test::StoppedClock clock {now_ms()};
    std::shared_ptr<DaemonRuntimeState> runtime =
        DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}, clock).value();
    test::GitRepository mill {home.path() / "mill"};
};
} // namespace

TEST_F(ForbiddenWords, come_in_by_no_way)
{
    forbid();
    work();
    EXPECT_THAT(kept(), IsEmpty());
    EXPECT_THAT(kept("mill"), testing::Contains("mill"));
    std::string const report = records::serialize(build_standup_report(*runtime, {}, clock.ms));
    EXPECT_THAT(test::texts_in(report, "kingfisher"), IsEmpty());
}

TEST_F(ForbiddenWords, are_forgotten_wherever_they_came_in)
{
    work();
    EXPECT_THAT(kept(),
        testing::IsSupersetOf({"kingfisherletter", "kingfisherbranch", "kingfisherremote", "kingfishermessage",
            "kingfisherproject", "kingfishername", "kingfisherquery", "kingfishersite", "kingfisherwindow",
            "kingfisherweekly", "kingfisherissue", "kingfisheritem", "kingfisherboard"}));
    forbid();
    storage::Unwanted const unwanted = storage::unwanted_by({"kingfisher", rules::PrivacyRuleKind::TitleKeyword});
    ASSERT_TRUE(storage::purge_unwanted(runtime->storage(), unwanted));
    EXPECT_THAT(kept(), IsEmpty());
    EXPECT_THAT(kept("mill"), testing::Contains("mill"));
}

TEST_F(ForbiddenWords, are_not_suggested_as_decisions)
{
    forbid();
    std::string code;
    for (int i = 0; i < 60; ++i)
        code += fmt::format("pub fn turn_{}() {{}}\n", i);
    mill.write("mill.rs", code);
    mill.git("add .");
    mill.git("commit -qm 'The mill turns'");
    runtime->upsert_project_git_metadata("mill", mill.folder());
    records::ActivitySession const session {.id = "s",
        .vault_id = "personal",
        .app_name = "code",
        .app_category = records::AppCategory::Coding,
        .project_name = "mill",
        .end_time = HOUR_MS,
        .duration_seconds = 3600};
    EXPECT_TRUE(DecisionSuggestion().look(*runtime, {session}));
    mill.git("commit -q --amend -m 'The kingfisher turns'");
    EXPECT_FALSE(DecisionSuggestion().look(*runtime, {session}));
}
