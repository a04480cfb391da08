#pragma once

#include "storage/storage.h"

namespace vembra::storage {

// Whose total counts how much, the greatest first.
using Totals = std::vector<std::pair<std::string, int64_t>>;

// What the user did in a time, in figures.
struct VaultActivityStats {
    Totals top_apps; // seconds; at most 10
    Totals top_projects; // seconds; at most 10
    Totals artifacts_by_kind;
    std::vector<std::string> password_locked_titles;
    std::vector<std::string> phi_scrubbed_titles;
    std::vector<std::string> privileged_titles;
    std::vector<std::string> ocr_fallback_titles;
    int64_t active_seconds = 0;
    uint64_t focus_block_count = 0;
    int64_t focus_seconds = 0;
    uint64_t artifact_count = 0;
    uint64_t phi_scrubbed_total = 0; // identifiers taken out of documents
    uint64_t work_action_count = 0;
    int64_t lines_added = 0;
    int64_t lines_removed = 0;
    uint64_t decision_count = 0;
};

// The seconds of something that lie in a time: what went on over an end of it counts with its part. Nothing when none
// of it lies there.
std::optional<int64_t> seconds_within(
    std::optional<int64_t> from_ms, std::optional<int64_t> until_ms, int64_t start_ms, int64_t end_ms, int64_t seconds);

// Both ends of the time belong to it.
Result<VaultActivityStats> load_vault_activity_stats(
    Connection&, VaultId const&, std::optional<int64_t> from_ms, std::optional<int64_t> until_ms);

} // namespace vembra::storage
