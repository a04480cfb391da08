#include "sessionizer/focus_blocks.h"

#include "base/time.h"
#include "records/app_category.h"
#include "resolver/display_title.h"

#include <gmock/gmock.h>

using namespace vembra;
using namespace vembra::records;
using namespace vembra::sessionizer;
using testing::ElementsAre;

static ActivitySession session(std::string id, int64_t start_second, int64_t seconds, std::string project = "apollo")
{
    ActivitySession result;
    result.id = std::move(id);
    result.app_name = project.empty() ? "chat" : "code";
    result.app_category = project.empty() ? AppCategory::Communication : AppCategory::Coding;
    result.window_title = result.app_name;
    if (!project.empty())
        result.project_name = std::move(project);
    result.start_time = start_second * SECOND_MS;
    result.end_time = (start_second + seconds) * SECOND_MS;
    result.duration_seconds = seconds;
    return result;
}

static std::vector<std::vector<std::string>> sessions_of_blocks(std::vector<ActivitySession> sessions)
{
    std::vector<std::vector<std::string>> ids;
    for (FocusBlock const& block : build_focus_blocks(VaultId::personal(), std::move(sessions)))
        ids.push_back(block.session_ids);
    return ids;
}

TEST(FocusBlocks, a_short_look_elsewhere_does_not_interrupt)
{
    auto const blocks = build_focus_blocks(
        VaultId::personal(), {session("c", 102, 60), session("b", 100, 2, ""), session("a", 0, 100)});
    ASSERT_EQ(blocks.size(), 1u);
    EXPECT_THAT(blocks[0].session_ids, ElementsAre("a", "b", "c"));
    EXPECT_EQ(blocks[0].micro_switches_absorbed, 1u);
    EXPECT_EQ(blocks[0].dominant_app, "code");
    EXPECT_THAT(blocks[0].window_titles, ElementsAre("code"));
    EXPECT_EQ(blocks[0].duration_seconds, 162);
}

TEST(FocusBlocks, longer_looks_and_long_pauses_do)
{
    using Blocks = std::vector<std::vector<std::string>>;
    EXPECT_EQ(sessions_of_blocks({session("a", 0, 100), session("b", 100, 4, ""), session("c", 104, 60)}),
        (Blocks {{"a"}, {"b"}, {"c"}}));
    EXPECT_EQ(sessions_of_blocks({session("a", 0, 100), session("b", 280, 10)}), (Blocks {{"a", "b"}}));
    EXPECT_EQ(sessions_of_blocks({session("a", 0, 100), session("b", 281, 10)}), (Blocks {{"a"}, {"b"}}));
    EXPECT_EQ(sessions_of_blocks({session("a", 0, 10, "Apollo"), session("b", 10, 10)}), (Blocks {{"a", "b"}}));
}

TEST(FocusBlocks, long_work_is_several_blocks_and_its_idle_time_counts_once)
{
    ActivitySession long_one = session("a", 0, 7200);
    long_one.idle_seconds = 30;
    auto const blocks = build_focus_blocks(VaultId::personal(), {long_one});
    ASSERT_EQ(blocks.size(), 3u);
    EXPECT_EQ(blocks[0].duration_seconds, 2700);
    EXPECT_EQ(blocks[0].idle_seconds, 30);
    EXPECT_EQ(blocks[2].duration_seconds, 1800);
    EXPECT_EQ(blocks[2].idle_seconds, 0);
    EXPECT_EQ(blocks[2].end_time, long_one.end_time);
    EXPECT_NE(blocks[0].id, blocks[1].id);
}

TEST(FocusBlocks, what_is_looked_up_for_a_project_belongs_to_it)
{
    ActivitySession manual = session("manual", 100, 50, "");
    manual.app_name = "firefox-esr";
    manual.app_category = AppCategory::Research;
    manual.url_domain = "docs.python.org";
    ActivitySession work = session("work", 0, 100);
    work.git_branch = "roof";
    work.file_path = "/home/me/apollo/main.py";
    work.programming_language = "Python";
    work.staged_commit_message = "Count the crates\n\nAll of them.";
    auto const blocks = build_focus_blocks(VaultId::personal(), {work, manual});
    ASSERT_EQ(blocks.size(), 1u);
    EXPECT_EQ(blocks[0].summary_text,
        "[Coding] Project apollo (branch roof) — 3m in code | Languages: Python | Files: /home/me/apollo/main.py | "
        "Domains: docs.python.org | Git Staged: Count the crates\n\nAll of them. | "
        "Task: Implementing: Count the crates; Developing in main.py; Consulting docs.python.org");
}

// Other devices and stored rows know a block by this text.
TEST(FocusBlocks, a_block_keeps_its_identifier_while_it_grows)
{
    auto const id = [](std::vector<ActivitySession> sessions) {
        return build_focus_blocks(VaultId::personal(), std::move(sessions)).at(0).id;
    };
    std::string const first = id({session("a", 1, 60)});
    EXPECT_EQ(first.size(), 19u);
    EXPECT_EQ(first, id({session("a", 1, 60), session("b", 61, 60)}));
    EXPECT_NE(first, id({session("a", 2, 60)}));
}

TEST(DisplayTitle, shows_the_work_and_not_the_program)
{
    using namespace resolver::window_parser;
    std::pair<std::string_view, std::string_view> const cases[] = {
        {"● main.py - apollo - Visual Studio Code", "main.py - apollo"},
        {"main.py - apollo [SSH: depot] - Visual Studio Code", "main.py - apollo"},
        {"apollo [SSH: depot", "apollo"},
        {"Opening hours — Mozilla Firefox", "Opening hours"},
        {"build [Administrator]", "build"},
        {"Visual Studio Code", "Visual Studio Code"},
        {" • ", "•"},
        {"  ", ""},
    };
    for (auto const& [title, shown] : cases)
        EXPECT_EQ(strip_title_markers(title), shown) << title;
    EXPECT_THAT(meaningful_titles(std::vector<std::string> {
                    " ", "Opening hours - Google Chrome", "*plan.md - Visual Studio Code", "Google Chrome"}),
        ElementsAre("Opening hours", "plan.md", "Google Chrome"));
}
