#pragma once

#include "records/chat.h"
#include "storage/search/question_words.h"

#include <span>

namespace vembra::rag {

// Marks passages that come from versions of one document with their dates, so that an answer can tell the latest from
// the earlier ones. Marked passages stay as they are.
void label_result_versions(std::span<records::ChatCitation> passages);

// What two documents say with all of the question's words is equally near, and so is what two versions of a document
// say with the same of them. The newer one tells what holds now: it comes first. By their names, "Fees" and "Fees of
// the choir (final)" are versions.
void put_newest_first(std::span<storage::QuestionWord const>, std::span<records::ChatCitation> passages);

} // namespace vembra::rag
