#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::records {

class RecordTable;
struct EnumTexts;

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

    static RecordTable const& record();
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

    static RecordTable const& record();
    bool operator==(ChatRetrievalStats const&) const = default;
};

// Who answers in a conversation: a model on this machine, one in the cloud with the user's own key, or none.
enum class ModelTier : uint8_t { Local, ByokCloud, OfflineExtractive };
EnumTexts const& texts_of(ModelTier);
ModelTier parse_model_tier(std::string_view stored); // whatever older versions wrote; never fails

struct ChatThread {
    std::string id;
    std::string vault_id;
    std::string title;
    ModelTier model_tier = ModelTier::OfflineExtractive;
    std::string model_name;
    std::string active_scope_json; // kept as it came
    int64_t created_at_ms = 0;
    int64_t updated_at_ms = 0;
    std::string hlc_timestamp;
    bool pinned = false;
    bool archived = false;

    static RecordTable const& record();
    bool operator==(ChatThread const&) const = default;
};

// One turn of a conversation.
struct ChatMessage {
    std::string id;
    std::string thread_id;
    std::string vault_id;
    std::string role; // "user" or "assistant"
    std::string content;
    std::vector<ChatCitation> citations;
    std::optional<ChatRetrievalStats> retrieval_stats;
    int64_t created_at_ms = 0;
    std::string hlc_timestamp;

    static RecordTable const& record();
    bool operator==(ChatMessage const&) const = default;
};

} // namespace vembra::records
