#pragma once

#include "support/desktop_session.h"
#include "support/http_server.h"

namespace vembra::test {

// A real browser on a desktop of its own. Whatever address it opens, the answer comes from this machine.
class WebBrowser {
public:
    explicit WebBrowser(DesktopSession&);

    static constexpr char const* PROGRAM = "firefox-esr";
    void open(std::string const& address, std::string html, bool in_private_window = false);

private:
    DesktopSession& m_desktop;
    HttpServer m_internet;
    std::string m_profile;
};

} // namespace vembra::test
