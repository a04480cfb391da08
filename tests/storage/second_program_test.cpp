#include "support/program.h"
#include "support/temporary_home.h"

#include <cstdlib>
#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;

// Assistants start the server with little more than these two variables.
TEST(SecondProgram, opens_the_store_with_only_home_and_path_set)
{
    test::TemporaryHome home;
    std::string const open_store = VEMBRA_BIN_DIR "/open-store";
    std::string const bare =
        fmt::format("env -i HOME='{}' PATH='{}' {}", home.path().string(), std::getenv("PATH"), open_store);
    std::string const both = "personal first\npersonal second\norg:acme first\norg:acme second\nexit 0";
    EXPECT_EQ(test::output_of(open_store + " first"), "personal first\norg:acme first\nexit 0");
    EXPECT_EQ(test::output_of(bare + " second"), both);
    EXPECT_EQ(test::output_of(open_store), both);
}

TEST(SecondProgram, started_at_the_same_moment_ends_with_the_same_keys)
{
    for (int round = 0; round < 50; ++round) {
        test::TemporaryHome home;
        std::string const open_store = VEMBRA_BIN_DIR "/open-store";
        std::string const both = fmt::format("{0} {1} > /dev/null & {0} {2} > /dev/null; wait", open_store, "a", "b");
        ASSERT_EQ(test::output_of(both), "exit 0") << "round " << round;
        ASSERT_EQ(test::output_of(open_store), "personal a\npersonal b\norg:acme a\norg:acme b\nexit 0")
            << "round " << round;
    }
}
