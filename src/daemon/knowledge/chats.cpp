#include "daemon/knowledge/chats.h"

#include "storage/conversations/chats.h"
#include "storage/vaults/find_in_vaults.h"

namespace vembra::daemon {

using records::ChatMessage;
using records::ChatThread;
using storage::ColumnCipher;
using storage::Connection;

Result<std::optional<ChatThread>> find_chat_thread_in_vaults(storage::Storage& storage, std::string_view thread_id)
{
    return storage::find_in_vaults(storage, [&](Connection& db) { return storage::get_chat_thread(db, thread_id); });
}

Result<std::vector<ChatMessage>> chat_thread_messages(storage::Storage& storage, ChatThread const& thread)
{
    return storage.read(VaultId(thread.vault_id),
        [&](Connection& db, ColumnCipher const& cipher) { return storage::list_chat_messages(db, cipher, thread.id); });
}

} // namespace vembra::daemon
