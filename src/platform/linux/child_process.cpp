#include "platform/child_process.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

extern char** environ;

namespace vembra::platform {

using Clock = std::chrono::steady_clock;

static constexpr size_t ERROR_LIMIT = 64 * 1024;

static std::string reason(int error)
{
    return std::generic_category().message(error);
}

Result<ChildInput> ChildInput::from(ByteView bytes)
{
    OpenFile file(memfd_create("vembra", MFD_CLOEXEC));
    if (!file || !file.write(bytes))
        return fail(ErrorCode::Io, reason(errno));
    return ChildInput(std::move(file));
}

struct Pipe {
    OpenFile reading;
    OpenFile writing;

    bool open()
    {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            return false;
        reading = OpenFile(ends[0]);
        writing = OpenFile(ends[1]);
        return fcntl(ends[0], F_SETFL, O_NONBLOCK) == 0;
    }
};

// The child with its own process group, so that whatever it starts can be ended with it.
static int spawn(ChildCommand const& command, int input, int output, int errors, pid_t& child)
{
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&files, errors, STDERR_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    if (!command.folder.empty())
        posix_spawn_file_actions_addchdir_np(&files, command.folder.c_str());

    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_setpgroup(&attributes, 0);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

    std::vector<char*> arguments, environment;
    for (std::string const& argument : command.arguments)
        arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    // The first setting of a name is the one that counts.
    auto const name_of = [](std::string_view setting) { return setting.substr(0, setting.find('=')); };
    for (std::string const& setting : command.environment) {
        if (setting.find('=') != setting.npos)
            environment.push_back(const_cast<char*>(setting.c_str()));
    }
    for (char** setting = environ; *setting; ++setting) {
        if (std::none_of(command.environment.begin(), command.environment.end(),
                [&](auto& own) { return name_of(own) == name_of(*setting); }))
            environment.push_back(*setting);
    }
    environment.push_back(nullptr);

    int const error = posix_spawnp(&child, arguments[0], &files, &attributes, arguments.data(), environment.data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    return error;
}

// Takes what is there. What goes beyond the limit is read and forgotten, so that the child never waits for us.
static void read_available(OpenFile& file, std::string& text, size_t limit)
{
    char buffer[64 * 1024];
    for (;;) {
        ssize_t const count = read(file.get(), buffer, sizeof buffer);
        if (count < 0 && errno == EINTR)
            continue;
        if (count == 0)
            file.close();
        if (count <= 0)
            return;
        text.append(buffer, std::min(size_t(count), limit - std::min(limit, text.size())));
    }
}

// Reads what the child writes until it has ended. An error is a reason to end it.
static Result<void> follow(pid_t child, ChildCommand const& command, std::stop_token const& stop, Pipe& output,
    Pipe& errors, ChildResult& result)
{
    std::string const& program = command.arguments[0];
    OpenFile const end(int(syscall(SYS_pidfd_open, child, 0)));
    if (!end)
        return fail(ErrorCode::Io, reason(errno));
    auto const deadline = Clock::now() + command.time_limit;
    for (bool running = true; running;) {
        auto const left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now());
        constexpr int LOOK_FOR_STOP_MS = 50;
        int const patience =
            int(std::clamp<int64_t>(left.count(), 0, stop.stop_possible() ? LOOK_FOR_STOP_MS : INT32_MAX));
        pollfd files[] = {{end.get(), POLLIN, 0}, {output.reading.get(), POLLIN, 0}, {errors.reading.get(), POLLIN, 0}};
        if (poll(files, std::size(files), patience) < 0 && errno != EINTR)
            return fail(ErrorCode::Io, reason(errno));
        if (files[1].revents)
            read_available(output.reading, result.output, command.output_limit + 1);
        if (files[2].revents)
            read_available(errors.reading, result.errors, ERROR_LIMIT);
        running = !files[0].revents;
        if (result.output.size() > command.output_limit)
            return fail(ErrorCode::TooLarge, fmt::format("{} wrote more than {} bytes", program, command.output_limit));
        if (running && stop.stop_requested())
            return fail(ErrorCode::Cancelled, fmt::format("{} was stopped", program));
        if (running && left.count() <= 0)
            return fail(fmt::format("{} took longer than {} s", program, command.time_limit.count() / 1000.0));
    }
    return {};
}

Result<ChildResult> run_child(ChildCommand const& command, std::stop_token stop)
{
    std::string const& program = command.arguments.at(0);
    Pipe output, errors;
    OpenFile const nothing(open("/dev/null", O_RDONLY | O_CLOEXEC));
    if (!nothing || !output.open() || !errors.open())
        return fail(ErrorCode::Io, reason(errno));
    pid_t child = 0;
    if (command.input)
        lseek(command.input->file(), 0, SEEK_SET);
    if (int const error = spawn(command, command.input ? command.input->file() : nothing.get(), output.writing.get(),
            errors.writing.get(), child))
        return fail(
            error == ENOENT ? ErrorCode::NotFound : ErrorCode::Io, fmt::format("{}: {}", program, reason(error)));
    output.writing.close();
    errors.writing.close();
    if (command.memory_limit) {
        rlimit const limit {command.memory_limit, command.memory_limit};
        prlimit(child, RLIMIT_AS, &limit, nullptr);
    }
    if (command.in_background)
        setpriority(PRIO_PROCESS, id_t(child), 10);

    ChildResult result;
    auto const followed = follow(child, command, stop, output, errors, result);
    kill(-child, SIGKILL);
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) { }
    TRY(followed);
    if (output.reading)
        read_available(output.reading, result.output, command.output_limit);
    if (errors.reading)
        read_available(errors.reading, result.errors, ERROR_LIMIT);
    result.exit_code = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    return result;
}

} // namespace vembra::platform
