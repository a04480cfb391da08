#pragma once

#include "records/chat.h"

#include <span>

namespace vembra::rag {

// Marks passages that come from versions of one document with their dates, so that an answer can tell the latest from
// the earlier ones. Marked passages stay as they are.
void label_result_versions(std::span<records::ChatCitation> passages);

} // namespace vembra::rag
