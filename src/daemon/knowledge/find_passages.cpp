#include "daemon/knowledge/find_passages.h"

#include "daemon/runtime/runtime_state.h"
#include "enterprise/device/device.h"
#include "enterprise/spaces/search.h"
#include "storage/program/enterprise_state.h"

namespace vembra::daemon {

static Result<bool> is_kept_elsewhere(storage::Storage& storage, VaultId const& vault)
{
    if (!vault.is_isolated())
        return false;
    return TRY(storage.read_system([&](storage::Connection& system) {
        return storage::load_enterprise_state_of(system, vault);
    })).zero_disk();
}

static Result<rag::RetrievalResult> ask_organisation(
    DaemonRuntimeState& daemon, std::string_view question, VaultId const& vault, size_t limit)
{
    return enterprise::query_team_spaces(TRY(daemon.device().control_plane_of(vault)), question, vault, limit);
}

rag::RetrievalResult find_passages(DaemonRuntimeState& daemon, std::string_view question, VaultId const& vault,
    rag::ForegroundSample const* foreground, size_t limit)
{
    if (!is_kept_elsewhere(daemon.storage(), vault).value_or(false))
        return rag::decompose_query(daemon.rag_engine(), question, vault, foreground, limit);
    auto found = ask_organisation(daemon, question, vault, limit);
    if (found)
        return std::move(*found);
    rag::RetrievalResult nothing;
    nothing.stats.diagnostic_message =
        "The organisation keeps this memory, and can't be asked: " + found.error().message;
    return nothing;
}

} // namespace vembra::daemon
