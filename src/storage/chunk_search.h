#pragma once

#include "records/documents.h"
#include "storage/question_words.h"

namespace vembra::storage::documents {

using records::DocumentSearchHit;

// The passages of a vault that answer a question in a person's own words, best first: at most `limit`, which counts as
// 1 when it is 0 and as 50 when it is more. A question without a word to look for finds nothing.
//
// Given its words, passages needn't hold all of them: a long one that does by chance is worse than a short one that
// answers.
Result<std::vector<DocumentSearchHit>> search_chunks_fts(
    Storage&, VaultId const&, std::string_view question, size_t limit, std::span<QuestionWord const> any_of = {});

} // namespace vembra::storage::documents
