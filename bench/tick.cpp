// What it costs to notice the user's work: processor time of one second at the desk, looking and remembering together,
// in each kind of window, and the memory of it all.
#include "cost.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "support/working_day.h"

#include <algorithm>
#include <fmt/format.h>

using namespace vembra;
using namespace vembra::bench;

int main()
{
    if (auto const missing = test::WorkingDay::missing(); !missing.empty()) {
        fmt::print("{}\n", missing);
        return 0;
    }
    test::WorkingDay day;
    auto const runtime =
        daemon::DaemonRuntimeState::open({.database = day.home() / "data/vembra.db"}, day.clock()).value();
    std::string title;
    double whole_day = 0;
    int seconds_of_day = 0;
    day.live([&](std::optional<collector::ForegroundSample> const& seen, int64_t) {
        std::string const now = seen ? seen->app_name + ": " + seen->title : "(private)";
        if (now == title)
            return; // every second of one window is like the others, but for the first ones
        title = now;
        constexpr int SECONDS = 300;
        double const before = processor_ms();
        for (int i = 0; i < SECONDS; ++i) {
            day.clock().ms += SECOND_MS;
            runtime->activity().tick(day.collector().sample());
        }
        runtime->activity().wait();
        double const spent = processor_ms() - before;
        whole_day += spent;
        seconds_of_day += SECONDS;
        fmt::print("{:6.2f} ms a second  {:.60}\n", spent / SECONDS, title);
    });
    fmt::print("{:6.2f} ms a second, {:.2f} % of one processor; {} of memory\n", whole_day / seconds_of_day,
        whole_day / seconds_of_day / 10, memory_of_this_program());
}
