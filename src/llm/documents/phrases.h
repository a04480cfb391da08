#pragma once

#include "records/documents.h"

#include <string>
#include <string_view>
#include <vector>

// Names of things in a text.
namespace vembra::llm {

// Names that the text speaks of, "Harbour Museum", the most frequent first; without its own authors.
std::vector<std::string> extract_capitalized_phrases(std::string_view text, std::vector<std::string> const& people);

std::vector<std::string> technologies_in(std::string_view text, std::string_view name, records::DocumentSourceKind);

} // namespace vembra::llm
