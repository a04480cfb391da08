#pragma once

#include "base/text.h"
#include "commands/registry.h"
#include "net/endpoints.h"
#include "platform/environment.h"

#include <iostream>
#include <mutex>

// Commands from a program's standard input, one request on each line: {"cmd": …, "args": …}. A line is printed for each
// answer, event and channel message.
namespace vembra::test {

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

// STAND_INS names servers that stand in for services: "github=http://127.0.0.1:8080 slack=http://127.0.0.1:8081".
inline net::Endpoints endpoints()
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

// Answers all lines. `call(command, arguments)` gives a command's answer.
template <typename Call> void answer_lines(PrintedEvents& events, Call const& call)
{
    for (std::string line; std::getline(std::cin, line);) {
        events.answer([&]() -> Result<std::string> {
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
            return call(command, arguments);
        }());
    }
}

} // namespace vembra::test
