#pragma once

#include "records/documents.h"
#include "records/intelligence.h"

#include <optional>
#include <string>
#include <string_view>

namespace vembra::llm {

// What a document is about, as far as it can be told without a language model. A guess is left out where it may be
// wrong.
records::NeuralDocumentIntelligence extract_metadata_heuristics(
    std::string_view text, std::string_view name, records::DocumentSourceKind);

// The readable lines of a document, up to about `most_characters`.
std::string build_clean_excerpt(std::string_view text, records::DocumentSourceKind, size_t most_characters);

std::optional<std::string> heading_title_candidate(std::string_view line); // of Markdown

} // namespace vembra::llm
