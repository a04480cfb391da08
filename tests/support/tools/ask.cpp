// Answers questions on a terminal, in one conversation, as the desktop program does.
#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "mcp/command_line.h"
#include "storage/conversations/chats.h"
#include "storage/databases/care.h"
#include "support/events.h"

#include <iostream>
#include <nlohmann/json.hpp>

using namespace vembra;
using Json = nlohmann::json;

namespace {
std::string with_bold_letters(std::string_view text)
{
    return text::replace_all(text::replace_all(text, "<b>", "\033[1m"), "</b>", "\033[0m");
}

// Prints an answer while it is written.
struct PrintedAnswer : test::NoEvents {
    bool send(uint32_t, std::string_view json) override
    {
        Json const event = Json::parse(json);
        if (event["type"] == "started")
            std::cout << "\n"; // also when another engine begins anew
        if (event["type"] == "tokenDelta")
            std::cout << with_bold_letters(event["data"]["delta"].get<std::string>()) << std::flush;
        return true;
    }
};
} // namespace

int main()
{
    std::filesystem::path const database = mcp::resolve_db_path({});
    storage::look_after_databases_afterwards(database);
    log::start("error");
    auto const daemon = daemon::DaemonRuntimeState::open({.database = database});
    std::string const thread = random_uuid();
    auto const kept = daemon ? storage::save_chat_thread((*daemon)->storage(),
                          {.id = thread, .vault_id = (*daemon)->active_vault_id().text(), .title = "Terminal"})
                             : Result<void>(fail(daemon.error()));
    if (!kept) {
        std::cerr << kept.error().message << "\n";
        return 1;
    }
    PrintedAnswer events;
    for (std::string question; std::cout << "\n> " << std::flush && std::getline(std::cin, question);) {
        if (question.find_first_not_of(" \t") == question.npos)
            continue;
        Json const arguments = {{"threadId", thread}, {"userMessage", question}, {"onEvent", "__CHANNEL__:1"}};
        auto const answer = commands::registry().call({**daemon, events}, "send_chat_message", arguments.dump());
        std::cout << "\n" << (answer ? "" : answer.error().message + "\n");
    }
    std::cout << "\n";
}
