#pragma once

#include "records/documents.h"
#include "storage/search/excerpts.h"
#include "storage/storage.h"

#include <optional>
#include <span>

namespace vembra::storage {

using records::DocumentSearchHit;

bool is_written_overview(std::string_view chunk_id); // by the program: it has no place in the document

// The passages of a vault that answer a question in a person's own words, best first: at most `limit`, which counts as
// 1 when it is 0 and as 50 when it is more. A question without a word to look for finds nothing. Each shows its place
// that fits the question, with the words asked for between <b> and </b>.
Result<std::vector<DocumentSearchHit>> search_chunks_fts(Storage&, VaultId const&, std::string_view question,
    size_t limit, size_t excerpt_characters = Excerpts::FOR_PEOPLE);

// The same order, before anything is chosen or shown.
struct PassageQuery {
    std::span<QuestionWord const> words;
    std::vector<std::string> phrases = {}; // that must stand in the passage
    std::optional<std::vector<std::string>> documents = {}; // by their identifiers; without them all
};
inline constexpr size_t MOST_RANKED = 50;
Result<std::vector<DocumentSearchHit>> rank_passages(Connection&, VaultId const&, PassageQuery const&);

// What is shown of a passage, which stands in `text` when it is stored nowhere else. Nothing when its text has been
// shown already.
Result<std::optional<std::string>> excerpt_of(
    Connection&, ColumnCipher const&, std::string_view chunk_id, std::string_view text, Excerpts&);

} // namespace vembra::storage
