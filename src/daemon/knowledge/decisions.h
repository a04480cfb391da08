#pragma once

#include "base/result.h"
#include "records/knowledge.h"
#include "records/vault_id.h"

#include <optional>
#include <string>
#include <vector>

namespace vembra::daemon {

class DaemonRuntimeState;

// Keeps a decision or note of the user, so that it is found by its words and by its meaning.
Result<records::DecisionOrNote> record_decision_or_note(DaemonRuntimeState&, VaultId const&,
    std::optional<std::string> project_name, std::string const& title, std::string const& content,
    std::string const& category, std::vector<std::string> const& tags = {});

// One that is stored is found by its meaning too, and joins the graph. Failures are logged.
void make_findable(DaemonRuntimeState&, records::DecisionOrNote const&);

} // namespace vembra::daemon
