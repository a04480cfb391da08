#include "app/shell/placement.h"
#include "app/start/command_line.h"
#include "app/start/instance.h"
#include "support/temporary_home.h"

#include <future>
#include <gmock/gmock.h>

namespace vembra::app {

TEST(CommandLine, keeps_links_and_options)
{
    std::string const longest = "vembra://" + std::string(4096 - 9, 'a');
    std::string const too_long = longest + "a";
    char const* const arguments[] = {" --AutoStart ", "\" VEMBRA://Tab/Docs \"", "\"vembra://open", "vembra:/",
        "notes.md", longest.c_str(), too_long.c_str(), "vembra://3", "vembra://4", "vembra://5", "vembra://6",
        "vembra://7", "vembra://8", "vembra://9"};
    CommandLine const read = read_command_line(arguments);
    EXPECT_TRUE(read.autostart);
    EXPECT_FALSE(read.ask);
    EXPECT_THAT(read.links,
        testing::ElementsAre("VEMBRA://Tab/Docs", longest, "vembra://3", "vembra://4", "vembra://5", "vembra://6",
            "vembra://7", "vembra://8"));
}

TEST(SingleInstance, further_starts_on_a_database_reach_the_first)
{
    EXPECT_EQ(single_instance_key("a"), "af63dc4c8601ec8c");
    EXPECT_EQ(single_instance_key("/tmp/vembra/test.db"), "ffe5630aa0af9908");

    test::TemporaryHome const home;
    ::setenv("XDG_RUNTIME_DIR", home.path().c_str(), 1);
    auto first = SingleInstance::claim("/data/Memory.db");
    ASSERT_TRUE(first);
    EXPECT_FALSE(SingleInstance::claim("/data/memory.db"));
    EXPECT_TRUE(SingleInstance::claim("/data/other.db"));

    auto const heard = std::make_shared<std::promise<SingleInstanceIpcPayload>>(); // the listener outlives this test
    first->listen([heard](SingleInstanceIpcPayload wanted) { heard->set_value(std::move(wanted)); });
    ASSERT_TRUE(
        SingleInstance::forward("/data/memory.db", {.urls = {"vembra://tab/docs"}, .focus = true, .ask = true}));
    SingleInstanceIpcPayload const wanted = heard->get_future().get();
    EXPECT_THAT(wanted.urls, testing::ElementsAre("vembra://tab/docs"));
    EXPECT_TRUE(wanted.focus && wanted.ask);
}

TEST(Companion, stays_within_the_screen_and_keeps_its_corner)
{
    constexpr Area SCREEN;
    EXPECT_EQ(default_orb_position(SCREEN), (Point {1840, 960}));
    EXPECT_EQ(expanded_panel_position({1840, 960}, SCREEN), (Point {1504, 464}));
    EXPECT_EQ(clamp_orb_position({-5000, 300}, SCREEN), (Point {0, 300}));
    EXPECT_EQ(clamp_orb_position({20, 0}, {10, 0, 50, 1040}), (Point {10, 0}));
    EXPECT_EQ(default_orb_position({10, 0, 50, 1040}), (Point {10, 960}));
}

} // namespace vembra::app
