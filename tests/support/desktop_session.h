#pragma once

#include "support/temporary_home.h"

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <sys/types.h>
#include <vector>

namespace vembra::test {

// A desktop that nobody sees: a screen with a window manager, and buses of its own, for a user with an empty home. Real
// programs run on it. All of them have ended when this object is gone. Within real_desktop.sh it is that desktop.
class DesktopSession {
public:
    DesktopSession();
    ~DesktopSession();
    DesktopSession(DesktopSession const&) = delete;
    DesktopSession& operator=(DesktopSession const&) = delete;

    // What it needs and this machine lacks; empty when it can start. Tests skip then, and say so.
    static std::string missing(std::vector<std::string> programs = {});

    std::filesystem::path const& home() const { return m_home.path(); }
    pid_t run(std::vector<std::string> const& command);
    void end(pid_t program);
    void press(std::string const& keys); // "ctrl+l"
    void type(std::string const& text);
    // Asked again until it is so: a window may have been opened behind the others.
    bool is_in_front(std::string const& title);

private:
    std::string start_and_read_line(std::vector<std::string> command);
    std::map<char const*, std::string> m_real; // how programs reach the real desktop; before the home hides it
    TemporaryHome m_home;
    std::vector<pid_t> m_programs;
};

// Looks again and again until it is so; false when it takes too long.
bool wait_until(std::function<bool()> const& condition, std::chrono::milliseconds most = std::chrono::seconds(30));

} // namespace vembra::test
