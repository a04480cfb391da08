#pragma once

#include "rag/question.h"

#include <span>

namespace vembra::rag {

// Whether the question names a detail that an answer must show, and no passage does: a file, a ticket number, a date,
// an identifier of code, the code name of a project, a year, somebody's name.
bool misses_a_named_detail(Question const&, std::span<records::ChatCitation const>);

} // namespace vembra::rag
