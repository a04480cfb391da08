#include "daemon/knowledge/decisions.h"

#include "base/log.h"
#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "graph/entities.h"
#include "graph/graph_draft.h"
#include "ingestor/record_vectors.h"
#include "storage/knowledge/decisions.h"

#include <fmt/format.h>

namespace vembra::daemon {

using records::DecisionOrNote;

// The decision joins the knowledge graph, at its project. Earlier decisions still hold beside it.
static Result<size_t> harvest(DaemonRuntimeState& daemon, DecisionOrNote const& decision)
{
    VaultId const vault(decision.vault_id);
    graph::GraphDraft draft({vault, decision.created_at, decision.created_at, std::nullopt});
    std::string const id = "decision:" + decision.id;
    auto const entity = draft.add({id, decision.id}, "Decision",
        graph::free_entity_name(daemon.storage(), vault, {id, "Decision", decision.title, decision.created_at}),
        decision.content);
    if (std::string const name(text::trim(decision.project_name.value_or(""))); !name.empty()) {
        auto const project = draft.add("proj", "Project", name, fmt::format("Project workspace: {}", name));
        draft.relate(project, {"pdec", "CONTAINS_ARTIFACT", 1.4f}, entity);
        draft.relate(entity, {"decided", "DECIDED_FOR", 1.5f}, project);
    }
    return graph::write_graph(
        daemon.storage(), vault, std::move(draft.entities), std::move(draft.relations), &daemon.embedder());
}

void make_findable(DaemonRuntimeState& daemon, DecisionOrNote const& decision)
{
    auto const embedded = ingestor::embed_record(daemon.storage(), daemon.embedder(), VaultId(decision.vault_id),
        records::EmbeddingTargetKind::Decision, decision.id);
    if (!embedded)
        log::warn("daemon_state", "Failed to embed decision '{}': {}", decision.id, embedded.error().message);
    if (auto const known = harvest(daemon, decision); !known)
        log::warn("daemon_state", "Failed to upsert Decision KG entity '{}': {}", decision.id, known.error().message);
}

Result<DecisionOrNote> record_decision_or_note(DaemonRuntimeState& daemon, VaultId const& vault,
    std::optional<std::string> project_name, std::string const& title, std::string const& content,
    std::string const& category, std::vector<std::string> const& tags)
{
    PrivacyGate& gate = daemon.privacy_gate();
    DecisionOrNote const decision = storage::new_decision_or_note(
        vault.text(), std::move(project_name), gate.redact(title), gate.redact(content), text::trim(category), tags);
    TRY(storage::save_decision_or_note(daemon.storage(), decision));
    make_findable(daemon, decision);
    return decision;
}

} // namespace vembra::daemon
