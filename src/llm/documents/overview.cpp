#include "llm/documents/overview.h"

#include "base/text.h"
#include "llm/documents/executive_summary.h"
#include "llm/documents/graph_harvest.h"
#include "llm/documents/written_passage.h"
#include "records/record.h"
#include "rules/secrets.h"
#include "storage/documents/documents.h"

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace vembra::llm {

using records::DocumentArtifact;
using records::NeuralDocumentIntelligence;
using storage::Connection;

static constexpr std::string_view HEADING = "Neural Intelligence Overview"; // by which readers know the passage

std::string overview_chunk_id(std::string_view artifact_id)
{
    return fmt::format("{}#intel_overview", artifact_id);
}

std::string overview_markdown(NeuralDocumentIntelligence const& record)
{
    std::string text = "### 📄 Vivade Duvavada Daviverovode Overview\n\n";
    auto const add_list = [&](std::string_view name, std::vector<std::string> const& items) {
        if (!items.empty())
            text += fmt::format("**{}:** {}\n", name, text::join(items, ", "));
    };
    text += fmt::format("**Document Title:** {}\n", record.document_title);
    add_list("Author(s) / Creator(s)", record.authors_or_creators);
    if (record.organization_or_source)
        text += fmt::format("**Organization / Source:** {}\n", *record.organization_or_source);
    text += fmt::format("**Document Classification:** {}\n\n", record.document_type);
    text += fmt::format("**Executive Summary:**\n{}\n\n", record.executive_summary);
    add_list("Core Topics", record.key_topics);
    add_list("Technologies & Tools", record.technologies_and_tools);
    add_list("Methodologies", record.methodologies);
    add_list("Key Results & Metrics", record.quantitative_results);
    if (!record.key_takeaways.empty()) {
        text += "\n**Key Takeaways:**\n";
        for (std::string const& takeaway : record.key_takeaways)
            text += fmt::format("- {}\n", takeaway);
    }
    return text;
}

// What else is noted there belongs to those who read the document's file.
static std::string metadata_with(std::optional<std::string> const& stored, NeuralDocumentIntelligence const& record)
{
    using nlohmann::json;
    json metadata = json::parse(stored.value_or("{}"), nullptr, false);
    if (!metadata.is_object())
        metadata = json::object();
    metadata.update(json::parse(records::serialize(record)));
    return metadata.dump();
}

// Vectors of the document's passages are described by its title.
static Result<void> write_title(
    Connection& db, std::string_view artifact_id, std::string_view title, std::string_view metadata)
{
    TRY(db.run("UPDATE document_artifacts SET title = ?1, metadata_json = ?2 WHERE artifact_id = ?3", title, metadata,
        artifact_id));
    // A passage is named after its document, a "#" and its number; "$" is the character after "#".
    TRY(db.run("UPDATE session_embeddings_int8 SET app_name = ?1 WHERE target_id > ?2 || '#' AND target_id < ?2 || '$'",
        title, artifact_id));
    return {};
}

Result<void> publish_overview(storage::Storage& storage, vector::Embedder* embedder, Clock const& clock,
    std::string_view artifact_id, NeuralDocumentIntelligence record)
{
    constexpr size_t SHORTEST_SUMMARY = 50;
    auto found = TRY(storage::find_artifact_in_vaults(storage, artifact_id));
    if (!found)
        return fail(ErrorCode::NotFound, "The document is no longer there.");
    DocumentArtifact& artifact = *found;
    if (text::trim(record.document_title).empty())
        record.document_title = artifact.title;
    if (text::char_len(text::trim(record.executive_summary)) < SHORTEST_SUMMARY)
        record.executive_summary = extract_executive_summary(
            record.executive_summary, record.document_title, records::DocumentSourceKind::Pdf);
    record.executive_summary = rules::redact_secrets(record.executive_summary);

    std::string const metadata = metadata_with(artifact.metadata_json, record);
    TRY(storage.write(VaultId(artifact.vault_id),
        [&](Connection& db) { return write_title(db, artifact_id, record.document_title, metadata); }));
    artifact.title = record.document_title;

    std::string const source =
        artifact.file_path_or_url.empty() ? "" : fmt::format(" | Source: {}", artifact.file_path_or_url);
    TRY(store_written_passage(storage, embedder, clock,
        {
            .document = artifact,
            .chunk_id = overview_chunk_id(artifact_id),
            .heading = HEADING,
            .context = fmt::format("[Document: {} | Section: {}{}]", record.document_title, HEADING, source),
            .text = overview_markdown(record),
            .label = HEADING,
            .category = records::AppCategory::Research,
        }));
    harvest_graph(storage, embedder, artifact, record, clock.now_ms());
    return {};
}

} // namespace vembra::llm
