// The desktop program without a window, for somebody whose time and screen are told by lines. So a month passes in
// minutes:
//
//     desk DATABASE TIME_MS
//
// It answers the requests of vembra-call, and three more: "be_at" sets the time, "live" lets its user work in one
// window for a while, second by second, and "sleep" is a night with a locked screen.
#include "app/loop/workstream_loop.h"
#include "base/log.h"
#include "daemon/capture/focus.h"
#include "daemon/capture/tracker.h"
#include "daemon/care/compliance.h"
#include "daemon/care/sync_rounds.h"
#include "daemon/meetings/meetings.h"
#include "daemon/runtime/runtime_state.h"
#include "records/record.h"
#include "storage/databases/care.h"
#include "support/command_lines.h"

#include <atomic>
#include <unistd.h>

using namespace vembra;

namespace {
// Goes on as it does everywhere, and jumps.
struct ToldClock : Clock {
    explicit ToldClock(int64_t start_ms) { be_at(start_ms); }
    int64_t now_ms() const override { return system_clock().now_ms() + m_ahead_ms; }
    int64_t monotonic_ns() const override { return system_clock().monotonic_ns() + m_passed_ms * 1'000'000; }
    void be_at(int64_t ms) { m_ahead_ms = ms - system_clock().now_ms(); }
    void pass(int64_t ms)
    {
        m_ahead_ms += ms;
        m_passed_ms += ms;
    }

private:
    std::atomic<int64_t> m_ahead_ms = 0;
    std::atomic<int64_t> m_passed_ms = 0;
};

struct Stay {
    std::string program;
    std::string title;
    std::string text; // that the window shows
    int64_t minutes = 1;
    int64_t idle_minutes = 0; // at its end

    static records::RecordTable const& record()
    {
        using records::field;
        static records::RecordTable const table("Stay", "",
            {field(&Stay::program, "program"), field(&Stay::title, "title"), field(&Stay::text, "text").or_default(),
                field(&Stay::minutes, "minutes"), field(&Stay::idle_minutes, "idle_minutes").or_default()});
        return table;
    }
};
struct Moment {
    int64_t time_ms = 0;

    static records::RecordTable const& record()
    {
        static records::RecordTable const table("Moment", "", {records::field(&Moment::time_ms, "time_ms")});
        return table;
    }
};

// What stands on the screen.
struct Screen {
    std::mutex mutex;
    Stay stay;
    uint64_t window = 0;
    uint32_t idle_seconds = 0;
    bool is_locked = false;
};

class ToldDesktop : public platform::Desktop {
public:
    explicit ToldDesktop(Screen& screen)
        : m_screen(screen)
    {
    }
    std::optional<platform::DesktopWindow> foreground_window() override
    {
        std::lock_guard const lock(m_screen.mutex);
        if (!m_screen.window)
            return std::nullopt;
        // Programs in Python, as this one's caller, are known by what they call their windows.
        return platform::DesktopWindow {m_screen.window, uint32_t(::getppid()), m_screen.stay.program};
    }
    std::string window_title(uint64_t) override
    {
        std::lock_guard const lock(m_screen.mutex);
        return m_screen.stay.title;
    }
    uint64_t change_count() override { return m_screen.window; }
    uint32_t idle_seconds() override { return m_screen.idle_seconds; }
    bool is_locked() override { return m_screen.is_locked; }

private:
    Screen& m_screen;
};

class ToldContents : public platform::WindowContents {
public:
    explicit ToldContents(Screen& screen)
        : m_screen(screen)
    {
    }
    void ask_programs_to_speak() override { }
    bool speaks(uint32_t) override { return true; }
    std::optional<platform::Element> find_window(uint32_t, std::string_view) override { return WINDOW; }
    std::string name_of(platform::Element const&) override { return {}; }
    std::string program_name_of(platform::Element const&) override { return {}; }
    std::vector<std::string> names_below(platform::Element const&) override { return {}; }
    std::optional<platform::Element> written_in(platform::Element const&) override { return std::nullopt; }
    std::optional<platform::Element> shown_page(platform::Element const&, uint32_t) override { return std::nullopt; }
    std::optional<std::string> page_address(platform::Element const&) override { return std::nullopt; }
    std::vector<std::string> frame_addresses(platform::Element const&) override { return {}; }
    std::span<platform::Element const> shown_among(std::span<platform::Element const> children,
        platform::Element const&, size_t most, std::chrono::milliseconds) override
    {
        return children.first(std::min(most, children.size()));
    }
    std::vector<std::optional<platform::ElementContent>> read(
        std::span<platform::Element const> elements, size_t, std::chrono::milliseconds) override
    {
        std::lock_guard const lock(m_screen.mutex);
        return {elements.size(),
            platform::ElementContent {.role = "paragraph", .is_showing = true, .text = m_screen.stay.text}};
    }

private:
    inline static platform::Element const WINDOW {"told", "window"};
    Screen& m_screen;
};

class Desk {
public:
    Desk(daemon::DaemonRuntimeState& daemon, ToldClock& clock)
        : m_daemon(daemon)
        , m_clock(clock)
        , m_loop(daemon,
              std::make_unique<collector::ActivityCollector>(
                  std::make_unique<ToldDesktop>(m_screen), std::make_unique<ToldContents>(m_screen), clock),
              [](app::WorkstreamLoop::Shown const&) {})
    {
    }

    Result<std::string> call(EventSink& events, std::string const& command, std::string const& arguments)
    {
        if (command == "be_at")
            m_clock.be_at(TRY(records::deserialize<Moment>(arguments)).time_ms);
        else if (command == "live")
            live(TRY(records::deserialize<Stay>(arguments)));
        else if (command == "sleep")
            sleep(TRY(records::deserialize<Moment>(arguments)).time_ms);
        else
            return commands::registry().call({m_daemon, events}, command, arguments);
        return "null";
    }

    // As the program ends.
    void leave()
    {
        m_daemon.end();
        m_daemon.meetings().leave();
        m_daemon.activity().flush();
        (void)daemon::rebuild_focus_blocks(m_daemon, m_daemon.active_vault_id());
    }

private:
    // The time passes on the clock only. What the program does beside its ticks is done with before the next one.
    void tick()
    {
        m_clock.pass(SECOND_MS);
        m_loop.tick();
        m_daemon.worker().wait();
    }

    void live(Stay stay)
    {
        int64_t const seconds = stay.minutes * 60;
        int64_t const awake = seconds - stay.idle_minutes * 60;
        {
            std::lock_guard const lock(m_screen.mutex);
            m_screen.stay = std::move(stay);
            ++m_screen.window;
        }
        for (int64_t second = 0; second < seconds; ++second) {
            m_screen.idle_seconds = uint32_t(std::max<int64_t>(0, second - awake));
            tick();
        }
        m_screen.idle_seconds = 0;
        m_daemon.activity().wait();
    }

    void sleep(int64_t until_ms)
    {
        constexpr int LOCKED_SECONDS = 300; // the rest of the night is like them
        m_screen.is_locked = true;
        tick();
        m_daemon.sync_rounds().wait();
        storage::look_after_databases(m_daemon.storage());
        for (int second = 0; second < LOCKED_SECONDS; ++second)
            tick();
        m_clock.pass(std::max<int64_t>(0, until_ms - m_clock.now_ms()));
        m_screen.is_locked = false;
        m_screen.window = 0;
        tick();
    }

    daemon::DaemonRuntimeState& m_daemon;
    ToldClock& m_clock;
    Screen m_screen;
    app::WorkstreamLoop m_loop;
};
} // namespace

int main(int count, char** arguments)
{
    if (count != 3) {
        std::cerr << "desk DATABASE TIME_MS\n";
        return 2;
    }
    log::start("warn");
    ToldClock clock(text::number<int64_t>(arguments[2]).value_or(0));
    auto const daemon = daemon::DaemonRuntimeState::open(
        {.database = arguments[1]}, clock, {.client = {}, .endpoints = test::endpoints()});
    if (!daemon) {
        std::cerr << daemon.error().message << "\n";
        return 1;
    }
    test::PrintedEvents events;
    Desk desk(**daemon, clock);
    test::answer_lines(events,
        [&](std::string const& command, std::string const& given) { return desk.call(events, command, given); });
    desk.leave();
    return 0;
}
