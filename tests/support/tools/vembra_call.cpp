// Runs commands of the program without a window:
//
//     vembra-call DATABASE COMMAND JSON    prints the command's answer
//     vembra-call DATABASE                 reads a request from each line, {"cmd": …, "args": …}, and prints a line
//                                          for each answer, event and channel message
//
// It exits with 1 when a single command fails.
#include "base/log.h"
#include "daemon/runtime/runtime_state.h"
#include "support/command_lines.h"
#include "support/events.h"

using namespace vembra;

int main(int count, char** arguments)
{
    bool const asks_for_help = count == 2 && std::string_view(arguments[1]).starts_with("-");
    if (count < 2 || asks_for_help) {
        std::cerr << "vembra-call DATABASE [COMMAND [JSON]]\n";
        return asks_for_help ? 0 : 2;
    }
    log::start("info");
    auto const daemon = daemon::DaemonRuntimeState::open(
        {.database = arguments[1]}, system_clock(), {.client = {}, .endpoints = test::endpoints()});
    if (!daemon) {
        std::cerr << daemon.error().message << "\n";
        return 1;
    }
    if (count > 2) {
        test::NoEvents events;
        auto const answer =
            commands::registry().call({**daemon, events}, arguments[2], count > 3 ? arguments[3] : "{}");
        (answer ? std::cout : std::cerr) << (answer ? *answer : answer.error().message) << "\n";
        return answer ? 0 : 1;
    }
    test::PrintedEvents events;
    test::answer_lines(events, [&](std::string const& command, std::string const& arguments) {
        return commands::registry().call({**daemon, events}, command, arguments);
    });
}
