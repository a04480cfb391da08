#include "platform/background_process.h"

#include <csignal>
#include <gtest/gtest.h>
#include <optional>
#include <thread>

using namespace vembra;
using namespace vembra::platform;

static std::string ending_of(BackgroundProcess const& process)
{
    while (!process.ended())
        std::this_thread::yield();
    return *process.ended();
}

TEST(BackgroundProcess, ends_with_its_owner_and_tells_how_it_ended)
{
    EXPECT_EQ(BackgroundProcess::start("/nowhere/program", {}).error().code, ErrorCode::NotFound);
    EXPECT_EQ(ending_of(BackgroundProcess::start("/bin/sh", {"-c", "exit 3"}).value()), "exit status: 3");

    std::optional<BackgroundProcess> process = BackgroundProcess::start("/bin/sleep", {"60"}).value();
    EXPECT_FALSE(process->ended());
    int const id = process->id();
    process.reset();
    EXPECT_EQ(::kill(id, 0), -1);
}
