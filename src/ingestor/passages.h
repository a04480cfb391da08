#pragma once

#include "ingestor/extraction.h"
#include "rules/personal_data.h"
#include "storage/documents/documents.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::ingestor {

// The passages of one document, ready to be stored.
struct Passages {
    std::vector<storage::DocumentChunkV2> chunks;
    std::vector<storage::LegacyDocumentChunk> legacy_chunks;
    uint32_t scrubbed_identifiers = 0; // personal data replaced in their text
};

// What the passages share with their document.
struct PassageContext {
    std::string artifact_id;
    VaultId vault;
    std::string title;
    std::optional<std::string> project_name;
    std::string source;
    int64_t now_ms = 0;
    bool strict = false; // the vault's rule for personal data
    bool is_own = false; // kept on purpose, so that only a strict rule takes any out
};

// One passage for each section that holds text once what must not be kept is gone.
Passages make_passages(Sections const&, PassageContext const&);

} // namespace vembra::ingestor
