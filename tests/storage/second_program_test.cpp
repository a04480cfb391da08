#include "places.h"
#include "support/in_parallel.h"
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
    test::TemporaryHome const home;
    test::in_parallel(50, [&](size_t round) {
        std::string const open_store =
            fmt::format("HOME='{}/{}' {}/open-store", home.path().string(), round, VEMBRA_BIN_DIR);
        EXPECT_EQ(test::output_of(fmt::format("{0} a > /dev/null & {0} b > /dev/null; wait", open_store)), "exit 0");
        EXPECT_EQ(test::output_of(open_store), "personal a\npersonal b\norg:acme a\norg:acme b\nexit 0");
    });
}
