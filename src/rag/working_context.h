#pragma once

#include "rag/question.h"

namespace vembra::rag {

// "What is this document about?" and "@workspace status" name nothing: what the user works on is meant. Adds the
// document in front of them, or the one that they had open last, to the scope, and their project.
void take_working_context(Question&, VaultReader&);

} // namespace vembra::rag
