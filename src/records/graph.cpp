#include "records/graph.h"

#include "records/record.h"

namespace vembra::records {

RecordTable const& KgEntity::record()
{
    using E = KgEntity;
    static RecordTable const table("KgEntity", "kg_entities",
        {
            field(&E::entity_id, "entity_id"),
            field(&E::vault_id, "vault_id"),
            field(&E::canonical_name, "canonical_name").encrypted(),
            field(&E::entity_type, "entity_type"),
            field(&E::summary, "summary").encrypted(),
            field(&E::embedding_int8, "embedding_int8").or_left_out(),
            field(&E::created_at_ms, "created_at_ms"),
            field(&E::updated_at_ms, "updated_at_ms"),
        });
    return table;
}

} // namespace vembra::records
