#pragma once

#include "base/result.h"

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

// Also what a model writes, whose keys have underscores.
Result<NeuralDocumentIntelligence> read_document_intelligence(std::string_view json);

} // namespace vembra::records
