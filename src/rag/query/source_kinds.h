#pragma once

#include "records/documents.h"

#include <string_view>
#include <vector>

namespace vembra::rag {

// The kinds of files that a question speaks of without naming one: "the slide deck", "my tax documents".
struct SourceKindCues {
    std::vector<std::string_view> extensions; // with their "."
    std::vector<records::DocumentSourceKind> kinds;
};

SourceKindCues infer_scope_source_kinds(std::string_view question);

} // namespace vembra::rag
