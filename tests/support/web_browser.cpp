#include "support/web_browser.h"

#include <fmt/format.h>
#include <fstream>

namespace vembra::test {

WebBrowser::WebBrowser(DesktopSession& desktop)
    : m_desktop(desktop)
    , m_profile(desktop.home() / "browser")
{
    std::filesystem::create_directory(m_profile);
    std::string const port = m_internet.url().substr(m_internet.url().rfind(':') + 1);
    std::ofstream settings(m_profile + "/user.js");
    for (auto const& [name, value] : std::initializer_list<std::pair<char const*, std::string>> {
             {"network.proxy.type", "1"},
             {"network.proxy.http", "'127.0.0.1'"},
             {"network.proxy.http_port", port},
             {"network.proxy.ssl", "'127.0.0.1'"},
             {"network.proxy.ssl_port", "1"}, // where nobody answers
             // The server takes one connection after the other, so that none may be opened in advance.
             {"network.http.speculative-parallel-limit", "0"},
             {"network.prefetch-next", "false"},
             {"network.captive-portal-service.enabled", "false"},
             {"network.connectivity-service.enabled", "false"},
             {"browser.urlbar.speculativeConnect.enabled", "false"},
             {"dom.security.https_first", "false"},
             {"browser.aboutwelcome.enabled", "false"},
             {"browser.startup.homepage_override.mstone", "'ignore'"},
             {"browser.startup.page", "0"},
             {"browser.shell.checkDefaultBrowser", "false"},
             {"datareporting.policy.dataSubmissionEnabled", "false"},
             {"toolkit.telemetry.reportingpolicy.firstRun", "false"},
             {"trailhead.firstrun.didSeeAboutWelcome", "true"},
         })
        settings << fmt::format("user_pref('{}', {});\n", name, value);
}

void WebBrowser::open(std::string const& address, std::string html, bool in_private_window)
{
    m_internet.set(address, {.body = std::move(html), .headers = "Content-Type: text/html; charset=utf-8\r\n"});
    m_desktop.run({PROGRAM, "--profile", m_profile, in_private_window ? "--private-window" : "--new-tab", address});
}

} // namespace vembra::test
