#pragma once

namespace vembra::commands {

class CommandRegistry;

void add_search_commands(CommandRegistry&);
void add_reranker_commands(CommandRegistry&); // for the model that reads questions with passages

} // namespace vembra::commands
