#pragma once

#include "records/chat.h"
#include "storage/storage.h"

namespace vembra::storage {

using records::ChatMessage;
using records::ChatThread;

Result<void> save_chat_thread(Storage&, ChatThread const&);

// Stores one turn of a conversation and moves its thread to the front. A stored turn is never replaced by an older copy
// of itself.
Result<void> append_chat_message(Storage&, ChatMessage const&);
Result<int64_t> write_chat_message(Connection&, ColumnCipher const&, ChatMessage const&);

// The connection's vault decides. Open threads come before archived ones, pinned ones first, then the latest.
Result<std::vector<ChatThread>> list_chat_threads(Connection&, VaultId const&, size_t limit);
Result<std::optional<ChatThread>> get_chat_thread(Connection&, std::string_view thread_id);
Result<std::vector<ChatMessage>> list_chat_messages(
    Connection&, ColumnCipher const&, std::string_view thread_id); // oldest first

// Changes by the user, within a write; whether the thread was there.
Result<bool> rename_thread(Connection&, std::string_view thread_id, std::string_view title, int64_t now_ms);
Result<bool> set_thread_archived(Connection&, std::string_view thread_id, bool archived, int64_t now_ms);

} // namespace vembra::storage
