#pragma once

#include "rag/engine.h"
#include "rag/vault_reader.h"

namespace vembra::rag {

// Answers one simple question.
RetrievalResult rag_retrieve(
    RagEngineContext const&, VaultReader&, std::string_view question, ForegroundSample const* foreground, size_t top_k);

} // namespace vembra::rag
