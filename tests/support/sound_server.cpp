#include "support/sound_server.h"

#include "support/program.h"

#include <chrono>
#include <cstdlib>
#include <fmt/format.h>
#include <thread>

namespace vembra::test {

bool SoundServer::is_installed()
{
    return output_of("command -v pulseaudio paplay pactl espeak-ng >/dev/null") == "exit 0";
}

SoundServer::SoundServer()
{
    std::string const folder = output_of("mktemp -d");
    m_folder = folder.substr(0, folder.find('\n'));
    std::string const socket = (m_folder / "socket").string();
    for (char const* const variable : {"PULSE_RUNTIME_PATH", "PULSE_STATE_PATH"})
        ::setenv(variable, m_folder.c_str(), 1);
    ::setenv("PULSE_SERVER", ("unix:" + socket).c_str(), 1);
    std::string const program = output_of("command -v pulseaudio");
    std::vector<std::string> arguments = {
        "-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1", "--log-target=null"};
    for (std::string const& module : {"module-native-protocol-unix auth-anonymous=1 socket=" + socket,
             std::string("module-null-sink sink_name=speakers rate=48000"),
             std::string("module-null-sink sink_name=wire rate=44100"),
             std::string("module-remap-source source_name=microphone master=wire.monitor"),
             // Outputs that nobody listens to would sleep for seconds.
             std::string("module-null-sink sink_name=nobody"),
             std::string("module-loopback source=speakers.monitor sink=nobody latency_msec=20"),
             std::string("module-loopback source=wire.monitor sink=nobody latency_msec=20")})
        arguments.push_back("--load=" + module);
    m_server = std::make_unique<ServerProcess>(program.substr(0, program.find('\n')), arguments);
    for (int tries = 0; tries < 100 && !control("info").ends_with("exit 0"); ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    control("set-default-sink speakers");
    control("set-default-source microphone");
}

SoundServer::~SoundServer()
{
    for (char const* const variable : {"PULSE_RUNTIME_PATH", "PULSE_STATE_PATH", "PULSE_SERVER"})
        ::unsetenv(variable);
    m_server.reset();
    std::error_code ignored;
    std::filesystem::remove_all(m_folder, ignored);
}

std::string SoundServer::control(std::string const& command)
{
    return output_of("pactl " + command);
}

void SoundServer::say(std::string_view device, std::string_view text, std::string_view voice)
{
    std::string const file = (m_folder / fmt::format("{}.wav", device)).string();
    std::string const said = output_of(
        fmt::format("espeak-ng -v {} -s 150 -w {} '{}' && paplay --device={} {}", voice, file, text, device, file));
    if (said != "exit 0")
        throw std::runtime_error(said);
}

} // namespace vembra::test
