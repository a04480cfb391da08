#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

namespace vembra::test {

// The server as an assistant has it: a child process with its own standard input and output. Whatever a test does with
// it, the process has ended when this object is gone.
class ServerProcess {
public:
    explicit ServerProcess(std::filesystem::path const& program, std::vector<std::string> arguments = {});
    ~ServerProcess();
    ServerProcess(ServerProcess const&) = delete;
    ServerProcess& operator=(ServerProcess const&) = delete;

    void send(std::string_view line); // a line end is added
    std::optional<std::string> line(); // the next one that it wrote; nothing once it closed its output
    std::string rest(); // all that it still writes until it closes its output

    void close_input();
    void close_output();
    // What it ended with: its status, or minus the signal's number; nothing when it still runs after this time.
    std::optional<int> wait(std::chrono::seconds most = std::chrono::seconds(20));
    pid_t id() const { return m_id; }

private:
    bool read_more();

    pid_t m_id = -1;
    int m_input = -1;
    int m_output = -1;
    std::string m_pending;
    std::optional<int> m_ended;
};

// One request as JSON-RPC has it.
std::string request(int id, std::string_view method, std::string_view params = "{}");

} // namespace vembra::test
