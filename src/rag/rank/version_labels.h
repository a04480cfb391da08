#pragma once

#include "records/chat.h"
#include "storage/search/question_words.h"

#include <span>

namespace vembra::rag {

// Marks passages that come from versions of one document with their dates, so that an answer can tell the latest from
// the earlier ones. Marked passages stay as they are.
void label_result_versions(std::span<records::ChatCitation> passages);

// What two documents say with the same of the question's words is equally near, and the newer one tells what holds now:
// it comes first.
void put_newest_first(std::span<storage::QuestionWord const>, std::span<records::ChatCitation> passages);

} // namespace vembra::rag
