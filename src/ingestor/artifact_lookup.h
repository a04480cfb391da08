#pragma once

#include "storage/documents/documents.h"

#include <optional>
#include <string>
#include <string_view>

// Whether a document is in memory already, whatever its vault.
namespace vembra::ingestor {

// The most recently used document with this very path or with this content.
Result<std::optional<storage::DocumentArtifact>> find_artifact_by_path_or_hash(
    storage::Storage&, std::string_view path, std::string_view content_blake3);

// The stored text of the most recently used document at a path, letter case and direction of slashes ignored. Nothing
// when another reader gave it: the two texts would differ even if the file were the same.
Result<std::optional<std::string>> load_previous_text_by_path(
    storage::Storage&, std::string_view path, std::string_view reader);

// A document's text put together from its passages, without what was written about it (overviews) and without the lines
// that one passage of source code repeats from the one before.
std::string text_of_passages(std::vector<storage::DocumentChunkV2> const&);

} // namespace vembra::ingestor
