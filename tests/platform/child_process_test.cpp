#include "platform/child_process.h"

#include <gtest/gtest.h>
#include <thread>

using namespace vembra;
using namespace vembra::platform;
using namespace std::chrono_literals;

TEST(ChildProcess, passes_input_arguments_and_surroundings_as_they_are)
{
    ChildInput const input = ChildInput::from(bytes_of("from memory")).value();
    ChildCommand const command {
        .arguments = {"sh", "-c", "cat; cat /dev/stdin; echo \"$1 $TOLD $PWD\"; echo no >&2; exit 3", "sh", "$(id) 'x"},
        .input = &input,
        .folder = "/usr",
        .environment = {"TOLD=it"}};
    for (int run = 0; run < 2; ++run) {
        ChildResult const result = run_child(command).value();
        EXPECT_EQ(result.output, "from memoryfrom memory$(id) 'x it /usr\n");
        EXPECT_EQ(result.errors, "no\n");
        EXPECT_EQ(result.exit_code, 3);
    }
}

TEST(ChildProcess, ends_with_all_that_it_started_when_it_takes_too_much)
{
    auto const start = std::chrono::steady_clock::now();
    auto code = [](ChildCommand command, std::stop_token stop = {}) {
        auto const result = run_child(command, stop);
        return result ? ErrorCode::Invalid : result.error().code;
    };
    EXPECT_EQ(code({.arguments = {"no-such-program-here"}}), ErrorCode::NotFound);
    EXPECT_EQ(code({.arguments = {"yes"}, .output_limit = 1000}), ErrorCode::TooLarge);
    EXPECT_EQ(code({.arguments = {"sh", "-c", "sleep 60 & sleep 60"}, .time_limit = 50ms}), ErrorCode::Failed);
    std::stop_source stop;
    std::jthread const stopper([&] { stop.request_stop(); });
    EXPECT_EQ(code({.arguments = {"sleep", "60"}}, stop.get_token()), ErrorCode::Cancelled);
    // A program that leaves another one behind, which holds its output open, has ended all the same.
    EXPECT_EQ(run_child({.arguments = {"sh", "-c", "sleep 60 & echo done"}}).value().output, "done\n");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}
