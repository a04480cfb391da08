#include "platform/background_process.h"

#include "base/work_pool.h"
#include "platform/open_file.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <fmt/format.h>
#include <future>
#include <mutex>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace vembra::platform {

struct BackgroundProcess::State {
    std::mutex mutex;
    pid_t id = 0; // 0 once it has ended, because the number may then be another program's
    std::string ending;
    std::thread watcher;
};

// Runs in the child, where no other thread lives and nothing may be allocated.
[[noreturn]] static void become(char* const* arguments, char* const* variables, pid_t parent, int report)
{
    int error = 0;
    int const nothing = ::open("/dev/null", O_RDWR);
    for (int stream = 0; stream <= STDERR_FILENO; ++stream)
        ::dup2(nothing, stream);
    ::close_range(STDERR_FILENO + 1, unsigned(report) - 1, 0);
    ::close_range(unsigned(report) + 1, ~0u, 0);
    ::setpgid(0, 0);
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    for (int signal = 1; signal < NSIG; ++signal)
        ::signal(signal, SIG_DFL);
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    if (::getppid() == parent) { // else it died before it could be asked to take this one along
        ::execve(arguments[0], arguments, variables);
        error = errno;
    }
    (void)!::write(report, &error, sizeof error);
    ::_exit(127);
}

static std::vector<char*> pointers_to(std::vector<std::string> const& texts)
{
    std::vector<char*> pointers;
    for (std::string const& text : texts)
        pointers.push_back(const_cast<char*>(text.c_str()));
    return pointers;
}

// The kernel ends the child when the thread that started it ends, so that thread waits for it.
static void watch(std::vector<std::string> const& command, std::vector<std::string> const& more_variables, auto& state,
    std::promise<int> started)
{
    name_thread("child-watcher");
    std::vector<char*> arguments = pointers_to(command);
    arguments.push_back(nullptr);
    std::vector<char*> variables = pointers_to(more_variables); // first, because of two with one name the first counts
    for (char** inherited = environ; *inherited; ++inherited)
        variables.push_back(*inherited);
    variables.push_back(nullptr);

    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        return started.set_value(errno);
    OpenFile const reading(ends[0]);
    OpenFile writing(ends[1]);
    pid_t const parent = ::getpid();
    pid_t const child = ::fork();
    if (child == 0)
        become(arguments.data(), variables.data(), parent, writing.get());
    if (child < 0)
        return started.set_value(errno);
    writing.close();
    int error = 0;
    bool const has_failed = ::read(reading.get(), &error, sizeof error) > 0;
    {
        std::lock_guard const lock(state.mutex);
        state.id = child;
    }
    if (!has_failed)
        started.set_value(0);

    siginfo_t ended;
    while (::waitid(P_PID, id_t(child), &ended, WEXITED | WNOWAIT) != 0 && errno == EINTR) { }
    {
        std::lock_guard const lock(state.mutex);
        state.id = 0;
        state.ending = fmt::format("{}: {}", ended.si_code == CLD_EXITED ? "exit status" : "signal", ended.si_status);
        ::waitpid(child, nullptr, 0);
    }
    if (has_failed)
        started.set_value(error ? error : ECHILD);
}

Result<BackgroundProcess> BackgroundProcess::start(
    std::filesystem::path const& program, std::vector<std::string> arguments, std::vector<std::string> variables)
{
    arguments.insert(arguments.begin(), program.string());
    auto state = std::make_unique<State>();
    std::promise<int> started;
    std::future<int> answer = started.get_future();
    state->watcher = std::thread(
        [&state = *state, command = std::move(arguments), variables = std::move(variables),
            started = std::move(started)]() mutable { watch(command, variables, state, std::move(started)); });
    int const error = answer.get();
    BackgroundProcess process(std::move(state));
    if (error)
        return fail(error == ENOENT ? ErrorCode::NotFound : ErrorCode::Io, std::generic_category().message(error));
    return process;
}

BackgroundProcess::BackgroundProcess(std::unique_ptr<State> state)
    : m_state(std::move(state))
{
}
BackgroundProcess::BackgroundProcess(BackgroundProcess&&) noexcept = default;

BackgroundProcess& BackgroundProcess::operator=(BackgroundProcess&& other) noexcept
{
    std::swap(m_state, other.m_state);
    return *this;
}

BackgroundProcess::~BackgroundProcess()
{
    if (!m_state)
        return;
    {
        std::lock_guard const lock(m_state->mutex);
        if (m_state->id > 0)
            ::kill(-m_state->id, SIGKILL);
    }
    m_state->watcher.join();
}

int BackgroundProcess::id() const
{
    std::lock_guard const lock(m_state->mutex);
    return m_state->id;
}

std::optional<std::string> BackgroundProcess::ended() const
{
    std::lock_guard const lock(m_state->mutex);
    return m_state->id > 0 ? std::nullopt : std::optional(m_state->ending);
}

} // namespace vembra::platform
