#pragma once

#include "rag/vault_reader.h"

namespace vembra::rag {

// What is shown of a passage with its neighbours: all when that is short, else the part of it that says most about the
// question. `around` holds the passage as well, except when it stands for itself.
std::string excerpt_of(std::vector<records::DocumentChunkV2> const& around, records::DocumentChunkV2 const& found,
    VaultReader::Words const&);

} // namespace vembra::rag
