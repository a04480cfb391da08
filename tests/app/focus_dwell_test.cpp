#include "app/loop/focus_dwell.h"

#include <gtest/gtest.h>

namespace vembra::app {

TEST(FocusDwell, a_window_is_read_once_after_eight_seconds)
{
    struct Step {
        int64_t second;
        std::string program;
        std::string title;
        bool is_due;
    };
    Step const steps[] = {
        {0, "evince", "Loan agreement", false},
        {7, "evince", "Loan agreement", false},
        {8, "evince", "Loan agreement", true},
        {9, "evince", "Loan agreement", false}, // once
        {10, "evince", "loan agreement", false}, // another page may differ in a letter only
        {18, "evince", "loan agreement", true},
        {19, "evince", "Print", false}, // a dialog begins the stay anew
        {20, "evince", "loan agreement", false},
        {28, "evince", "loan agreement", true},
        {29, "firefox", "24:59 - Focus", false},
        {33, "firefox", "24:55 - Focus", false},
        {37, "firefox", "24:51 - Focus", true}, // a clock
        {50, "firefox", "24:50 - Focus", false}, // a number that stood there for long names something else
        {51, "Code.exe", "main.cpp", false},
        {60, "Code.exe", "main.cpp", false}, // its files are kept anyway
        {61, "vembra", "Vembra", false},
        {90, "vembra", "Vembra", false},
    };
    FocusDwell dwell;
    for (auto const& [second, program, title, is_due] : steps) {
        collector::ForegroundSample sample;
        sample.window = 1;
        sample.app_name = program;
        sample.title = title;
        sample.sampled_at_ms = second * 1000;
        EXPECT_EQ(dwell.is_due(sample), is_due) << second;
    }
}

TEST(FocusDwell, reads_on_while_somebody_does)
{
    FocusDwell dwell;
    collector::ForegroundSample sample {.title = "Loan agreement", .app_name = "evince", .window = 1};
    std::vector<int64_t> due;
    auto const stay = [&](int64_t from, int64_t to, bool is_touched, FocusDwell::Outcome outcome) {
        due.clear();
        for (int64_t second = from; second < to; ++second) {
            sample.sampled_at_ms = second * 1000;
            sample.idle_seconds = is_touched ? 0 : uint32_t(second - from + 1);
            if (dwell.is_due(sample)) {
                due.push_back(second);
                dwell.note(outcome);
            }
        }
        return due;
    };
    using enum FocusDwell::Outcome;
    EXPECT_EQ(stay(0, 30, true, ReadMore), (std::vector<int64_t> {8, 16}));
    EXPECT_EQ(stay(30, 60, false, ReadMore), (std::vector<int64_t> {36})); // what was scrolled to before
    EXPECT_EQ(stay(60, 150, true, NothingNew), (std::vector<int64_t> {60, 80, 120}));
    dwell.reset();
    EXPECT_EQ(stay(200, 240, false, Failed), (std::vector<int64_t> {208, 216, 232}));
}

} // namespace vembra::app
