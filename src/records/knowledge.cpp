#include "records/knowledge.h"

#include "crypto/labels.h"
#include "records/record.h"

namespace vembra::records {

RecordTable const& DecisionOrNote::record()
{
    using D = DecisionOrNote;
    static RecordTable const table("DecisionOrNote", "decisions_and_notes",
        {
            field(&D::id, "id"),
            field(&D::vault_id, "vault_id").or_default(),
            field(&D::project_id, "project_id"),
            field(&D::project_name, "project_name"),
            field(&D::title, "title").encrypted(),
            field(&D::content, "content").encrypted(),
            field(&D::category, "category").or_default(),
            field(&D::tags_json, "tags_json").or_default(),
            field(&D::summary, "summary").encrypted(),
            field(&D::context_json, "context_json").or_default().encrypted(),
            field(&D::created_at, "created_at"),
            field(&D::updated_at, "updated_at").or_default(),
            field(&D::updated_at_hlc, "updated_at_hlc").as_stamp(),
        });
    return table;
}

RecordTable const& SemanticFactRecord::record()
{
    using F = SemanticFactRecord;
    static RecordTable const table("SemanticFactRecord", "semantic_facts",
        {
            field(&F::fact_id, "fact_id"),
            field(&F::vault_id, "vault_id").on_update(Update::Keep),
            field(&F::subject, "subject").encrypted().found_by("subject_hmac", crypto::labels::LOOKUP_FACT_SUBJECT),
            field(&F::predicate, "predicate")
                .encrypted()
                .found_by("predicate_hmac", crypto::labels::LOOKUP_FACT_PREDICATE),
            field(&F::object_value, "object_value").encrypted(),
            field(&F::fact_text, "fact_text").encrypted(),
            field(&F::confidence, "confidence"),
            field(&F::source_ids, "source_ids").as_json_text(),
            field(&F::valid_from_ms, "valid_from_ms"),
            field(&F::valid_to_ms, "valid_to_ms"),
            field(&F::superseded_by_fact_id, "superseded_by_fact_id"),
            field(&F::created_at_ms, "created_at_ms").on_update(Update::Keep),
            field(&F::updated_at_ms, "updated_at_ms"),
            field(&F::hlc_timestamp, "hlc_timestamp").as_stamp(),
            field(&F::origin_device_id, "origin_device_id"),
        });
    return table;
}

RecordTable const& ProceduralMemoryRecord::record()
{
    using P = ProceduralMemoryRecord;
    static RecordTable const table("ProceduralMemoryRecord", "procedural_memories",
        {
            field(&P::proc_id, "proc_id"),
            field(&P::vault_id, "vault_id").on_update(Update::Keep),
            field(&P::trigger_pattern, "trigger_pattern")
                .encrypted()
                .found_by("trigger_hmac", crypto::labels::LOOKUP_PLAYBOOK_TRIGGER),
            field(&P::playbook_title, "playbook_title").encrypted(),
            field(&P::steps, "steps").as_json_text().encrypted(),
            field(&P::commands, "commands").as_json_text().encrypted(),
            field(&P::evidence_count, "evidence_count").on_update(Update::Greatest),
            field(&P::confidence, "confidence"),
            field(&P::last_observed_ms, "last_observed_ms").on_update(Update::Greatest),
            field(&P::created_at_ms, "created_at_ms").on_update(Update::Keep),
            field(&P::updated_at_ms, "updated_at_ms"),
            field(&P::hlc_timestamp, "hlc_timestamp").as_stamp(),
            field(&P::origin_device_id, "origin_device_id"),
        });
    return table;
}

} // namespace vembra::records
