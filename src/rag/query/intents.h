#pragma once

#include <string_view>

// What a question is after, by its wording.
namespace vembra::rag {

bool is_current_document_query(std::string_view question); // the document in front of the user
bool is_file_edit_query(std::string_view question); // which files were edited, and how
bool is_decision_listing_query(std::string_view question); // recorded decisions and notes
bool is_architecture_query(std::string_view question); // how a codebase is built
bool is_handoff_query(std::string_view question); // where the user left off
bool is_cross_source_query(std::string_view question); // an answer from several kinds of sources
bool is_multi_source_summary_query(std::string_view question); // a report over several kinds of sources

} // namespace vembra::rag
