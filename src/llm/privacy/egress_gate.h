#pragma once

#include "base/result.h"
#include "base/time.h"
#include "records/vault_profile.h"

#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage {
class Storage;
}

// What may leave this machine at all.
namespace vembra::llm {

// Refuses for a vault whose rules forbid cloud models, and notes the refusal in its audit log.
Result<void> enforce_vault_cloud_policy(storage::Storage&, records::VaultProfile const&);

// The same for text that goes to another kind of service: what comes back is the text without private data, which may
// be sent. Nothing in it can be restored.
Result<std::string> authorize_cloud_dispatch(
    storage::Storage&, Clock const&, records::VaultProfile const&, std::string_view text);

// That text alone, to be shown before anybody sends it.
Result<std::string> text_for_dispatch(storage::Storage&, Clock const&, std::string_view text);

// What the organisation never wants to see outside, each term once. An error means that there may be some.
Result<std::vector<std::string>> load_custom_dlp_terms(storage::Storage&, Clock const&);

} // namespace vembra::llm
