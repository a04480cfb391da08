#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::records {

class RecordTable;

// A decision, a note or another short record that the user keeps about the work. The texts that end in _json are kept
// as they came.
struct DecisionOrNote {
    std::string id;
    std::string vault_id = "personal";
    std::optional<std::string> project_id;
    std::optional<std::string> project_name;
    std::string title;
    std::string content;
    std::string category = "decision";
    std::string tags_json = "[]";
    std::optional<std::string> summary;
    std::string context_json = "{}";
    int64_t created_at = 0; // ms
    int64_t updated_at = 0; // 0 before it was ever changed
    std::optional<std::string> updated_at_hlc;

    static RecordTable const& record();
    bool operator==(DecisionOrNote const&) const = default;
};

// A statement learned from the user's material. One that no longer holds keeps its time and names its successor.
struct SemanticFactRecord {
    std::string fact_id;
    std::string vault_id;
    std::string subject;
    std::string predicate;
    std::string object_value;
    std::string fact_text;
    double confidence = 0.8;
    std::vector<std::string> source_ids;
    int64_t valid_from_ms = 0;
    std::optional<int64_t> valid_to_ms;
    std::optional<std::string> superseded_by_fact_id;
    int64_t created_at_ms = 0;
    int64_t updated_at_ms = 0;
    std::string hlc_timestamp;
    std::string origin_device_id;

    static RecordTable const& record();
    bool operator==(SemanticFactRecord const&) const = default;
};

// What the user does again and again when something happens.
struct ProceduralMemoryRecord {
    std::string proc_id;
    std::string vault_id;
    std::string trigger_pattern;
    std::string playbook_title;
    std::vector<std::string> steps;
    std::vector<std::string> commands;
    int64_t evidence_count = 1;
    double confidence = 0.75;
    int64_t last_observed_ms = 0;
    int64_t created_at_ms = 0;
    int64_t updated_at_ms = 0;
    std::string hlc_timestamp;
    std::string origin_device_id;

    static RecordTable const& record();
    bool operator==(ProceduralMemoryRecord const&) const = default;
};

} // namespace vembra::records
