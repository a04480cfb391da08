#pragma once

#include "base/secret_bytes.h"
#include "llm/settings.h"

namespace vembra::storage {
class Storage;
}

// The user's own keys of cloud services. They are stored sealed, and nothing but a request to their service ever holds
// one again.
namespace vembra::commands {

class CommandRegistry;
void add_user_key_commands(CommandRegistry&);

// The key for the cloud service that the settings choose; empty when there is none.
SecretBytes user_key(storage::Storage&, llm::LlmSettings const&);

} // namespace vembra::commands
