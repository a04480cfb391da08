#pragma once

#include "records/documents.h"

#include <string_view>

namespace vembra::llm {

// What kind of document it is, by its words, its name and its format: "financial_invoice", "meeting_notes".
std::string_view classify_document_type(std::string_view excerpt, std::string_view name, records::DocumentSourceKind);

} // namespace vembra::llm
