#pragma once

#include "storage/documents/documents.h"

#include <optional>
#include <string>
#include <string_view>

// Whether a vault knows a document already. Vaults know nothing of each other.
namespace vembra::ingestor {

// The document with this content, else the most recently used one with this very path.
Result<std::optional<storage::DocumentArtifact>> find_artifact_by_path_or_hash(
    storage::Storage&, VaultId const&, std::string_view path, std::string_view content_blake3);

// The stored text of the most recently used document at a path, letter case and direction of slashes ignored. Nothing
// when another reader gave it: the two texts would differ even if the file were the same.
Result<std::optional<std::string>> load_previous_text_by_path(
    storage::Storage&, VaultId const&, std::string_view path, std::string_view reader);

// A document's text put together from its passages, without what was written about it (overviews) and without the lines
// that one passage of source code repeats from the one before.
std::string text_of_passages(std::vector<storage::DocumentChunkV2> const&);

} // namespace vembra::ingestor
