#pragma once

#include "base/result.h"

#include <optional>
#include <string>

namespace vembra::commands {

class CommandRegistry;
struct Context;
void add_compliance_commands(CommandRegistry&);

// All that a vault holds, in clear: as JSON, or told for people where the format is "markdown".
Result<std::string> export_gdpr_archive(
    Context const&, std::optional<std::string> format, std::optional<std::string> vault_id);

} // namespace vembra::commands
