#include "graph/graph_draft.h"

#include "base/text.h"
#include "graph/identifiers.h"

namespace vembra::graph {

GraphDraft::Thing GraphDraft::add(
    std::string_view prefix, std::string_view type, std::string_view name, std::string summary)
{
    name = text::trim(name);
    auto const [known, is_new] = m_ids.try_emplace({text::ascii_lower(name), std::string(type)});
    if (is_new) {
        known->second = entity_id(m_source.vault, prefix, name);
        add(Thing {known->second, {}}, type, std::string(name), std::move(summary));
    }
    return {known->second, std::string(name)};
}

GraphDraft::Thing GraphDraft::add(Thing thing, std::string_view type, std::string canonical_name, std::string summary)
{
    entities.push_back({
        .entity_id = thing.id,
        .vault_id = m_source.vault.text(),
        .canonical_name = std::move(canonical_name),
        .entity_type = std::string(type),
        .summary = std::move(summary),
        .created_at_ms = m_source.first_seen_ms,
        .updated_at_ms = m_source.now_ms,
    });
    return thing;
}

void GraphDraft::relate(Thing const& from, Relation const& relation, Thing const& to)
{
    relations.push_back({
        .relation_id = relation_id(m_source.vault, relation.prefix, from.name, to.name),
        .vault_id = m_source.vault.text(),
        .source_id = from.id,
        .target_id = to.id,
        .relation_type = std::string(relation.type),
        .weight = relation.weight,
        .valid_from = m_source.first_seen_ms,
        .origin_artifact_id = m_source.artifact_id,
    });
}

} // namespace vembra::graph
