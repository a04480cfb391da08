#pragma once

#include "records/documents.h"
#include "records/intelligence.h"

namespace vembra::storage {
class Storage;
}
namespace vembra::vector {
class Embedder;
}

namespace vembra::llm {

// People, subjects and tools of a document join the knowledge graph. What fails is logged: the document is there.
void harvest_graph(storage::Storage&, vector::Embedder*, records::DocumentArtifact const&,
    records::NeuralDocumentIntelligence const&, int64_t now_ms);

} // namespace vembra::llm
