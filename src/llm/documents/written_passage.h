#pragma once

#include "base/result.h"
#include "base/time.h"
#include "records/app_category.h"
#include "records/documents.h"

namespace vembra::storage {
class Storage;
}
namespace vembra::vector {
class Embedder;
}

namespace vembra::llm {

// What the memory itself has written about a document. It is one more passage of it, and found like the others.
struct WrittenPassage {
    records::DocumentArtifact const& document;
    std::string chunk_id;
    std::string_view heading;
    std::string context; // stands before the text where it is searched: "[Document: …]"
    std::string text;
    std::string_view label; // of its vector
    records::AppCategory category = records::AppCategory::General;
};

// Without a model it has no vector yet.
Result<void> store_written_passage(storage::Storage&, vector::Embedder*, Clock const&, WrittenPassage const&);

} // namespace vembra::llm
