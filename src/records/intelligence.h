#pragma once

#include "base/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::records {

class RecordTable;

// What one document is about. It is kept with the document, and written by a language model or without one.
struct NeuralDocumentIntelligence {
    std::string document_title;
    std::vector<std::string> authors_or_creators;
    std::optional<std::string> organization_or_source;
    std::string document_type; // "legal_contract"
    std::string executive_summary;
    std::vector<std::string> key_topics;
    std::vector<std::string> technologies_and_tools;
    std::vector<std::string> methodologies;
    std::vector<std::string> quantitative_results;
    std::vector<std::string> key_takeaways;
    std::vector<std::string> suggested_questions;
    std::optional<std::string> confidentiality;
    bool is_extractive_fallback = false; // no model has read the document

    static RecordTable const& record();
    bool operator==(NeuralDocumentIntelligence const&) const = default;
};

// What one project is about, and how far it is.
struct NeuralWorkspaceIntelligence {
    std::string project_name;
    std::string domain; // "Software Engineering"
    std::string primary_objective;
    std::string executive_summary;
    std::string active_focus_state;
    std::vector<std::string> tech_stack_and_tools;
    std::vector<std::string> components_or_artifacts;
    std::vector<std::string> methodologies;
    std::vector<std::string> recent_achievements;
    std::vector<std::string> next_steps_and_todos;
    std::vector<std::string> suggested_questions;
    int64_t updated_at_ms = 0;

    static RecordTable const& record();
    bool operator==(NeuralWorkspaceIntelligence const&) const = default;
};

// Also what a model writes, whose keys have underscores.
Result<NeuralDocumentIntelligence> read_document_intelligence(std::string_view json);
Result<NeuralWorkspaceIntelligence> read_workspace_intelligence(std::string_view json);

} // namespace vembra::records
