#pragma once

#include "support/server_process.h"

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace vembra::test {

// A sound server without a sound card, which this process and those that it starts use while the object lives. Its
// speakers are heard by nobody, and its microphone hears what tests say into it.
class SoundServer {
public:
    static bool is_installed();
    SoundServer();
    ~SoundServer();

    static constexpr std::string_view SPEAKERS = "speakers";
    static constexpr std::string_view MICROPHONE = "wire"; // what is played here comes out of the microphone
    void say(std::string_view device, std::string_view text, std::string_view voice); // returns when it was heard
    std::string control(std::string const& command); // as pactl takes it; gives what that printed

private:
    std::filesystem::path m_folder;
    std::unique_ptr<ServerProcess> m_server;
};

} // namespace vembra::test
