#include "support/server_process.h"

#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <spawn.h>
#include <stdexcept>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

namespace vembra::test {

ServerProcess::ServerProcess(std::filesystem::path const& program, std::vector<std::string> arguments)
{
    std::signal(SIGPIPE, SIG_IGN); // a server that has ended is no reason for the test to end
    int to_server[2];
    int from_server[2];
    if (::pipe2(to_server, O_CLOEXEC) != 0 || ::pipe2(from_server, O_CLOEXEC) != 0)
        throw std::runtime_error("No pipe can be made");
    m_input = to_server[1];
    m_output = from_server[0];

    arguments.insert(arguments.begin(), program.string());
    std::vector<char*> values;
    for (std::string& argument : arguments)
        values.push_back(argument.data());
    values.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, to_server[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, from_server[1], STDOUT_FILENO);
    int const failed = ::posix_spawn(&m_id, program.c_str(), &files, nullptr, values.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    ::close(to_server[0]);
    ::close(from_server[1]);
    if (failed)
        throw std::runtime_error("The server can't be started");
}

ServerProcess::~ServerProcess()
{
    close_input();
    close_output();
    if (!m_ended) {
        ::kill(m_id, SIGKILL);
        ::waitpid(m_id, nullptr, 0);
    }
}

void ServerProcess::send(std::string_view line)
{
    std::string const text = fmt::format("{}\n", line);
    for (size_t done = 0; done < text.size();) {
        ssize_t const count = ::write(m_input, text.data() + done, text.size() - done);
        if (count < 0)
            return; // it has ended, which the test sees by what comes next
        done += size_t(count);
    }
}

bool ServerProcess::read_more()
{
    char buffer[64 << 10];
    ssize_t const count = m_output < 0 ? 0 : ::read(m_output, buffer, sizeof(buffer));
    m_pending.append(buffer, count > 0 ? size_t(count) : 0);
    return count > 0;
}

std::optional<std::string> ServerProcess::line()
{
    size_t end;
    while ((end = m_pending.find('\n')) == m_pending.npos) {
        if (!read_more())
            return std::nullopt;
    }
    std::string result = m_pending.substr(0, end);
    m_pending.erase(0, end + 1);
    return result;
}

std::string ServerProcess::rest()
{
    while (read_more()) { }
    return std::exchange(m_pending, {});
}

void ServerProcess::close_input()
{
    if (m_input >= 0)
        ::close(std::exchange(m_input, -1));
}

void ServerProcess::close_output()
{
    if (m_output >= 0)
        ::close(std::exchange(m_output, -1));
}

std::optional<int> ServerProcess::wait(std::chrono::seconds most)
{
    if (m_ended)
        return m_ended;
    pollfd end {int(::syscall(SYS_pidfd_open, m_id, 0)), POLLIN, 0};
    bool const ended = ::poll(&end, 1, int(std::chrono::milliseconds(most).count())) == 1;
    ::close(end.fd);
    if (!ended)
        return std::nullopt;
    int status = 0;
    ::waitpid(m_id, &status, 0);
    m_ended = WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    return m_ended;
}

std::string request(int id, std::string_view method, std::string_view params)
{
    return fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"{}","params":{}}})", id, method, params);
}

} // namespace vembra::test
