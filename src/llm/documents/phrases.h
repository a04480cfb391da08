#pragma once

#include "records/documents.h"

#include <string>
#include <string_view>
#include <vector>

// Names of things in a text.
namespace vembra::llm {

struct CapitalizedPhrases {
    std::vector<std::string> topics; // "Harbour Museum", the most frequent first
    std::vector<std::string> tools; // those among all phrases that name something technical
};
CapitalizedPhrases extract_capitalized_phrases(std::string_view text, std::vector<std::string> const& people);

std::vector<std::string> technologies_in(std::string_view text, std::string_view name, records::DocumentSourceKind);

} // namespace vembra::llm
