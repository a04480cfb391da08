#pragma once

#include "records/vault_id.h"

#include <stop_token>
#include <string_view>

namespace vembra::storage {
class Storage;
}
namespace vembra::vector {
class Embedder;
}

// Passages get the vectors by which their meaning is found. A document is stored first and embedded afterwards, from
// what is stored: it never waits for a model, and one that comes later needs no file.
namespace vembra::ingestor {

// Embeds the passages that stand for a stored document: all, or an even spread over a long one. False when that wasn't
// possible now.
bool embed_document(storage::Storage&, vector::Embedder&, VaultId const&, std::string_view artifact_id);

// The same for all documents of all vaults that have no vectors of the current model yet, and for decisions, notes and
// meetings: they came before the model, from another computer or from a backup.
void embed_missing_documents(storage::Storage&, vector::Embedder&, std::stop_token);

} // namespace vembra::ingestor
