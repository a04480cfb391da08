#include "daemon/decisions.h"

#include "base/log.h"
#include "daemon/runtime_state.h"
#include "storage/documents/embeddings.h"
#include "storage/knowledge/decisions.h"

#include <array>
#include <fmt/format.h>

namespace vembra::daemon {

using records::DecisionOrNote;

static Result<void> embed(DaemonRuntimeState& daemon, DecisionOrNote const& decision)
{
    std::string const text = fmt::format("{}\n{}", decision.title, decision.content);
    auto const vectors = TRY(daemon.embedder().embed({text}));
    std::string const model = daemon.embedder().model_name();
    std::array const rows = {storage::Int8EmbeddingRow {
        .target_id = decision.id,
        .target_kind = records::EmbeddingTargetKind::Decision,
        .vault = VaultId(decision.vault_id),
        .model_name = model,
        .embedding = vectors.front(),
        .summary_text = text,
        .project_name = decision.project_name,
        .git_branch = {},
        .app_name = "Architecture Decision",
        .start_time = decision.created_at,
    }};
    return storage::upsert_int8_embeddings(daemon.storage(), rows, daemon.clock());
}

Result<DecisionOrNote> record_decision_or_note(DaemonRuntimeState& daemon, std::optional<std::string> project_name,
    std::string const& title, std::string const& content, std::string const& category,
    std::vector<std::string> const& tags)
{
    VaultId const vault = TRY(daemon.open_vault()).id;
    DecisionOrNote const decision =
        storage::new_decision_or_note(vault.text(), std::move(project_name), title, content, category, tags);
    TRY(storage::save_decision_or_note(daemon.storage(), decision));
    if (auto const embedded = embed(daemon, decision); !embedded)
        log::warn("daemon_state", "Failed to embed decision '{}': {}", decision.id, embedded.error().message);
    return decision;
}

} // namespace vembra::daemon
