#pragma once

#include "records/activity.h"

#include <optional>
#include <string_view>

namespace vembra::ingestor {

// "Edited report.md (+12/-3 lines)" with a short patch; nothing when no line was added or removed. The caller fills in
// where and when it happened.
std::optional<records::WorkAction> edit_action(
    std::string_view path, std::string_view previous_text, std::string_view new_text);

} // namespace vembra::ingestor
