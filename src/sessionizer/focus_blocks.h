#pragma once

#include "records/activity.h"
#include "records/vault_id.h"

#include <cstdint>
#include <vector>

// A day's sessions grouped into what a person would call pieces of work.
namespace vembra::sessionizer {

struct FocusRules {
    int64_t micro_switch_seconds = 3; // a look elsewhere that doesn't interrupt
    int64_t merge_gap_ms = 180'000; // work goes on over a pause of this length
    int64_t block_seconds = 2'700; // longer work is several blocks
};

// A vault's sessions in any order. A block's identifier depends on its first session only, so that it stays the same
// while the block grows.
std::vector<records::FocusBlock> build_focus_blocks(
    VaultId const&, std::vector<records::ActivitySession> sessions, FocusRules const& = {});

} // namespace vembra::sessionizer
