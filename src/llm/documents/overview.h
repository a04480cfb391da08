#pragma once

#include "base/time.h"
#include "records/intelligence.h"
#include "records/vault_id.h"

#include <string>
#include <string_view>

namespace vembra::storage {
class Storage;
}
namespace vembra::vector {
class Embedder;
}

// What a document is about becomes a passage of its own, which is found like the others.
namespace vembra::llm {

std::string overview_chunk_id(std::string_view artifact_id);
std::string overview_markdown(records::NeuralDocumentIntelligence const&);

// Stores the record with its document, in place of an earlier one. A document that is gone stays so: that is the error
// NotFound.
Result<void> publish_overview(storage::Storage&, vector::Embedder*, Clock const&, std::string_view artifact_id,
    records::NeuralDocumentIntelligence);

} // namespace vembra::llm
