#pragma once

#include "llm/privacy/placeholders.h"
#include "llm/prompt/conversation.h"
#include "records/vault_profile.h"

#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Rewrites text that goes to a cloud model: secrets are cut out for good, names and addresses become placeholders that
// are put back into the answer, and exact dates and amounts become vaguer.
namespace vembra::llm {

using CodeTokens = std::set<std::string, std::less<>>;

// Names that code in these texts declares or uses. They are no persons, except where the organisation says so.
CodeTokens collect_code_tokens(std::span<std::string const> texts, std::span<std::string const> custom_terms);

struct CloudRedaction {
    std::string text; // to be sent
    uint64_t redacted = 0; // cut out for good
    uint64_t generalized = 0;
};
CloudRedaction redact_for_cloud(
    std::string_view text, CodeTokens const&, std::span<std::string const> custom_terms, PlaceholderMap&);

// A request as it may leave.
struct PreparedCloudRequest {
    std::string system_prompt;
    std::vector<ChatTurn> turns;
    PlaceholderMap placeholders;
};
PreparedCloudRequest redact_request(
    std::string_view system_prompt, std::vector<ChatTurn> turns, std::span<std::string const> custom_terms);

// What the user is shown before anything leaves.
struct MaskedDiffSegment {
    std::string kind; // "unchanged", "masked_entity" or "redacted_secret"
    std::optional<std::string> original_text;
    std::string transmitted_text;

    static records::RecordTable const& record();
};
struct MaskedDiffPreviewPayload {
    std::string request_id;
    std::string target_model_label;
    uint64_t masked_entities_count = 0;
    uint64_t one_way_secrets_redacted = 0;
    uint64_t coarse_grained_quasi_ids = 0;
    std::vector<MaskedDiffSegment> diff_segments;
    std::string sensitivity; // "low", "medium" or "high"

    static records::RecordTable const& record();
};
MaskedDiffPreviewPayload build_masked_diff_preview(records::VaultProfile const&, std::string const& prompt,
    std::string target_model_label, std::span<std::string const> custom_terms);

} // namespace vembra::llm
