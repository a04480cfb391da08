#include "commands/knowledge_commands.h"

#include "commands/registry.h"
#include "daemon/capture/tracker.h"
#include "daemon/knowledge/decisions.h"
#include "daemon/knowledge/document_overviews.h"
#include "daemon/knowledge/project_intelligence.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/activity/projects.h"
#include "storage/documents/documents.h"
#include "storage/erasure/purge.h"
#include "storage/knowledge/decisions.h"
#include "storage/knowledge/graph.h"

#include <algorithm>

namespace vembra::commands {

using records::NeuralDocumentIntelligence;
using records::NeuralWorkspaceIntelligence;
using records::ProjectIntelligenceRecord;
using storage::ColumnCipher;
using storage::Connection;

namespace {
VaultId vault_or_active(Context const& context, std::optional<std::string> const& vault_id)
{
    return vault_id ? VaultId(*vault_id) : context.daemon.active_vault_id();
}

Result<storage::KnowledgeGraphSubgraph> query_knowledge_graph(
    Context const& context, std::string seed, std::optional<std::string> vault_id, std::optional<uint64_t> hops)
{
    constexpr uint64_t USUAL_HOPS = 2, MOST_HOPS = 5;
    constexpr size_t MOST_ENTITIES = 100;
    uint64_t const depth = std::clamp<uint64_t>(hops.value_or(USUAL_HOPS), 1, MOST_HOPS);
    return context.daemon.storage().read(vault_or_active(context, vault_id),
        [&](Connection& db, ColumnCipher const& cipher) -> Result<storage::KnowledgeGraphSubgraph> {
            auto const entity = TRY(storage::find_kg_entity(db, cipher, seed));
            if (!entity)
                return storage::KnowledgeGraphSubgraph {.hop_count = depth};
            return storage::load_entity_neighbourhood(db, cipher, *entity, depth, MOST_ENTITIES);
        });
}

Result<std::vector<records::KgEntity>> get_kg_entities(
    Context const& context, std::optional<std::string> vault_id, std::optional<std::string> entity_type)
{
    return context.daemon.storage().read(vault_or_active(context, vault_id),
        [&](Connection& db, ColumnCipher const& cipher) { return storage::list_kg_entities(db, cipher, entity_type); });
}

Result<std::optional<NeuralDocumentIntelligence>> get_document_intelligence(
    Context const& context, std::string artifact_id)
{
    auto const document = TRY(storage::find_artifact_in_vaults(context.daemon.storage(), artifact_id));
    auto record = records::read_document_intelligence(document ? document->metadata_json.value_or("") : "");
    return record ? std::optional(std::move(*record)) : std::nullopt;
}

Result<NeuralDocumentIntelligence> reanalyze_document_intelligence(Context const& context, std::string artifact_id)
{
    return context.daemon.overviews().analyze(artifact_id, context.stop);
}

Result<std::vector<records::DecisionOrNote>> list_decisions(
    Context const& context, std::optional<std::string> project_name, std::optional<uint64_t> limit)
{
    return storage::list_decisions(
        context.daemon.storage(), context.daemon.active_vault_id(), project_name, limit.value_or(0));
}

Result<records::DecisionOrNote> record_decision(Context const& context, std::optional<std::string> project_name,
    std::string title, std::string content, std::optional<std::string> category,
    std::optional<std::vector<std::string>> tags)
{
    VaultId const vault = TRY(context.daemon.open_vault()).id;
    return daemon::record_decision_or_note(context.daemon, vault, project_name, title, content,
        category.value_or("decision"), tags.value_or(std::vector<std::string>()));
}

Result<void> delete_decision(Context const& context, std::string id)
{
    storage::Storage& storage = context.daemon.storage();
    VaultId const vault = context.daemon.active_vault_id();
    if (!TRY(storage::forget_record(storage, vault, storage::RecordKind::Decision, id)))
        return fail(ErrorCode::NotFound, "There is no such decision in this vault");
    return {};
}

Result<void> delete_document(Context const& context, std::string artifact_id)
{
    storage::Storage& storage = context.daemon.storage();
    VaultId const vault = context.daemon.active_vault_id();
    if (!TRY(storage::forget_record(storage, vault, storage::RecordKind::Document, artifact_id)))
        return fail(ErrorCode::NotFound, "There is no such document in this vault");
    context.daemon.work_actions().forget();
    return {};
}

Result<std::vector<records::ProjectRecord>> get_tracked_projects(Context const& context)
{
    context.daemon.activity().flush();
    return context.daemon.storage().read(context.daemon.active_vault_id(),
        [](Connection& db, ColumnCipher const& cipher) { return storage::list_projects(db, cipher); });
}

Result<NeuralWorkspaceIntelligence> analyze_workspace_intelligence(Context const& context, std::string project_name)
{
    return context.daemon.projects().extract(project_name, context.stop);
}

Result<std::vector<ProjectIntelligenceRecord>> list_all_project_intelligence(Context const& context)
{
    return context.daemon.storage().read(context.daemon.active_vault_id(), storage::list_project_intelligence);
}

Result<std::optional<ProjectIntelligenceRecord>> get_project_intelligence(
    Context const& context, std::string project_name)
{
    return context.daemon.storage().read(
        context.daemon.active_vault_id(), [&](Connection& db, ColumnCipher const& cipher) {
            return storage::get_project_intelligence(db, cipher, project_name);
        });
}
} // namespace

void add_knowledge_commands(CommandRegistry& commands)
{
    commands.add(
        "query_knowledge_graph", "Query knowledge graph", {"seedEntity", "vaultId", "hops"}, query_knowledge_graph);
    commands.add("get_kg_entities", "Get KG entities", {"vaultId", "entityType"}, get_kg_entities);
    commands.add("get_document_intelligence", "Get document intelligence", {"artifactId"}, get_document_intelligence);
    commands.add("reanalyze_document_intelligence", "Document intelligence persist", {"artifactId"},
        reanalyze_document_intelligence);
    commands.add("list_decisions", "List decisions", {"projectName", "limit"}, list_decisions);
    commands.add(
        "record_decision", "Record decision", {"projectName", "title", "content", "category", "tags"}, record_decision);
    commands.add("delete_decision", "Delete decision", {"id"}, delete_decision);
    commands.add("delete_document", "Delete document", {"artifactId"}, delete_document);
    commands.add("get_tracked_projects", "Tracked projects", {}, get_tracked_projects);
    for (std::string_view const name : {"reanalyze_project_intelligence", "analyze_workspace_intelligence"})
        commands.add(name, "Workspace intelligence persist", {"projectName"}, analyze_workspace_intelligence);
    commands.add("list_all_project_intelligence", "List project intelligence", {}, list_all_project_intelligence);
    commands.add("get_project_intelligence", "Get project intelligence", {"projectName"}, get_project_intelligence);
}

} // namespace vembra::commands
