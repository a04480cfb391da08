#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vembra::records {

class RecordTable;

// A project as it is listed, with the time that went into it.
struct ProjectRecord {
    std::string id;
    std::string name;
    std::optional<std::string> root_path;
    std::optional<std::string> git_remote;
    std::optional<std::string> last_branch;
    std::string color_hex;
    uint64_t session_count = 0;
    int64_t total_duration_seconds = 0;
    std::optional<std::string> neural_metadata_json;

    static RecordTable const& record();
    bool operator==(ProjectRecord const&) const = default;
};

// What was worked out about a project. The texts that end in _json are kept as they came.
struct ProjectIntelligenceRecord {
    std::string project_id;
    std::string project_name;
    std::string vault_id;
    std::string domain;
    std::string primary_objective;
    std::string executive_summary;
    std::string active_focus_state;
    std::string tech_stack_json = "[]";
    std::string components_json = "[]";
    std::string methodologies_json = "[]";
    std::string recent_achievements_json = "[]";
    std::string next_steps_json = "[]";
    std::string suggested_questions_json = "[]";
    std::string raw_metadata_json = "{}";
    int64_t updated_at_ms = 0;
    std::string hlc_timestamp;
    std::optional<std::string> architecture_summary;
    std::optional<std::string> technologies_json;
    std::optional<std::string> key_modules_json;

    static RecordTable const& record();
    bool operator==(ProjectIntelligenceRecord const&) const = default;
};

} // namespace vembra::records
