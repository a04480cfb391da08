#pragma once

#include "base/time.h"
#include "records/activity.h"
#include "records/knowledge.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// How the answers write what they have in common. What is one line of a list is one line whatever stands in it, so that
// nobody can add another to it.
namespace vembra::mcp::tools {

std::string start_time(int64_t ms, TimeZone const&); // "2026-03-12 09:05"
std::string duration(int64_t seconds); // "2h 05m", "4m 09s" or "12s"

// What the user had open, at most so many lines. A window is one line, however often it came to the front:
// "- 2026-12-31 08:30–08:52, 09:34–10:05 (53m 00s in all): labels.py - exhibition-labels [code]"
std::string session_lines(std::vector<records::ActivitySession> const&, TimeZone const&, size_t most);
// The same for what was looked for, with how long all of it took and how much isn't listed. Not all may have been
// found.
std::string found_sessions(std::vector<records::ActivitySession> const&, TimeZone const&, size_t most, bool are_all);

// Numbered lists. A diff is cut to its first characters.
std::string numbered_actions(std::vector<records::WorkAction> const&, size_t diff_characters);
std::string numbered_decisions(std::vector<records::DecisionOrNote> const&);

} // namespace vembra::mcp::tools
