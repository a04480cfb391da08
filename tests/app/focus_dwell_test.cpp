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
        {30, "Code.exe", "main.cpp", false},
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

} // namespace vembra::app
