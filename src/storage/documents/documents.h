#pragma once

#include "records/documents.h"
#include "storage/storage.h"

#include <functional>
#include <optional>
#include <span>
#include <utility>

namespace vembra::storage {

using records::DocumentArtifact;
using records::DocumentChunkV2;
using records::LegacyDocumentChunk;

// Stores a document with all its passages, or nothing of it. Passages that it had before and that aren't among the new
// ones go, with their search entries and embeddings.
Result<void> save_document(Storage&, DocumentArtifact const&, std::vector<DocumentChunkV2> const&,
    std::vector<LegacyDocumentChunk> const& = {});

// A document where it lies now, and those that were stored from that place before. They keep their text until
// leave_places(): most of them were only renamed.
struct PlacedDocument {
    DocumentArtifact document; // with the stamp of this write
    std::vector<std::string> displaced;
};

// The same for a file that may have changed.
Result<PlacedDocument> replace_document(
    Storage&, DocumentArtifact const&, std::vector<DocumentChunkV2> const&, std::vector<LegacyDocumentChunk> const&);

// Stores where a document that is known already was seen now; `change` gets it as it is stored. Nothing when it isn't
// stored any more as it is known, with its text.
Result<std::optional<PlacedDocument>> move_document(
    Storage&, DocumentArtifact const& known, std::function<void(DocumentArtifact&)> const& change);

// Where copies of a document were seen, the last first.
Result<std::vector<std::string>> list_document_places(Storage&, VaultId const&, std::string_view artifact_id);
// It doesn't lie there any more. One that was seen nowhere else is replaced by its successor: it is erased, and what
// the user did with it is linked to that one.
Result<void> leave_places(Storage&, VaultId const&, std::string_view artifact_id, std::vector<std::string> const& paths,
    std::string_view successor_id);

// The parts of a document, for what arrives piece by piece. The artifact goes first: a passage without one is refused.
// Passages may belong to several vaults; each vault's are stored whole or not at all, in the order of the vaults'
// texts.
Result<void> save_document_artifact(Storage&, DocumentArtifact const&);
Result<void> save_document_chunks_v2(Storage&, std::vector<DocumentChunkV2> const&);
Result<void> save_legacy_document_chunks(Storage&, std::vector<LegacyDocumentChunk> const&);

// For passages of another device that come before their document.
Result<void> insert_placeholder_artifacts(Connection&, std::vector<DocumentChunkV2> const&, VaultId const&);

// The documents of a vault, the most recently used first; the program's own ("vembra://") are left out.
Result<std::vector<DocumentArtifact>> list_document_artifacts(Storage&, VaultId const&, size_t limit);

// Those that were opened or first seen in a time, the most recently used first; without captured windows.
Result<std::vector<DocumentArtifact>> list_artifacts_touched_between(
    Connection&, VaultId const&, int64_t start_ms, int64_t end_ms, size_t limit);

// Those that nothing has been written about yet, the most recently used first.
Result<std::vector<std::string>> list_documents_without_overview(Storage&, VaultId const&);

// A document by its identifier, in the first vault that has it.
Result<std::optional<DocumentArtifact>> find_artifact_in_vaults(Storage&, std::string_view artifact_id);
// The document of a vault that was stored last from this path or address.
Result<std::optional<DocumentArtifact>> find_artifact_by_path(Storage&, VaultId const&, std::string_view path_or_url);
// The one whose path ends so ("/plan.md"); nothing where several do.
Result<std::optional<DocumentArtifact>> find_artifact_by_path_end(Storage&, VaultId const&, std::string_view end);

// All passages of a document in their order, or only the first ones, as it is stored in one vault, or in whichever has
// it.
Result<std::vector<DocumentChunkV2>> list_artifact_chunks_v2(
    Connection&, ColumnCipher const&, std::string_view artifact_id, std::optional<size_t> limit = {});
Result<std::vector<DocumentChunkV2>> load_artifact_chunks_v2(Storage&, std::string_view artifact_id);

// Whether a document's passages are there; a crash may have taken them.
Result<bool> has_its_text(Connection&, DocumentArtifact const&);

// One document or passage of the connection's vault, or nothing.
Result<std::optional<DocumentArtifact>> get_document_artifact(
    Connection&, VaultId const&, std::string_view artifact_id);
Result<std::optional<DocumentChunkV2>> get_chunk_v2(Connection&, ColumnCipher const&, std::string_view chunk_id);

// The passages from one index to another, without the overviews that were written about the document.
Result<std::vector<DocumentChunkV2>> load_chunk_window(
    Connection&, ColumnCipher const&, std::string_view artifact_id, int64_t first_index, int64_t last_index);

// The overview passage of each of the most recently used documents, at most `wanted` out of `row_limit` rows.
Result<std::vector<std::pair<DocumentArtifact, DocumentChunkV2>>> load_artifacts_with_chunks(
    Connection&, ColumnCipher const&, int64_t row_limit, size_t wanted);

} // namespace vembra::storage
