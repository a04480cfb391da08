#pragma once

#include "llm/answer/citation_classes.h"

#include <optional>
#include <string>
#include <vector>

namespace vembra::llm {

struct DocumentAuthorship {
    std::vector<std::string> authors; // each once
    std::string document_title;
    std::string source_label; // where the names stand
};

// By what the passages say: an overview that names the authors, or else a first page. The names are guessed from
// capitals, so that a wrong one is rarer than none.
std::optional<DocumentAuthorship> find_document_authors(Citations const&);

} // namespace vembra::llm
