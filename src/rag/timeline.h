#pragma once

#include "rag/search.h"

namespace vembra::rag {

// What the user did at the time that the question speaks of, or of late: windows, edits and documents, all of them in
// the order in which they came.
RetrievalResult list_time(Search&);

} // namespace vembra::rag
