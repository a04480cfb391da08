// Answers questions on a terminal, from the same memory and in the same words as the server.
#include "base/log.h"
#include "daemon/runtime_state.h"
#include "mcp/command_line.h"
#include "mcp/tools/tool.h"

#include <algorithm>
#include <iostream>

using namespace vembra;

int main()
{
    log::start("error");
    auto const daemon = daemon::DaemonRuntimeState::open({.database = mcp::resolve_db_path({})});
    if (!daemon) {
        std::cerr << daemon.error().message << "\n";
        return 1;
    }
    auto const ask = std::ranges::find(mcp::tools::all_tools(), "ask_memory", &mcp::tools::Tool::name);
    for (std::string question; std::cout << "\n> " << std::flush && std::getline(std::cin, question);) {
        if (question.find_first_not_of(" \t") == question.npos)
            continue;
        mcp::Json const arguments = {{"query", question}};
        auto const answer = ask->run({**daemon, (*daemon)->active_vault_id(), {}, arguments});
        std::cout << "\n" << (answer ? answer->text : answer.error().message) << "\n";
    }
    std::cout << "\n";
}
