#pragma once

#include "rag/find_passages.h"
#include "records/vault_id.h"

#include <cstddef>
#include <string_view>

namespace vembra::daemon {

class DaemonRuntimeState;

// What a vault holds that answers a question. Where an organisation keeps its memory to itself, it is asked there. Like
// rag::decompose_query() it never fails: the diagnostic message of the statistics says what went wrong.
rag::RetrievalResult find_passages(DaemonRuntimeState&, std::string_view question, VaultId const&,
    rag::ForegroundSample const* foreground, size_t limit);

} // namespace vembra::daemon
