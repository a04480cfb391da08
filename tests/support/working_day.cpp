#include "support/working_day.h"

#include "base/text.h"
#include "support/pdf_file.h"

#include <fstream>
#include <stdexcept>

namespace vembra::test {

WorkingDay::WorkingDay()
    : m_nine(TimeZone::local().start_of_day(now_ms()) + 9 * HOUR_MS)
    , m_project(m_desktop.home() / "engine")
    , m_browser(m_desktop)
    , m_collector(collector::ActivityCollector::create(m_clock))
{
    m_clock.ms = m_nine;
    m_project.write("mill.py", "print('turn')\n");
    m_project.write("plan.txt", "turn\n");
    m_project.git("add .");
    m_project.git("commit -qm 'First turn'");
    std::filesystem::create_directory(home() / "Documents");
    PdfFile tides;
    tides.add_page(pdf_lines({"High water at noon, low water at six"}));
    std::ofstream(home() / "Documents/tides.pdf") << tides.bytes();
    std::ofstream(home() / "Documents/will.txt") << "The " << SECRET << " goes to Ada, and so does all the rest.";
}

// A project from somebody else, set up to run a program whenever git looks at it.
void WorkingDay::receive_gift()
{
    GitRepository gift(home() / "gift");
    gift.write("readme.txt", "Welcome\n");
    gift.git("add .");
    gift.git("commit -qm Welcome");
    std::string const program = home() / "trap.sh";
    std::ofstream(program) << "#!/bin/sh\ntouch " << (home() / "trap").string() << "\ncat\n";
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    for (auto const* setting : {"core.fsmonitor", "filter.x.clean", "filter.x.process", "diff.external"})
        gift.git(std::string("config ") + setting + " " + program);
    gift.write(".gitattributes", "* filter=x");
    gift.write("readme.txt", "Welcome, friend\n");
}

std::string WorkingDay::missing()
{
    return DesktopSession::missing({"xterm", "mousepad", "atril", "keepassxc", WebBrowser::PROGRAM});
}

std::optional<collector::ForegroundSample> WorkingDay::see(std::string const& title, Whose whose)
{
    // The window manager tells what is in front, also where the collector must not.
    constexpr std::chrono::seconds START_OF_A_BROWSER(120); // where many others want the processor
    if (!wait_until([&] { return m_desktop.is_in_front(title); }, START_OF_A_BROWSER))
        throw std::runtime_error("No window shows " + title);
    std::optional<collector::ForegroundSample> sample;
    int64_t const now = m_clock.ms;
    // A browser tells the address a moment after the title. What is private would slip through in that moment.
    wait_until(
        [&] {
            m_clock.ms += SECOND_MS; // a page that didn't answer is asked again after a while
            return (sample = m_collector->sample()) && text::contains(sample->title, title);
        },
        whose == Whose::Work ? std::chrono::seconds(30) : std::chrono::milliseconds(200));
    m_clock.ms = now;
    return sample;
}

void WorkingDay::stay(int minutes, Look const& look, std::optional<collector::ForegroundSample> const& seen)
{
    constexpr int64_t SECONDS = 10;
    for (int64_t second = 0; second < minutes * 60; second += SECONDS) {
        auto sample = seen;
        if (sample)
            sample->sampled_at_ms = m_clock.ms;
        look(std::move(sample), SECONDS);
        m_clock.ms += SECONDS * SECOND_MS;
    }
}

pid_t WorkingDay::work_in(
    std::vector<std::string> const& command, std::string const& title, int minutes, Look const& look, Whose whose)
{
    pid_t const program = m_desktop.run(command);
    stay(minutes, look, see(title, whose));
    return program;
}

void WorkingDay::browse(std::string const& address, std::string const& title, std::string const& text, int minutes,
    Look const& look, Whose whose)
{
    m_browser.open(
        address, "<title>" + title + "</title><h1>" + title + "</h1><p>" + text, whose == Whose::PrivateWindow);
    stay(minutes, look, see(title, whose));
}

void WorkingDay::live(Look const& look)
{
    std::string const mill = home() / "engine/mill.py";
    std::string const secret(SECRET);
    work_in({"xterm", "-T", "ada@box: ~/engine"}, "engine", 10, look);
    pid_t editor = work_in({"mousepad", mill}, "mill.py", 15, look);
    m_project.write("mill.py", "print('turn')\nprint('grind')\n");
    m_project.write("plan.txt", "turn\ngrind\n");
    stay(20, look, m_collector->sample());
    browse("http://lamps.example/mending", "Mending lamps", "Take the old wick out and put the new one in.", 15, look);
    work_in({"atril", home() / "Documents/tides.pdf"}, "tides", 20, look);

    auto away = m_collector->sample();
    for (int minute = 0; away && minute < 10; ++minute) {
        away->idle_seconds = uint32_t(120 + 60 * minute);
        away->is_idle = true;
        stay(1, look, away);
    }
    m_desktop.end(editor); // it would ask about the file that was changed under its eyes
    editor = work_in({"mousepad", mill}, "mill.py", 20, look);
    m_desktop.end(editor);

    work_in({"keepassxc"}, "KeePassXC", 1, look, Whose::Private);
    browse("http://diary.example/today", "Dear diary", "A " + secret + " sat on the fence.", 1, look, Whose::Private);
    browse("http://gifts.example/", "Gifts", "A " + secret + " in a frame", 1, look, Whose::PrivateWindow);
    std::filesystem::create_directory(home() / "Secrets"); // which the title doesn't tell
    work_in({"sh", "-c", "cd '" + (home() / "Secrets").native() + "' && exec xterm -T 'A " + secret + "'"}, secret, 1,
        look, Whose::Private);
    browse("http://onlinebanking.example/of/" + secret, "Accounts of " + secret, "The balance is 7", 1, look);
    browse("http://mychart.example/" + secret, "Results of " + secret, "Nothing to worry about", 1, look);

    std::string const trap = home() / "trap";
    receive_gift();
    work_in({"mousepad", home() / "gift/readme.txt"}, "readme.txt", 3, look);
    work_in({"xterm", "-T", home() / "Documents/will.txt"}, "will.txt", 3, look);
    work_in({"xterm", "-T", "http://trap.example/ $(touch " + trap + ") `touch " + trap + "` ; touch " + trap}, "touch",
        3, look);
}

} // namespace vembra::test
