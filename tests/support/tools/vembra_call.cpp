// Runs commands of the program without a window:
//
//     vembra-call DATABASE COMMAND JSON    prints the command's answer
//     vembra-call DATABASE                 reads a request from each line, {"cmd": …, "args": …}, and prints a line
//                                          for each answer, event and channel message
//
// It exits with 1 when a single command fails. STAND_INS names servers that stand in for services:
// "github=http://127.0.0.1:8080 slack=http://127.0.0.1:8081".
#include "base/log.h"
#include "base/text.h"
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/environment.h"
#include "support/events.h"

#include <iostream>
#include <mutex>

using namespace vembra;

namespace {
class PrintedEvents : public EventSink {
public:
    void emit(std::string_view event, std::string_view json) override
    {
        print([&](json::Writer& writer) {
            writer.member("event", event);
            writer.key("payload");
            writer.raw(json);
        });
    }
    bool send(uint32_t channel, std::string_view json) override
    {
        print([&](json::Writer& writer) {
            writer.member("channel", channel);
            writer.key("message");
            writer.raw(json);
        });
        return true;
    }
    void answer(Result<std::string> const& answer)
    {
        print([&](json::Writer& writer) {
            writer.key(answer ? "ok" : "error");
            answer ? writer.raw(*answer) : writer.write(answer.error().message);
        });
    }

private:
    void print(std::function<void(json::Writer&)> const& write_members)
    {
        std::string line;
        json::Writer writer(line);
        writer.begin_object();
        write_members(writer);
        writer.end_object();
        std::lock_guard const lock(m_mutex);
        std::cout << line << std::endl;
    }
    std::mutex m_mutex;
};

net::Endpoints endpoints()
{
    using E = net::Endpoints;
    constexpr std::pair<std::string_view, std::string E::*> SERVICES[] = {{"github", &E::github},
        {"notion", &E::notion}, {"linear", &E::linear}, {"atlassian", &E::atlassian}, {"slack", &E::slack},
        {"google", &E::google}, {"microsoft", &E::microsoft}, {"account_portal", &E::account_portal}};
    E result;
    for (std::string_view const stand_in : text::words(platform::environment("STAND_INS"))) {
        for (auto const& [name, address] : SERVICES) {
            if (stand_in.starts_with(std::string(name) + "="))
                result.*address = stand_in.substr(name.size() + 1);
        }
    }
    return result;
}

Result<std::string> call_line(commands::Context const& context, std::string const& line)
{
    std::string command;
    std::string arguments = "{}";
    json::Reader reader(line);
    TRY(reader.object([&](std::string_view key) -> Result<void> {
        if (key == "cmd")
            return reader.read(command);
        std::string_view const value = TRY(reader.raw());
        if (key == "args")
            arguments = value;
        return {};
    }));
    return commands::registry().call(context, command, arguments);
}
} // namespace

int main(int count, char** arguments)
{
    bool const asks_for_help = count == 2 && std::string_view(arguments[1]).starts_with("-");
    if (count < 2 || asks_for_help) {
        std::cerr << "vembra-call DATABASE [COMMAND [JSON]]\n";
        return asks_for_help ? 0 : 2;
    }
    log::start("info");
    auto const daemon = daemon::DaemonRuntimeState::open(
        {.database = arguments[1]}, system_clock(), {.client = {}, .endpoints = endpoints()});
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
    PrintedEvents events;
    for (std::string line; std::getline(std::cin, line);)
        events.answer(call_line({**daemon, events}, line));
}
