#include "llm/documents/graph_harvest.h"

#include "base/log.h"
#include "base/text.h"
#include "graph/entities.h"
#include "graph/identifiers.h"
#include "storage/program/audit_log.h"
#include "storage/storage.h"

#include <fmt/format.h>
#include <map>

namespace vembra::llm {

using records::DocumentArtifact;
using records::KgEntity;
using records::KgRelation;
using records::NeuralDocumentIntelligence;

namespace {

enum class Direction { ToDocument, FromDocument };

// How one member of a record becomes a thing with a relation to the document.
struct Producer {
    std::string_view prefix; // of the thing's identifier
    std::string_view type;
    std::string_view summary; // {0} is the thing, {1} the document
    std::string_view relation_prefix;
    std::string_view relation;
    Direction direction;
    float weight;
};
constexpr Producer PERSON {
    "person", "Person", "Author/Contributor of {1}", "auth", "AUTHORED", Direction::ToDocument, 1.5f};
constexpr Producer ORGANISATION {
    "concept", "Concept", "Organization/Source for {1}", "org", "AUTHORED", Direction::ToDocument, 1.2f};
constexpr Producer TOPIC {
    "concept", "Concept", "Concept referenced in {1}", "ref", "REFERENCES", Direction::FromDocument, 1};
constexpr Producer TOOL {
    "dep", "Dependency", "Technology/Tool utilized in {1}", "dep", "DEPENDS_ON", Direction::FromDocument, 1};
constexpr Producer PROJECT {
    "proj", "Project", "Project workspace: {0}", "proj_art", "CONTAINS_ARTIFACT", Direction::ToDocument, 1.3f};

class Harvest {
public:
    Harvest(DocumentArtifact const& artifact, NeuralDocumentIntelligence const& record, int64_t now_ms)
        : m_artifact(artifact)
        , m_vault(artifact.vault_id)
        , m_title(text::trim(text::trim(record.document_title).empty() ? artifact.title : record.document_title))
        , m_now_ms(now_ms)
    {
        std::string_view const short_id =
            std::string_view(artifact.artifact_id).substr(0, text::char_boundary(artifact.artifact_id, 8));
        add_entity(m_document,
            m_title.empty() ? fmt::format("Document {}", short_id) : fmt::format("{} [{}]", m_title, short_id),
            "Document", record.executive_summary);
    }

    void add(Producer const& producer, std::string_view item)
    {
        std::string const name(text::trim(item));
        if (name.empty())
            return;
        auto const [known, is_new] = m_ids.try_emplace({text::ascii_lower(name), producer.type});
        if (is_new) {
            known->second = graph::entity_id(m_vault, producer.prefix, name);
            add_entity(known->second, name, producer.type, fmt::format(fmt::runtime(producer.summary), name, m_title));
        }
        bool const from_document = producer.direction == Direction::FromDocument;
        std::string const& id = m_artifact.artifact_id;
        relations.push_back({
            .relation_id = graph::relation_id(
                m_vault, producer.relation_prefix, from_document ? id : name, from_document ? name : id),
            .vault_id = m_vault.text(),
            .source_id = from_document ? m_document : known->second,
            .target_id = from_document ? known->second : m_document,
            .relation_type = std::string(producer.relation),
            .weight = producer.weight,
            .valid_from = m_artifact.first_seen_ms,
            .origin_artifact_id = id,
        });
    }
    void add(Producer const& producer, std::vector<std::string> const& items)
    {
        for (std::string const& item : items)
            add(producer, item);
    }

    std::vector<KgEntity> entities;
    std::vector<KgRelation> relations;

private:
    void add_entity(std::string const& id, std::string name, std::string_view type, std::string summary)
    {
        entities.push_back({
            .entity_id = id,
            .vault_id = m_vault.text(),
            .canonical_name = std::move(name),
            .entity_type = std::string(type),
            .summary = std::move(summary),
            .created_at_ms = m_artifact.first_seen_ms,
            .updated_at_ms = m_now_ms,
        });
    }

    DocumentArtifact const& m_artifact;
    VaultId const m_vault;
    std::string const m_document = "doc:" + m_artifact.artifact_id;
    std::string const m_title;
    int64_t const m_now_ms;
    std::map<std::pair<std::string, std::string_view>, std::string> m_ids; // by name and type
};

} // namespace

void harvest_graph(storage::Storage& storage, vector::Embedder* embedder, DocumentArtifact const& artifact,
    NeuralDocumentIntelligence const& record, int64_t now_ms)
{
    Harvest harvest(artifact, record, now_ms);
    harvest.add(PERSON, record.authors_or_creators);
    harvest.add(ORGANISATION, record.organization_or_source.value_or(""));
    harvest.add(TOPIC, record.key_topics);
    harvest.add(TOPIC, record.methodologies);
    harvest.add(TOOL, record.technologies_and_tools);
    harvest.add(PROJECT, artifact.project_name.value_or(""));
    VaultId const vault(artifact.vault_id);
    size_t const entities = harvest.entities.size();
    auto const written =
        graph::write_graph(storage, vault, std::move(harvest.entities), std::move(harvest.relations), embedder);
    if (!written) {
        log::warn("vembra_neural", "Failed to harvest knowledge graph for artifact '{}': {}", artifact.artifact_id,
            written.error().message);
        return;
    }
    (void)storage::compliance::append_audit_event(storage, vault, "KG_ENTITY_UPSERT",
        fmt::format("KG harvested {} entities and {} relations from document '{}' (id: {})", entities, *written,
            artifact.title, artifact.artifact_id));
}

} // namespace vembra::llm
