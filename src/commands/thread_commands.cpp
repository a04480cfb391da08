#include "commands/thread_commands.h"

#include "base/identifiers.h"
#include "base/text.h"
#include "commands/registry.h"
#include "daemon/knowledge/chats.h"
#include "daemon/runtime/runtime_state.h"
#include "storage/conversations/chats.h"
#include "storage/erasure/purge.h"

#include <fmt/format.h>

namespace vembra::commands {

using records::ChatMessage;
using records::ChatThread;
using storage::Connection;

namespace {
constexpr uint64_t DEFAULT_LIMIT = 50;

Result<ChatThread> find_thread(daemon::DaemonRuntimeState& daemon, std::string_view thread_id)
{
    auto thread = TRY(daemon::find_chat_thread_in_vaults(daemon.storage(), thread_id));
    if (!thread)
        return fail(ErrorCode::NotFound, fmt::format("Chat thread '{}' not found", thread_id));
    return std::move(*thread);
}

Result<std::vector<ChatThread>> list_chat_threads(
    Context const& context, std::optional<std::string> vault_id, std::optional<uint64_t> limit)
{
    VaultId const vault = vault_id ? VaultId(*vault_id) : context.daemon.active_vault_id();
    return context.daemon.storage().read(
        vault, [&](Connection& db) { return storage::list_chat_threads(db, vault, limit.value_or(DEFAULT_LIMIT)); });
}

Result<ChatThread> create_chat_thread(Context const& context, std::string title, std::optional<std::string> vault_id,
    std::optional<records::ModelTier> model_tier, std::optional<std::string> model_name)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    int64_t const now_ms = daemon.clock().now_ms();
    ChatThread const thread {
        .id = random_uuid(),
        .vault_id = (vault_id ? VaultId(*vault_id) : daemon.active_vault_id()).text(),
        .title = std::move(title),
        .model_tier = model_tier.value_or(records::ModelTier::OfflineExtractive),
        .model_name = model_name.value_or("extractive-synthesizer"),
        .active_scope_json = "{}",
        .created_at_ms = now_ms,
        .updated_at_ms = now_ms,
    };
    auto const saved = storage::save_chat_thread(daemon.storage(), thread);
    TRY(daemon.storage_health().go_on_without(saved));
    if (!saved)
        return thread; // questions are answered all the same
    return find_thread(daemon, thread.id); // with the stamp of its write
}

Result<std::vector<ChatMessage>> get_chat_thread_messages(Context const& context, std::string thread_id)
{
    storage::Storage& storage = context.daemon.storage();
    auto const thread = TRY(daemon::find_chat_thread_in_vaults(storage, thread_id));
    return thread ? daemon::chat_thread_messages(storage, *thread) : std::vector<ChatMessage>();
}

template <typename Value>
Result<ChatThread> change_thread(daemon::DaemonRuntimeState& daemon, std::string const& thread_id,
    Result<bool> (*change)(Connection&, std::string_view thread_id, Value, int64_t now_ms), Value value)
{
    VaultId const vault(TRY(find_thread(daemon, thread_id)).vault_id);
    TRY(daemon.storage().write(
        vault, [&](Connection& db) { return change(db, thread_id, value, daemon.clock().now_ms()); }));
    return find_thread(daemon, thread_id);
}

Result<ChatThread> archive_chat_thread(Context const& context, std::string thread_id, bool archived)
{
    return change_thread(context.daemon, thread_id, storage::set_thread_archived, archived);
}

Result<ChatThread> rename_chat_thread(Context const& context, std::string thread_id, std::string title)
{
    std::string_view const words = text::trim(title);
    if (words.empty())
        return fail(ErrorCode::Invalid, "Thread title cannot be empty");
    return change_thread(context.daemon, thread_id, storage::rename_thread, words);
}

Result<void> delete_chat_thread(Context const& context, std::string thread_id)
{
    storage::Storage& storage = context.daemon.storage();
    for (VaultId const& vault : TRY(storage.list_vault_ids())) {
        if (TRY(storage::forget_record(storage, vault, storage::RecordKind::ChatThread, thread_id)))
            break;
    }
    return {};
}

Result<void> append_chat_exchange(
    Context const& context, std::string thread_id, ChatMessage user_message, ChatMessage assistant_message)
{
    daemon::DaemonRuntimeState& daemon = context.daemon;
    ChatThread const thread = TRY(find_thread(daemon, thread_id));
    assistant_message.created_at_ms = std::max(assistant_message.created_at_ms, user_message.created_at_ms);
    for (ChatMessage* message : {&user_message, &assistant_message}) {
        message->thread_id = thread.id;
        message->vault_id = thread.vault_id;
        TRY(storage::append_chat_message(daemon.storage(), *message));
    }
    return {};
}
} // namespace

void add_thread_commands(CommandRegistry& commands)
{
    commands.add("list_chat_threads", "List chat threads", {"vaultId", "limit"}, list_chat_threads);
    commands.add(
        "create_chat_thread", "Create chat thread", {"title", "vaultId", "modelTier", "modelName"}, create_chat_thread);
    commands.add("get_chat_thread_messages", "Chat thread messages", {"threadId"}, get_chat_thread_messages);
    commands.add("archive_chat_thread", "Archive chat thread", {"threadId", "archived"}, archive_chat_thread);
    commands.add("rename_chat_thread", "Rename chat thread", {"threadId", "title"}, rename_chat_thread);
    commands.add("delete_chat_thread", "Delete chat thread", {"threadId"}, delete_chat_thread);
    commands.add("append_chat_exchange", "Append chat exchange", {"threadId", "userMessage", "assistantMessage"},
        append_chat_exchange);
}

} // namespace vembra::commands
