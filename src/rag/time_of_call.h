#pragma once

#include "rag/query/scope_parser.h"
#include "rag/vault_reader.h"

namespace vembra::rag {

// "Before the call" becomes the hour before the last one that began in the time of the scope, "during my meeting" its
// own time.
void take_time_of_call(int64_t now_ms, VaultReader&, ScopeDirectives&);

} // namespace vembra::rag
