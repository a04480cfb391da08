#include "llm/projects/overview.h"

#include "base/log.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "graph/entities.h"
#include "graph/workspace/workspace_graph.h"
#include "llm/documents/written_passage.h"
#include "records/record.h"
#include "storage/activity/project_intelligence.h"
#include "storage/documents/documents.h"
#include "storage/program/audit_log.h"
#include "storage/program/device_id.h"

#include <fmt/format.h>

namespace vembra::llm {

using records::AppCategory;
using records::NeuralWorkspaceIntelligence;

static constexpr std::string_view HEADING = "Neural Workspace Intelligence"; // by which readers know the passage

std::string workspace_markdown(NeuralWorkspaceIntelligence const& record)
{
    std::string text = fmt::format("### 🚀 Neural Workspace & Project Intelligence: {}\n\n", record.project_name);
    text += fmt::format("**Domain:** {}\n", record.domain);
    if (!record.primary_objective.empty())
        text += fmt::format("**Primary Objective:** {}\n", record.primary_objective);
    text += fmt::format("**Active Focus State:** {}\n\n", record.active_focus_state);
    text += fmt::format("**Executive Architecture & Overview:**\n{}\n\n", record.executive_summary);
    auto const add_line = [&](std::string_view name, std::vector<std::string> const& items) {
        if (!items.empty())
            text += fmt::format("**{}:** {}\n", name, text::join(items, ", "));
    };
    add_line("Tech Stack & Tools", record.tech_stack_and_tools);
    add_line("Key Components & Artifacts", record.components_or_artifacts);
    add_line("Methodologies & Patterns", record.methodologies);
    auto const add_list = [&](std::string_view name, std::vector<std::string> const& items) {
        if (!items.empty())
            text += fmt::format("\n**{}:**\n- {}\n", name, text::join(items, "\n- "));
    };
    add_list("Recent Achievements", record.recent_achievements);
    add_list("Next Steps & Active Tasks", record.next_steps_and_todos);
    return text;
}

static AppCategory category_of(std::string_view domain)
{
    if (domain == "Software Engineering" || domain == "Software Development" || domain == "System Engineering")
        return AppCategory::Coding;
    if (domain == "UI/UX Design" || domain == "Creative & 3D")
        return AppCategory::Design;
    if (domain == "Academic Research")
        return AppCategory::Research;
    return domain == "Product Planning" ? AppCategory::ProjectManagement : AppCategory::General;
}

Result<void> publish_workspace_intelligence(storage::Storage& storage, vector::Embedder* embedder, Clock const& clock,
    VaultId const& vault, NeuralWorkspaceIntelligence const& record)
{
    constexpr size_t ID_DIGITS = 16;
    std::string const& name = record.project_name;
    std::string const json = records::serialize(record);
    int64_t const updated_ms = record.updated_at_ms > 0 ? record.updated_at_ms : clock.now_ms();
    TRY(storage::store_project_intelligence(storage, vault,
        {
            .project_id = "project_" + crypto::blake3_hex(bytes_of(name)).substr(0, ID_DIGITS),
            .project_name = name,
            .vault_id = vault.text(),
            .domain = record.domain,
            .primary_objective = record.primary_objective,
            .executive_summary = record.executive_summary,
            .active_focus_state = record.active_focus_state,
            .tech_stack_json = records::serialize(record.tech_stack_and_tools),
            .components_json = records::serialize(record.components_or_artifacts),
            .methodologies_json = records::serialize(record.methodologies),
            .recent_achievements_json = records::serialize(record.recent_achievements),
            .next_steps_json = records::serialize(record.next_steps_and_todos),
            .suggested_questions_json = records::serialize(record.suggested_questions),
            .raw_metadata_json = json,
            .updated_at_ms = updated_ms,
        }));

    std::string const text = workspace_markdown(record);
    records::DocumentArtifact const artifact {
        .artifact_id = fmt::format("project#{}", name),
        .vault_id = vault.text(),
        .source_kind = records::DocumentSourceKind::Markdown,
        .title = fmt::format("Project Intelligence: {}", name),
        .file_path_or_url = fmt::format("vembra://project/{}", name),
        .project_name = name,
        .content_blake3 = crypto::blake3_hex(bytes_of(text)),
        .byte_len = text.size(),
        .chunk_count = 1,
        .first_seen_ms = updated_ms,
        .last_accessed_ms = updated_ms,
        .origin_device_id = storage::get_or_create_device_id(storage).value_or("dev_localnode"),
        .metadata_json = json,
    };
    TRY(storage::save_document_artifact(storage, artifact));
    return store_written_passage(storage, embedder, clock,
        {
            .document = artifact,
            .chunk_id = fmt::format("project#{}#intel_overview", name),
            .heading = HEADING,
            .context = fmt::format("[Project: {} | Section: {}]", name, HEADING),
            .text = text,
            .label = "Workspace Intelligence",
            .category = category_of(record.domain),
        });
}

bool harvest_workspace_graph(storage::Storage& storage, vector::Embedder* embedder, Clock const& clock,
    VaultId const& vault, WorkspaceContextBundle const& bundle, NeuralWorkspaceIntelligence const& record)
{
    constexpr std::string_view TARGET = "vembra_neural";
    std::string const branch(text::trim(bundle.last_branch.value_or("")));
    auto draft = graph::extract_workspace_graph(
        vault, {bundle.root_path.value_or(""), branch, bundle.document_titles, bundle.filter}, record, clock.now_ms());
    size_t const entities = draft.entities.size();
    auto const written = graph::write_graph(storage, vault, std::move(draft.entities), draft.relations, embedder);
    if (!written) {
        log::warn(TARGET, "Failed to harvest knowledge graph for a workspace: {}", written.error().message);
        return false;
    }
    if (!branch.empty()) {
        if (auto const closed = graph::close_superseded_relations(storage, draft.relations.back()); !closed)
            log::warn(TARGET, "An earlier branch still counts as the current one: {}", closed.error().message);
    }
    storage::note_audit_event(storage, vault, "KG_ENTITY_UPSERT",
        fmt::format(
            "KG harvested {} entities and {} relations from workspace '{}'", entities, *written, record.project_name));
    return true;
}

} // namespace vembra::llm
