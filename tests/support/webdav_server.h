#pragma once

#include "net/reachable.h"
#include "places.h"
#include "support/server_process.h"
#include "support/temporary_home.h"

#include <string>
#include <thread>

namespace vembra::test {

// A real one for the user "ann" with the password "secret". Its address is empty where this machine has none, which a
// test should say and skip.
class WebDavServer {
public:
    WebDavServer()
        : m_process("/usr/bin/python3", {VEMBRA_SOURCE_DIR "/tests/support/webdav_server.py", m_folder.path().string()})
        , m_url(m_process.line().value_or(""))
    {
        while (!m_url.empty() && !net::is_reachable(m_url, std::chrono::seconds(1)) && !m_process.wait({}))
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    std::string const& url() const { return m_url; }
    std::filesystem::path files() const { return m_folder.path() / "files"; }

private:
    TemporaryHome m_folder;
    ServerProcess m_process;
    std::string m_url;
};

} // namespace vembra::test
