#pragma once

#include "records/documents.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What the heads share that choose passages by their document.
namespace vembra::rag {
struct Retrieval;
}

namespace vembra::rag::heads {

inline constexpr size_t SNIPPET_CHARACTERS = 420;

// `text` is what to show of the passage.
records::DocumentSearchHit hit_of(
    records::DocumentArtifact const&, records::DocumentChunkV2 const&, std::string_view text, float score);

// Where in its document a passage stands.
std::optional<std::string> place_of(records::DocumentChunkV2 const&);

// The first passages of a document, without those that were found already.
std::vector<records::DocumentSearchHit> new_first_hits(
    Retrieval&, records::DocumentArtifact const&, size_t count, float score, size_t characters = SNIPPET_CHARACTERS);

bool contains_passage(std::vector<records::DocumentSearchHit> const&, std::string_view chunk_id);

// The chosen ones come first, and what was there already isn't repeated.
void put_first(std::vector<records::DocumentSearchHit> chosen, std::vector<records::DocumentSearchHit>& hits);

// Windows and dialogs that were captured as documents are none that anybody looks for.
bool is_retrievable_artifact(records::DocumentArtifact const&);

} // namespace vembra::rag::heads
