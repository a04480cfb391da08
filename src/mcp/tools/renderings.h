#pragma once

#include "base/time.h"
#include "records/activity.h"
#include "records/knowledge.h"

#include <cstdint>
#include <string>
#include <vector>

// How the answers write what they have in common.
namespace vembra::mcp::tools {

std::string start_time(int64_t ms, TimeZone const&); // "2026-03-12 09:05"
std::string duration(int64_t seconds); // "2h 05m", "4m 09s" or "12s"

// Numbered lists. A diff is cut to its first characters.
std::string numbered_actions(std::vector<records::WorkAction> const&, size_t diff_characters);
std::string numbered_decisions(std::vector<records::DecisionOrNote> const&);

} // namespace vembra::mcp::tools
