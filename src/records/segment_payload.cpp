#include "records/segment_payload.h"

#include "base/log.h"
#include "records/record.h"

namespace vembra::records {

RecordTable const& BackupPart::record()
{
    using P = BackupPart;
    static RecordTable const table("BackupPart", "",
        {
            field(&P::backup_id, "backup_id"),
            field(&P::number, "number"),
            field(&P::count, "count"),
        });
    return table;
}

RecordTable const& VbzPayload::record()
{
    using P = VbzPayload;
    auto const member = [](auto pointer, std::string_view key) { return field(pointer, key).as(key); };
    static RecordTable const table("VbzPayload", "",
        {
            member(&P::vault_id, "vault_id"),
            member(&P::origin_device_id, "origin_device_id"),
            member(&P::start_hlc, "start_hlc"),
            member(&P::end_hlc, "end_hlc"),
            member(&P::dictionary, "dictionary"),
            member(&P::sessions, "sessions"),
            member(&P::focus_blocks, "focus_blocks"),
            member(&P::tombstones, "tombstones"),
            member(&P::document_artifacts, "document_artifacts").or_default(),
            member(&P::work_actions, "work_actions").or_default(),
            member(&P::chat_threads, "chat_threads").or_default(),
            member(&P::chat_messages, "chat_messages").or_default(),
            member(&P::kg_entities, "kg_entities").or_default(),
            member(&P::kg_relations, "kg_relations").or_default(),
            member(&P::decisions_and_notes, "decisions_and_notes").or_default(),
            member(&P::document_chunks, "document_chunks").or_default(),
            member(&P::created_at_ms, "created_at_ms"),
            member(&P::backup_part, "backup_part").or_default().or_left_out(),
            member(&P::projects, "projects").or_default().or_left_out(),
            member(&P::project_intelligence, "project_intelligence").or_default().or_left_out(),
        });
    return table;
}

template <typename Record>
static DecisionOrNote carrier_of(
    Record const& record, std::string_view category, std::string const& id, std::string const& title)
{
    return {.id = id,
        .vault_id = record.vault_id,
        .title = title,
        .content = serialize(record),
        .category = std::string(category),
        .created_at = record.created_at_ms,
        .updated_at = record.updated_at_ms,
        .updated_at_hlc = record.hlc_timestamp};
}

std::vector<DecisionOrNote> pack_memory_carriers(std::vector<DecisionOrNote> decisions,
    std::vector<SemanticFactRecord> const& facts, std::vector<ProceduralMemoryRecord> const& playbooks)
{
    for (SemanticFactRecord const& fact : facts)
        decisions.push_back(carrier_of(fact, CARRIED_FACT, "__sync_sf:" + fact.fact_id, fact.subject));
    for (ProceduralMemoryRecord const& playbook : playbooks)
        decisions.push_back(
            carrier_of(playbook, CARRIED_PLAYBOOK, "__sync_pm:" + playbook.proc_id, playbook.playbook_title));
    return decisions;
}

DecisionOrNote meeting_carrier(MeetingDetailPayload const& detail)
{
    MeetingRecord const& meeting = detail.meeting;
    return {.id = "__sync_mtg:" + meeting.id,
        .vault_id = meeting.vault_id,
        .project_id = meeting.project_id,
        .project_name = detail.project_name,
        .title = meeting.title,
        .content = serialize(detail),
        .category = std::string(CARRIED_MEETING),
        .created_at = meeting.started_at_ms,
        .updated_at = meeting.ended_at_ms.value_or(meeting.started_at_ms),
        .updated_at_hlc = meeting.hlc_timestamp};
}

template <typename Record>
static void unpack(DecisionOrNote const& carrier, std::string_view kind, std::vector<Record>& unpacked)
{
    if (auto record = deserialize<Record>(carrier.content))
        unpacked.push_back(std::move(*record));
    else
        log::warn(
            "vembra_sync", "Failed to deserialize {} carrier: {} id={}", kind, record.error().message, carrier.id);
}

UnpackedDecisions apply_memory_carriers(std::vector<DecisionOrNote> decisions)
{
    UnpackedDecisions unpacked;
    for (DecisionOrNote& decision : decisions) {
        if (decision.category == CARRIED_FACT)
            unpack(decision, "semantic_fact", unpacked.facts);
        else if (decision.category == CARRIED_PLAYBOOK)
            unpack(decision, "procedural_memory", unpacked.playbooks);
        else
            unpacked.decisions.push_back(std::move(decision));
    }
    return unpacked;
}

} // namespace vembra::records
