#pragma once

#include "base/hex.h"

#include <cstdint>
#include <optional>
#include <string>

namespace vembra::records {

class RecordTable;

// Something that the user's work is about: a project, a person, a concept.
struct KgEntity {
    std::string entity_id;
    std::string vault_id;
    std::string canonical_name;
    std::string entity_type;
    std::optional<std::string> summary;
    std::optional<Bytes> embedding_int8;
    int64_t created_at_ms = 0;
    int64_t updated_at_ms = 0;

    static RecordTable const& record();
};

} // namespace vembra::records
