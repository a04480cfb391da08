#include "places.h"
#include "support/in_parallel.h"
#include "support/kill_points.h"
#include "support/program.h"
#include "support/temporary_home.h"

#include <filesystem>
#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;

static std::string killed_shred(std::filesystem::path const& home, std::string const& argument)
{
    return test::output_of(fmt::format("env -i HOME='{}' {}/killed-shred {}", home.string(), VEMBRA_BIN_DIR, argument));
}

TEST(KilledShred, is_finished_when_the_order_comes_again)
{
    constexpr std::string_view FINISHED = "personal here\norg:acme closed\nspace:rockets closed\norg:globex here\n"
                                          "wiped org:acme space:rockets, with their files\nexit 0";
    test::TemporaryHome const home;
    std::filesystem::path const filled = home.path() / "filled";
    ASSERT_EQ(killed_shred(filled, "make"), "exit 0");
    auto const copy = [&](std::string const& name) {
        std::filesystem::copy(filled, home.path() / name, std::filesystem::copy_options::recursive);
        return home.path() / name;
    };
    std::string const changes = killed_shred(copy("whole"), "0");
    std::vector<size_t> const points = test::kill_points(changes.substr(0, changes.find('\n')));
    ASSERT_GT(points.size(), 30u) << changes;
    EXPECT_EQ(killed_shred(home.path() / "whole", "again"), FINISHED);

    test::in_parallel(points.size(), [&](size_t i) {
        std::string const point = std::to_string(points[i]);
        std::filesystem::path const own_home = copy(point);
        killed_shred(own_home, point);
        EXPECT_EQ(killed_shred(own_home, "again"), FINISHED) << "killed at change " << point;
        std::filesystem::remove_all(own_home);
    });
}
