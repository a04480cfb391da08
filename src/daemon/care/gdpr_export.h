#pragma once

#include "connectors/calendar.h"
#include "records/activity.h"
#include "records/chat.h"
#include "records/documents.h"
#include "records/graph.h"
#include "records/knowledge.h"
#include "records/meetings.h"
#include "records/projects.h"
#include "records/vault_profile.h"
#include "storage/program/audit_log.h"

// Everything that a vault has recorded, for its owner to take along.
namespace vembra::daemon::compliance {

// A passage of a document as it was read.
struct ExportedPassage {
    std::string artifact_id;
    std::optional<std::string> section_heading;
    std::optional<uint64_t> page_number;
    std::string text;

    static records::RecordTable const& record();
};

struct GdprExportArchive {
    int64_t exported_at_ms = 0;
    std::string exported_at_iso;
    records::VaultProfile vault_profile;
    std::string device_id;
    uint64_t total_sessions = 0;
    uint64_t total_focus_blocks = 0;
    uint64_t total_documents = 0;
    uint64_t total_work_actions = 0;
    uint64_t total_chat_threads = 0;
    uint64_t total_chat_messages = 0;
    uint64_t total_meetings = 0;
    uint64_t total_audit_entries = 0;
    std::vector<records::ActivitySession> sessions;
    std::vector<records::FocusBlock> focus_blocks;
    std::vector<records::DocumentArtifact> document_artifacts;
    std::vector<records::WorkAction> work_actions;
    std::vector<records::ChatThread> chat_threads;
    std::vector<records::ChatMessage> chat_messages; // thread after thread
    std::vector<records::MeetingDetailPayload> meetings; // newest first
    std::vector<storage::AuditEntry> audit_log; // newest first
    std::vector<records::DecisionOrNote> decisions_and_notes; // newest first
    std::vector<records::SemanticFactRecord> semantic_facts;
    std::vector<records::ProceduralMemoryRecord> procedural_memories;
    std::vector<records::ProjectRecord> projects;
    std::vector<records::ProjectIntelligenceRecord> project_intelligence;
    std::vector<records::KgEntity> kg_entities;
    std::vector<records::KgRelation> kg_relations;
    std::vector<connectors::CalendarEventRecord> calendar_events;
    std::vector<ExportedPassage> document_passages; // of documents whose files don't lie here

    static records::RecordTable const& record();
};

Result<GdprExportArchive> gather_gdpr_export(storage::Storage&, VaultId const&); // all of it, as it is at one moment

std::string build_gdpr_export_archive(GdprExportArchive const&); // JSON for programs
std::string build_gdpr_export_report(GdprExportArchive const&); // Markdown for people, with the first of each list

} // namespace vembra::daemon::compliance
