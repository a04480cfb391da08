#include "llm/documents/graph_harvest.h"

#include "base/log.h"
#include "base/text.h"
#include "graph/entities.h"
#include "graph/graph_draft.h"
#include "storage/program/audit_log.h"
#include "storage/storage.h"

#include <fmt/format.h>

namespace vembra::llm {

using records::DocumentArtifact;
using records::NeuralDocumentIntelligence;

// How one member of a record becomes a thing with a relation to the document.
struct Producer {
    std::string_view prefix; // of the thing's identifier
    std::string_view type;
    std::string_view summary; // {0} is the thing, {1} the document
    graph::GraphDraft::Relation relation;
    bool is_from_document = false;
};
static constexpr Producer PERSON {"person", "Person", "Author/Contributor of {1}", {"auth", "AUTHORED", 1.5f}};
static constexpr Producer ORGANISATION {"concept", "Concept", "Organization/Source for {1}", {"org", "AUTHORED", 1.2f}};
static constexpr Producer TOPIC {"concept", "Concept", "Concept referenced in {1}", {"ref", "REFERENCES", 1}, true};
static constexpr Producer TOOL {"dep", "Dependency", "Technology/Tool utilized in {1}", {"dep", "DEPENDS_ON", 1}, true};
static constexpr Producer PROJECT {
    "proj", "Project", "Project workspace: {0}", {"proj_art", "CONTAINS_ARTIFACT", 1.3f}};

void harvest_graph(storage::Storage& storage, vector::Embedder* embedder, DocumentArtifact const& artifact,
    NeuralDocumentIntelligence const& record, int64_t now_ms)
{
    VaultId const vault(artifact.vault_id);
    std::string const& id = artifact.artifact_id;
    std::string title(text::trim(text::trim(record.document_title).empty() ? artifact.title : record.document_title));
    if (title.empty())
        title = "Document";

    graph::GraphDraft draft({vault, artifact.first_seen_ms, now_ms, id});
    std::string const entity_id = "doc:" + id;
    auto const document = draft.add({entity_id, id}, "Document",
        graph::free_entity_name(storage, vault, {entity_id, "Document", title, artifact.first_seen_ms}),
        record.executive_summary);
    auto const add = [&](Producer const& producer, std::string_view item) {
        std::string_view const name = text::trim(item);
        if (name.empty())
            return;
        auto const thing =
            draft.add(producer.prefix, producer.type, name, fmt::format(fmt::runtime(producer.summary), name, title));
        if (producer.is_from_document)
            draft.relate(document, producer.relation, thing);
        else
            draft.relate(thing, producer.relation, document);
    };
    auto const add_all = [&](Producer const& producer, std::vector<std::string> const& items) {
        for (std::string const& item : items)
            add(producer, item);
    };
    add_all(PERSON, record.authors_or_creators);
    add(ORGANISATION, record.organization_or_source.value_or(""));
    add_all(TOPIC, record.key_topics);
    add_all(TOPIC, record.methodologies);
    add_all(TOOL, record.technologies_and_tools);
    add(PROJECT, artifact.project_name.value_or(""));

    size_t const entities = draft.entities.size();
    auto const written =
        graph::write_graph(storage, vault, std::move(draft.entities), std::move(draft.relations), embedder);
    if (!written) {
        log::warn(
            "vembra_neural", "Failed to harvest knowledge graph for artifact '{}': {}", id, written.error().message);
        return;
    }
    storage::note_audit_event(storage, vault, "KG_ENTITY_UPSERT",
        fmt::format("KG harvested {} entities and {} relations from document '{}' (id: {})", entities, *written,
            artifact.title, id));
}

} // namespace vembra::llm
