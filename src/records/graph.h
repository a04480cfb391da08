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
    std::optional<std::string> updated_at_hlc; // doesn't travel: the receiver gives its own

    static RecordTable const& record();
    bool operator==(KgEntity const&) const = default;
};

// How two entities belong together, and since when; a relation that has ended keeps its time.
struct KgRelation {
    std::string relation_id;
    std::string vault_id;
    std::string source_id;
    std::string target_id;
    std::string relation_type;
    float weight = 1;
    int64_t valid_from = 0; // ms
    std::optional<int64_t> valid_to;
    std::optional<std::string> origin_artifact_id;
    std::optional<std::string> origin_session_id;
    std::string hlc_timestamp;

    static RecordTable const& record();
    bool operator==(KgRelation const&) const = default;
};

} // namespace vembra::records
