#pragma once

#include "rules/privacy_rule.h"
#include "storage/storage.h"

#include <vector>

// What the user has forbidden to record. The rules hold for all vaults, so they lie in the system database.
namespace vembra::storage {

Result<std::vector<rules::PrivacyRule>> list_privacy_rules(Storage&); // the newest first

// The stored rule: the same one as before when it is there already.
Result<rules::PrivacyRule> add_privacy_rule(Storage&, rules::PrivacyRuleKind, std::string_view pattern, int64_t now_ms);
Result<bool> remove_privacy_rule(Storage&, std::string_view id); // whether it was there

} // namespace vembra::storage
