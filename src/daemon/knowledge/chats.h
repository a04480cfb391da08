#pragma once

#include "records/chat.h"
#include "storage/storage.h"

// Conversations by their identifier alone, which doesn't tell the vault.
namespace vembra::daemon {

// The first vault that has it decides. A vault that can't be read is an error: the conversation may be there.
Result<std::optional<records::ChatThread>> find_chat_thread_in_vaults(storage::Storage&, std::string_view thread_id);

// Oldest first.
Result<std::vector<records::ChatMessage>> chat_thread_messages(storage::Storage&, records::ChatThread const&);

} // namespace vembra::daemon
