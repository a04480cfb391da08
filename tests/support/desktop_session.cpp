#include "support/desktop_session.h"

#include "base/text.h"
#include "support/program.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <fmt/format.h>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace vembra::test {

static pid_t start(std::vector<std::string> const& command, int output)
{
    std::vector<char*> values;
    for (std::string const& argument : command)
        values.push_back(const_cast<char*>(argument.c_str()));
    values.push_back(nullptr);
    pid_t const parent = ::getpid();
    pid_t const child = ::fork();
    if (child == 0) {
        ::setpgid(0, 0);
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (::getppid() != parent)
            ::_exit(1);
        int const nothing = ::open("/dev/null", O_RDWR);
        ::dup2(nothing, STDIN_FILENO);
        ::dup2(output < 0 ? nothing : output, STDOUT_FILENO);
        ::dup2(nothing, STDERR_FILENO);
        ::execvp(values[0], values.data());
        ::_exit(127);
    }
    ::setpgid(child, child);
    return child;
}

std::string DesktopSession::missing(std::vector<std::string> programs)
{
    programs.insert(programs.end(), {"Xvfb", "openbox", "dbus-daemon", "xdotool"});
    std::erase_if(
        programs, [](std::string const& program) { return output_of("command -v " + program).ends_with("exit 0"); });
    return programs.empty() ? "" : fmt::format("{} is not installed", fmt::join(programs, ", "));
}

static std::string real_desktop()
{
    char const* const kind = std::getenv("VEMBRA_REAL_DESKTOP");
    return kind ? kind : "";
}

static std::map<char const*, std::string> ways_to_real_desktop()
{
    std::map<char const*, std::string> ways;
    for (char const* name : {"DISPLAY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR", "DBUS_SESSION_BUS_ADDRESS"}) {
        if (char const* const value = std::getenv(name); value && !real_desktop().empty())
            ways[name] = value;
    }
    return ways;
}

DesktopSession::DesktopSession()
    : m_real(ways_to_real_desktop())
{
    for (auto const& [name, value] : m_real)
        ::setenv(name, value.c_str(), 1);
    if (!m_real.empty())
        return;
    // Programs leave files there to find out whether they run already.
    std::filesystem::path const runtime = home() / "run";
    std::filesystem::create_directory(runtime);
    std::filesystem::permissions(runtime, std::filesystem::perms::owner_all);
    ::setenv("XDG_RUNTIME_DIR", runtime.c_str(), 1);
    ::setenv("TMPDIR", runtime.c_str(), 1);
    std::string const bus = start_and_read_line({"dbus-daemon", "--session", "--nofork", "--print-address=1"});
    ::setenv("DBUS_SESSION_BUS_ADDRESS", bus.c_str(), 1);
    std::string const screen =
        start_and_read_line({"Xvfb", "-displayfd", "1", "-screen", "0", "1280x900x24", "-nolisten", "tcp", "-noreset"});
    ::setenv("DISPLAY", (":" + screen).c_str(), 1);
    run({"openbox", "--sm-disable"});
    if (!wait_until([] { return output_of("xdotool get_desktop").ends_with("exit 0"); }))
        throw std::runtime_error("No window manager started");
}

DesktopSession::~DesktopSession()
{
    while (!m_programs.empty())
        end(m_programs.back());
}

pid_t DesktopSession::run(std::vector<std::string> const& command)
{
    return m_programs.emplace_back(start(command, -1));
}

void DesktopSession::end(pid_t program)
{
    ::kill(-program, SIGKILL);
    ::waitpid(program, nullptr, 0);
    std::erase(m_programs, program);
}

void DesktopSession::press(std::string const& keys)
{
    output_of("xdotool key --clearmodifiers " + keys);
}

void DesktopSession::type(std::string const& text)
{
    output_of("xdotool type --clearmodifiers --delay 5 -- '" + text + "'");
}

bool DesktopSession::is_in_front(std::string const& title)
{
    if (real_desktop() == "gnome")
        return text::contains(
            output_of(
                fmt::format("gdbus call --session -d org.gnome.Shell -o /org/gnome/Shell -m org.gnome.Shell.Eval "
                            "\"const found = global.get_window_actors().map(actor => actor.meta_window)"
                            ".find(window => (window.title || '').includes('{}'));"
                            "const was = found && found.has_focus(); if (found) Main.activateWindow(found); was\"",
                    title)),
            "'true'");
    if (real_desktop() == "plasma") // which brings it forward before it answers
        return output_of(fmt::format("call='gdbus call --session -d org.kde.KWin -o /WindowsRunner -m org.kde.krunner1'"
                                     " && found=$($call.Match '{}' | grep -o '0_{{[^}}]*}}' | head -1)"
                                     " && [ \"$found\" ] && $call.Run \"$found\" ''",
                             title))
            .ends_with("exit 0");
    if (text::contains(output_of("xdotool getactivewindow getwindowname"), title))
        return true;
    output_of("xdotool search --onlyvisible --name '" + title + "' windowactivate");
    return false;
}

std::string DesktopSession::start_and_read_line(std::vector<std::string> command)
{
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        throw std::runtime_error("No pipe can be made");
    m_programs.push_back(start(command, ends[1]));
    ::close(ends[1]);
    std::string line;
    for (char c; ::read(ends[0], &c, 1) == 1 && c != '\n';)
        line += c;
    ::close(ends[0]);
    if (line.empty())
        throw std::runtime_error(command[0] + " did not start");
    return line;
}

bool wait_until(std::function<bool()> const& condition, std::chrono::milliseconds most)
{
    auto const end = std::chrono::steady_clock::now() + most;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

} // namespace vembra::test
