#pragma once

#include "records/documents.h"
#include "storage/search/question_words.h"

namespace vembra::storage::documents {

using records::DocumentSearchHit;

// The passages of a vault that answer a question in a person's own words, best first: at most `limit`, which counts as
// 1 when it is 0 and as 50 when it is more. A question without a word to look for finds nothing.
//
// A close match holds most of the words, a loose one any of them. Widening looks for loose ones only where it finds no
// close ones. Who has weighed the question's words already passes them on, because that takes a while.
enum class Match { Widening, Close, Loose };
Result<std::vector<DocumentSearchHit>> search_chunks_fts(Storage&, VaultId const&, std::string_view question,
    size_t limit, Match = Match::Widening, std::span<QuestionWord const> weighed = {});

} // namespace vembra::storage::documents
