#include "commands/search_commands.h"

#include "commands/registry.h"
#include "daemon/runtime_state.h"
#include "rag/find_passages.h"

namespace vembra::commands {

using records::ChatCitation;
using records::ChatRetrievalStats;

// What an answer would rest on, without the answer.
static Result<std::pair<std::vector<ChatCitation>, ChatRetrievalStats>> hybrid_rag_search(
    Context const& context, std::string query, std::optional<std::string> vault, std::optional<uint64_t> limit)
{
    constexpr uint64_t DEFAULT_LIMIT = 8;
    daemon::DaemonRuntimeState& daemon = context.daemon;
    rag::RetrievalResult found = rag::decompose_query(daemon.rag_engine(), query,
        vault ? VaultId(*vault) : daemon.active_vault_id(), nullptr, limit.value_or(DEFAULT_LIMIT));
    return std::pair(std::move(found.passages), std::move(found.stats));
}

void add_search_commands(CommandRegistry& commands)
{
    commands.add("hybrid_rag_search", "Hybrid RAG search", {"query", "vaultId", "limit"}, hybrid_rag_search);
}

} // namespace vembra::commands
