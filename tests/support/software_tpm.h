#pragma once

#include "base/identifiers.h"
#include "net/reachable.h"
#include "platform/tpm.h"
#include "support/server_process.h"

#include <filesystem>
#include <random>
#include <string>
#include <thread>

namespace vembra::test {

// A security chip in software. There is none where this machine can't start one, which a test should say and skip.
class SoftwareTpm {
public:
    SoftwareTpm()
        : m_process("/usr/bin/swtpm",
            {"socket", "--tpm2", "--tpmstate", "dir=" + m_folder.path.string(), "--server",
                "type=tcp,bindaddr=127.0.0.1,port=" + std::to_string(m_port), "--ctrl",
                "type=tcp,bindaddr=127.0.0.1,port=" + std::to_string(m_port + 1), "--flags",
                "not-need-init,startup-clear"})
    {
        std::string const control = "http://127.0.0.1:" + std::to_string(m_port + 1);
        while (!m_process.wait({}) && !net::is_reachable(control, std::chrono::seconds(1)))
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }

    std::shared_ptr<platform::Tpm> tpm() const
    {
        auto const tpm = platform::tpm_at("swtpm:host=127.0.0.1,port=" + std::to_string(m_port));
        return tpm->public_key() ? tpm : nullptr;
    }

private:
    // A home would take the place of the test's own.
    struct Folder {
        Folder() { std::filesystem::create_directories(path); }
        ~Folder() { std::filesystem::remove_all(path); }
        std::filesystem::path const path = std::filesystem::temp_directory_path() / ("tpm-" + random_uuid());
    };
    Folder m_folder;
    int const m_port =
        20'000 + int(std::random_device()() % 5'000) * 2; // the library expects the next one to be its, too
    ServerProcess m_process;
};

} // namespace vembra::test
