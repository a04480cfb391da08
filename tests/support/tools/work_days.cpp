// Lives through the days of a list, so that a memory has a past that can be looked at:
//
//     work-days FILE
//
// Each line tells a day (0 is today, -1 yesterday), when a window came to the front, for how many minutes, its program,
// its title and, in a browser, its address. What would be later than now is left out.
#include "base/log.h"
#include "base/text.h"
#include "daemon/capture/focus.h"
#include "daemon/capture/tracker.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/command_line.h"
#include "support/stopped_clock.h"

#include <fstream>
#include <iostream>

using namespace vembra;

namespace {
struct Window {
    int64_t start_ms;
    int64_t end_ms;
    collector::ForegroundSample sample;
};

std::optional<Window> read_window(std::string const& line, int64_t now_ms)
{
    auto const fields = text::split(line, "\t");
    if (fields.size() < 5 || line.starts_with('#'))
        return std::nullopt;
    int64_t const day = TimeZone::local().start_of_day(now_ms, text::number<int>(fields[0]).value_or(0));
    int64_t const hour = text::number<int>(fields[1].substr(0, 2)).value_or(0);
    int64_t const minute = text::number<int>(fields[1].substr(3)).value_or(0);
    Window window {.start_ms = day + hour * HOUR_MS + minute * MINUTE_MS};
    window.end_ms = window.start_ms + text::number<int>(fields[2]).value_or(1) * MINUTE_MS;
    window.sample.app_name = fields[3];
    window.sample.title = fields[4];
    if (fields.size() > 5)
        window.sample.browser_url = fields[5];
    return window;
}
} // namespace

int main(int count, char** arguments)
{
    log::start("error");
    std::ifstream list(count == 2 ? arguments[1] : "");
    if (!list) {
        std::cerr << "work-days FILE\n";
        return 2;
    }
    test::StoppedClock clock;
    auto const daemon = daemon::DaemonRuntimeState::open({.database = mcp::resolve_db_path({})}, clock);
    if (!daemon) {
        std::cerr << daemon.error().message << "\n";
        return 1;
    }
    constexpr int64_t STEP_SECONDS = 5;
    int64_t day = 0;
    auto const end_day = [&] { (void)daemon::rebuild_focus_blocks(**daemon, (*daemon)->active_vault_id()); };
    for (std::string line; std::getline(list, line);) {
        auto window = read_window(line, now_ms());
        if (!window || window->end_ms > now_ms())
            continue;
        if (int64_t const its_day = TimeZone::local().start_of_day(window->start_ms); its_day != day) {
            end_day();
            day = its_day;
        }
        for (clock.ms = window->start_ms; clock.ms < window->end_ms; clock.ms += STEP_SECONDS * SECOND_MS) {
            window->sample.sampled_at_ms = clock.ms;
            (*daemon)->activity().tick(window->sample, STEP_SECONDS);
        }
    }
    end_day();
    (*daemon)->activity().wait();
    return 0;
}
