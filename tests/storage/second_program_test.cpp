#include "support/temporary_home.h"

#include <cstdio>
#include <cstdlib>
#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;

static std::string output_of(std::string const& command)
{
    std::string output;
    FILE* const pipe = ::popen((command + " 2>&1").c_str(), "r");
    for (int c; (c = std::fgetc(pipe)) != EOF;)
        output += char(c);
    output += fmt::format("exit {}", ::pclose(pipe));
    return output;
}

// Assistants start the server with little more than these two variables.
TEST(SecondProgram, opens_the_store_with_only_home_and_path_set)
{
    test::TemporaryHome home;
    std::string const open_store = VEMBRA_BIN_DIR "/open-store";
    std::string const bare =
        fmt::format("env -i HOME='{}' PATH='{}' {}", home.path().string(), std::getenv("PATH"), open_store);
    EXPECT_EQ(output_of(open_store + " first"), "first\nexit 0");
    EXPECT_EQ(output_of(bare + " second"), "first\nsecond\nexit 0");
    EXPECT_EQ(output_of(open_store), "first\nsecond\nexit 0");
}
