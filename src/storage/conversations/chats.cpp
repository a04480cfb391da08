#include "storage/conversations/chats.h"

#include "storage/databases/save_records.h"

namespace vembra::storage {

Result<void> save_chat_thread(Storage& storage, ChatThread const& thread)
{
    return save_records(storage, std::span(&thread, 1));
}

Result<int64_t> write_chat_message(Connection& db, ColumnCipher const& cipher, ChatMessage const& message)
{
    int64_t const row = TRY(upsert(db, cipher, message, IfNewer::Keep));
    // The thread itself hasn't changed: with a new stamp it would undo what another device called it meanwhile.
    TRY(db.run("UPDATE chat_threads SET updated_at_ms = MAX(chat_threads.updated_at_ms, m.created_at_ms) "
               "FROM chat_messages m "
               "WHERE m.rowid = ?1 AND chat_threads.id = m.thread_id AND chat_threads.vault_id = m.vault_id",
        row));
    return row;
}

Result<void> append_chat_message(Storage& storage, ChatMessage const& message)
{
    return save_records(storage, std::span(&message, 1), write_chat_message);
}

Result<std::vector<ChatThread>> list_chat_threads(Connection& db, VaultId const& vault, size_t limit)
{
    return load<ChatThread>(db, nullptr,
        "WHERE vault_id = ?1 ORDER BY archived ASC, pinned DESC, updated_at_ms DESC LIMIT ?2", vault.text(), limit);
}

Result<std::optional<ChatThread>> get_chat_thread(Connection& db, std::string_view thread_id)
{
    return load_first<ChatThread>(db, nullptr, "WHERE id = ?1", thread_id);
}

Result<std::vector<ChatMessage>> list_chat_messages(
    Connection& db, ColumnCipher const& cipher, std::string_view thread_id)
{
    return load<ChatMessage>(db, &cipher, "WHERE thread_id = ?1 AND +vault_id = ?2 ORDER BY created_at_ms ASC",
        thread_id, cipher.vault().text());
}

Result<bool> rename_thread(Connection& db, std::string_view thread_id, std::string_view title, int64_t now_ms)
{
    return TRY(db.run("UPDATE chat_threads SET title = ?2, updated_at_ms = MAX(updated_at_ms, ?3), hlc_timestamp = ?4 "
                      "WHERE id = ?1",
               thread_id, title, now_ms, TRY(db.stamp())))
        > 0;
}

Result<bool> set_thread_archived(Connection& db, std::string_view thread_id, bool archived, int64_t now_ms)
{
    return TRY(db.run("UPDATE chat_threads SET archived = ?2, updated_at_ms = MAX(updated_at_ms, ?3), hlc_timestamp = "
                      "?4 WHERE id = ?1",
               thread_id, archived, now_ms, TRY(db.stamp())))
        > 0;
}

} // namespace vembra::storage
