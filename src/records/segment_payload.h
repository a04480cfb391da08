#pragma once

#include "records/chat.h"
#include "records/documents.h"
#include "records/graph.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "records/projects.h"
#include "records/session_columns.h"
#include "records/sync.h"

namespace vembra::records {

// Which of a backup's archives this is. They are numbered from 1; the first is written last, when it is known how many
// there are.
struct BackupPart {
    std::string backup_id;
    uint32_t number = 1;
    uint32_t count = 0; // told by the first

    static RecordTable const& record();
    bool operator==(BackupPart const&) const = default;
};

// The changes of one vault as one device wrote them: what a segment between devices and a backup archive hold.
struct VbzPayload {
    std::string vault_id;
    std::string origin_device_id;
    std::string start_hlc; // the first and the last clock stamp among the records
    std::string end_hlc;
    std::vector<std::string> dictionary; // of the sessions' texts
    ColumnarSessions sessions;
    std::vector<FocusBlock> focus_blocks;
    std::vector<SyncTombstoneRecord> tombstones;
    std::vector<DocumentArtifact> document_artifacts;
    std::vector<WorkAction> work_actions;
    std::vector<ChatThread> chat_threads;
    std::vector<ChatMessage> chat_messages;
    std::vector<KgEntity> kg_entities;
    std::vector<KgRelation> kg_relations;
    std::vector<DecisionOrNote> decisions_and_notes; // and what travels in their form
    std::vector<DocumentChunkV2> document_chunks;
    int64_t created_at_ms = 0;
    // Not in segments, nor in backups of earlier versions.
    std::optional<BackupPart> backup_part;
    std::vector<ProjectRecord> projects;
    std::vector<ProjectIntelligenceRecord> project_intelligence;

    static RecordTable const& record();
};

// Facts and playbooks have no list of their own in a payload, which older versions read too. They travel as decisions
// of these categories, whose content is the record as JSON.
inline constexpr std::string_view CARRIED_FACT = "__vembra_sync_semantic_fact_v1";
inline constexpr std::string_view CARRIED_PLAYBOOK = "__vembra_sync_procedural_memory_v1";
std::vector<DecisionOrNote> pack_memory_carriers(std::vector<DecisionOrNote> decisions,
    std::vector<SemanticFactRecord> const&, std::vector<ProceduralMemoryRecord> const&);
// A meeting travels so, too, with all that belongs to it.
inline constexpr std::string_view CARRIED_MEETING = "__vembra_sync_meeting_bundle_v1";
DecisionOrNote meeting_carrier(MeetingDetailPayload const&);

struct UnpackedDecisions {
    std::vector<DecisionOrNote> decisions;
    std::vector<SemanticFactRecord> facts;
    std::vector<ProceduralMemoryRecord> playbooks;
};
// What can't be read is left out. Meetings stay among the decisions.
UnpackedDecisions apply_memory_carriers(std::vector<DecisionOrNote>);

} // namespace vembra::records
