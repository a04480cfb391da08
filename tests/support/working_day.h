#pragma once

#include "collector/activity_collector.h"
#include "support/desktop_session.h"
#include "support/git_repository.h"
#include "support/stopped_clock.h"
#include "support/web_browser.h"

#include <functional>
#include <optional>
#include <string>

namespace vembra::test {

// Two hours of somebody's morning in real programs: a terminal, an editor, a browser and a document viewer, in a
// project with a repository, with a break, and with windows that are nobody's business. The time between two windows
// passes on the clock only.
//
//     09:00  terminal in ~/engine         10:20  away from the desk
//     09:10  ~/engine/mill.py, edited     10:30  ~/engine/mill.py again
//     09:45  a page about lamps           10:50  passwords, a diary, a private window, a bank, a doctor
//     10:00  ~/Documents/tides.pdf        10:55  a repository and titles that are up to no good
class WorkingDay {
public:
    WorkingDay();
    static std::string missing(); // what this machine lacks for it; empty when it can begin

    std::filesystem::path const& home() const { return m_desktop.home(); }
    collector::ActivityCollector& collector() { return *m_collector; }
    StoppedClock& clock() { return m_clock; }
    int64_t nine_o_clock() const { return m_nine; }

    // What must never be found again, wherever it stood.
    static constexpr std::string_view SECRET = "kingfisher";

    // Calls `look` for every ten seconds with what was in front.
    using Look = std::function<void(std::optional<collector::ForegroundSample>, int64_t seconds)>;
    void live(Look const& look);

private:
    void receive_gift();
    void stay(int minutes, Look const& look, std::optional<collector::ForegroundSample> const&);
    enum class Whose { Work, Private, PrivateWindow };
    pid_t work_in(std::vector<std::string> const& command, std::string const& title, int minutes, Look const& look,
        Whose = Whose::Work);
    void browse(std::string const& address, std::string const& title, std::string const& text, int minutes,
        Look const& look, Whose = Whose::Work);
    std::optional<collector::ForegroundSample> see(std::string const& title, Whose);

    StoppedClock m_clock;
    int64_t m_nine;
    DesktopSession m_desktop;
    GitRepository m_project;
    WebBrowser m_browser;
    std::unique_ptr<collector::ActivityCollector> m_collector;
};

} // namespace vembra::test
