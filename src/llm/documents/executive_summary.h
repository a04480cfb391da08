#pragma once

#include "records/documents.h"

#include <string>
#include <string_view>

namespace vembra::llm {

// The few sentences of a document that say most about it, in their order. Never empty: of a document without any it
// says that it is kept.
std::string extract_executive_summary(std::string_view excerpt, std::string_view title, records::DocumentSourceKind);

} // namespace vembra::llm
