#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace vembra::records {

// One source that an answer cites.
struct ChatCitation {
    uint64_t citation_index = 0; // from 1, within the answer
    std::string source_kind;
    std::string title;
    std::optional<std::string> locator_label;
    std::string file_path_or_url;
    std::optional<std::string> project_name;
    std::string snippet;
    int64_t timestamp_ms = 0;
    float score = 0;
    std::optional<uint64_t> byte_start;
    std::optional<uint64_t> byte_end;
    std::optional<std::string> chunk_id;
    std::optional<std::string> artifact_id;
    std::optional<std::string> diff_text;
    std::optional<uint32_t> lines_added;
    std::optional<uint32_t> lines_removed;

    bool operator==(ChatCitation const&) const = default;
};

// What finding and writing one answer took, and how far it can be trusted.
struct ChatRetrievalStats {
    uint64_t passages_searched = 0;
    uint64_t passages_selected = 0;
    uint64_t retrieval_duration_ms = 0;
    uint64_t llm_first_token_ms = 0;
    uint64_t llm_total_ms = 0;
    uint64_t tokens_generated = 0;
    std::optional<std::string> diagnostic_message;
    std::optional<uint8_t> confidence_percent;
    std::optional<std::string> crag_verdict;
    std::optional<uint64_t> grounded_claims;
    std::optional<uint64_t> total_claims;
    std::optional<std::string> grounding_mode;
    std::optional<std::string> task_archetype;

    bool operator==(ChatRetrievalStats const&) const = default;
};

} // namespace vembra::records
