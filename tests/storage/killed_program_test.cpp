#include "base/text.h"
#include "places.h"
#include "support/in_parallel.h"
#include "support/kill_points.h"
#include "support/program.h"
#include "support/temporary_home.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace vembra;

static std::string killed_store(std::filesystem::path const& home, std::string const& argument)
{
    return test::output_of(fmt::format("env -i HOME='{}' {}/killed-store {}", home.string(), VEMBRA_BIN_DIR, argument));
}

TEST(KilledProgram, leaves_a_store_that_opens_with_all_that_was_committed)
{
    test::TemporaryHome const home;
    std::string const whole = killed_store(home.path() / "whole", "0");
    std::vector<std::string_view> const lines = text::lines(whole);
    ASSERT_GE(lines.size(), 8u) << whole;
    std::vector<size_t> const points = test::kill_points(lines[6]);
    EXPECT_GT(points.size(), 50u);

    test::in_parallel(points.size(), [&](size_t i) {
        std::filesystem::path const own_home = home.path() / std::to_string(i);
        std::string const committed = killed_store(own_home, std::to_string(points[i]));
        std::string const left = killed_store(own_home, "check");
        std::vector<std::string_view> const notes = text::lines(left);
        bool whole = left.ends_with("exit 0");
        for (std::string_view line : text::lines(committed)) {
            bool const is_note = line.size() == 1; // and no line of the log
            whole &= !is_note || std::ranges::find(notes, line) != notes.end();
        }
        EXPECT_TRUE(whole) << "killed at change " << points[i] << ": committed\n" << committed << "\nleft\n" << left;
    });
}
