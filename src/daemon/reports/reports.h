#pragma once

#include "base/result.h"
#include "records/standup.h"
#include "records/vault_id.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vembra::records {
class RecordTable;
}

// A day's work, told for others.
namespace vembra::daemon {

class DaemonRuntimeState;

struct StandupReport {
    std::string date; // "2026-03-12"
    int64_t total_focus_seconds = 0;
    std::vector<records::StandupProjectSummary> project_summaries;
    std::string markdown_content;
    std::string slack_content;
    std::string teams_content; // an Adaptive Card
    std::string linear_content;
    std::string json_content;
    std::vector<records::StandupProjectSummary> today_in_progress;
    std::string temporal_lookback_mode; // "Yesterday (2026-03-11)"

    static records::RecordTable const& record();
};

// Before noon it tells of the last working day and of what has begun today, later of today. What can't be read is left
// out.
StandupReport build_standup_report(DaemonRuntimeState&, VaultId const&, int64_t now_ms);
// The same, or where that tells of no work, the last day of the past month that has some.
StandupReport build_latest_standup_report(DaemonRuntimeState&, VaultId const&, int64_t now_ms);

// Today with all that is left open, for whoever goes on tomorrow.
Result<StandupReport> build_evening_handoff(DaemonRuntimeState&, VaultId const&, int64_t now_ms);

} // namespace vembra::daemon
