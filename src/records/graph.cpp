#include "records/graph.h"

#include "crypto/labels.h"
#include "records/record.h"

namespace vembra::records {

RecordTable const& KgEntity::record()
{
    using E = KgEntity;
    static RecordTable const table("KgEntity", "kg_entities",
        {
            field(&E::entity_id, "entity_id"),
            field(&E::vault_id, "vault_id"),
            field(&E::canonical_name, "canonical_name")
                .encrypted()
                .found_by("canonical_name_hmac", crypto::labels::LOOKUP_ENTITY_NAME),
            field(&E::entity_type, "entity_type"),
            field(&E::summary, "summary").encrypted().on_update(Update::KeepIfMissing),
            field(&E::embedding_int8, "embedding_int8").or_left_out().on_update(Update::KeepIfMissing),
            field(&E::created_at_ms, "created_at_ms").on_update(Update::Keep),
            field(&E::updated_at_ms, "updated_at_ms"),
            field(&E::updated_at_hlc, "updated_at_hlc").without_json().as_stamp(),
        },
        ArrayForm::Whole);
    return table;
}

RecordTable const& KgRelation::record()
{
    using R = KgRelation;
    static RecordTable const table("KgRelation", "kg_relations",
        {
            field(&R::relation_id, "relation_id"),
            field(&R::vault_id, "vault_id").on_update(Update::Keep),
            field(&R::source_id, "source_id").on_update(Update::Keep),
            field(&R::target_id, "target_id").on_update(Update::Keep),
            field(&R::relation_type, "relation_type").on_update(Update::Keep),
            field(&R::weight, "weight"),
            field(&R::valid_from, "valid_from"),
            field(&R::valid_to, "valid_to"),
            field(&R::origin_artifact_id, "origin_artifact_id"),
            field(&R::origin_session_id, "origin_session_id"),
            field(&R::hlc_timestamp, "hlc_timestamp").as_stamp(),
        },
        ArrayForm::Whole);
    return table;
}

} // namespace vembra::records
