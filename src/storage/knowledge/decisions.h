#pragma once

#include "records/knowledge.h"
#include "storage/storage.h"

namespace vembra::storage {

using records::DecisionOrNote;

// A record of now, not stored yet. A blank category means "decision".
DecisionOrNote new_decision_or_note(std::string_view vault_id, std::optional<std::string> project_name,
    std::string_view title, std::string_view content, std::string_view category, std::vector<std::string> const& tags);

// Stores a decision or note without the secrets and personal data in it, as strictly as its vault asks. Without a
// summary it gets one from its title and content.
Result<void> save_decision_or_note(Storage&, DecisionOrNote);

// Newest first, of one project or of all; 50 when no limit is given, and at most 500.
Result<std::vector<DecisionOrNote>> list_decisions(
    Storage&, VaultId const&, std::optional<std::string> const& project_name, size_t limit);

} // namespace vembra::storage
