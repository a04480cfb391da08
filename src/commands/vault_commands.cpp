#include "commands/vault_commands.h"

#include "base/log.h"
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/session_state.h"
#include "daemon/runtime/vault_bridge/messages.h"
#include "storage/databases/care.h"
#include "storage/program/audit_log.h"
#include "storage/vaults/archive_keys.h"
#include "storage/vaults/vault_keys.h"

#include <fmt/format.h>

namespace vembra::commands {

static Result<daemon::VaultState> get_vault_state(Context const& context)
{
    return daemon::vault_state(context.daemon.storage(), context.daemon.active_vault());
}

static void tell_of_change(
    Context const& context, VaultId const& vault, std::string_view event, std::string const& summary)
{
    storage::note_audit_event(context.daemon.storage(), vault, event, summary);
    if (auto const session = daemon::auth_session_state(context.daemon))
        context.emit("auth-state-changed", *session);
    if (auto const state = get_vault_state(context))
        context.emit("vault-state-changed", *state);
}

// A vault's own passphrase opens its backups, too.
static void use_for_archives(storage::Storage& storage, VaultId const& vault, WipedText const& passphrase)
{
    if (auto const used = storage::put_archive_key_under_passphrase(storage, vault, passphrase.text()); !used)
        log::warn("vembra_commands", "Backups keep their former passphrase: {}", used.error().message);
}

static Result<records::KeyWrappingResult> wrap_vault_key(Context const& context, std::string typed)
{
    WipedText const passphrase(std::move(typed));
    storage::Storage& storage = context.daemon.storage();
    auto const open = context.daemon.open_vault();
    if (!open)
        return fail(open.error().prefixed("Failed to retrieve vault DEK: "));
    VaultId const& vault = open->id;
    auto wrapped = TRY(storage.keys().put_under_passphrase(vault, passphrase.text()));
    daemon::call_keys_back(storage.database_path());
    use_for_archives(storage, vault, passphrase);
    // The file and its log still hold the key as this device opened it.
    if (auto const cleaned = storage.compact_system(); !cleaned)
        log::warn("vembra_commands", "The former key stays on the disk for now: {}", cleaned.error().message);
    storage::erase_from_system_copies(storage);
    tell_of_change(context, vault, "KEY_WRAPPED",
        fmt::format("Active vault '{}' DEK wrapped with zero-knowledge Argon2id (m=64MiB, t=3, p=4) + "
                    "XChaCha20-Poly1305; cleared unwrapped DEK from vault_profiles",
            vault.text()));
    return wrapped;
}

static Result<bool> unlock_vault_with_passphrase(Context const& context, std::string typed)
{
    WipedText const passphrase(std::move(typed));
    VaultId const vault = context.daemon.active_vault_id();
    TRY(context.daemon.storage().keys().open_with_passphrase(vault, passphrase.text()));
    TRY(context.daemon.open_vault());
    if (auto const sealed = storage::sealed_archive_key(context.daemon.storage(), vault); sealed && !*sealed)
        use_for_archives(context.daemon.storage(), vault, passphrase);
    tell_of_change(context, vault, "VAULT_UNLOCKED",
        fmt::format("Vault '{}' successfully unlocked with user passphrase", vault.text()));
    return true;
}

void add_vault_commands(CommandRegistry& commands)
{
    commands.add("get_vault_state", "Vault state", {}, get_vault_state);
    commands.add("wrap_vault_key", "Wrap vault key", {"passphrase"}, wrap_vault_key);
    commands.add("unlock_vault_with_passphrase", "Unlock vault", {"passphrase"}, unlock_vault_with_passphrase);
}

} // namespace vembra::commands
