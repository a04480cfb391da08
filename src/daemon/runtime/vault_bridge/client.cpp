#include "daemon/runtime/vault_bridge/client.h"

#include "base/text.h"
#include "daemon/runtime/runtime_state.h"
#include "daemon/runtime/vault_bridge/messages.h"
#include "platform/files.h"
#include "platform/local_socket.h"
#include "platform/secret_protector.h"
#include "storage/storage.h"
#include "storage/vaults/vault_keys.h"

#include <chrono>
#include <cstring>
#include <fmt/format.h>

namespace vembra::daemon {

static Failure failure(std::string_view kind, std::string_view message)
{
    return fail(ErrorCode::Locked, fmt::format("{}: {}", kind, message));
}

static Result<std::string> read_token(storage::Storage& storage)
{
    auto const sealed = platform::read_file(bridge_token_file(storage.database_path()));
    if (!sealed)
        return failure("IO_ERROR", "Failed to read bridge token: " + sealed.error().message);
    if (!*sealed)
        return failure(
            "BRIDGE_UNAVAILABLE", "Vembra desktop vault bridge is not active (start and unlock Vembra desktop app).");
    auto const token = storage.protector().unprotect(**sealed);
    if (!token)
        return failure("UNAUTHORIZED", "Failed to unprotect bridge token: " + token.error().message);
    return std::string(text_of(token->view()));
}

static Result<BridgeResponse> ask(std::string const& bridge, BridgeRequest const& request)
{
    constexpr std::chrono::seconds PATIENCE(5); // longer than the other side has with whoever came before
    auto connection = platform::LocalConnection::open(bridge);
    if (!connection)
        return failure("BRIDGE_UNAVAILABLE",
            fmt::format(
                "Could not connect to Vembra desktop vault bridge ({}): {}", bridge, connection.error().message));
    if (!connection->write(records::serialize(request) + "\n"))
        return failure("IO_ERROR", fmt::format("Failed writing to vault bridge: {}", std::strerror(errno)));
    std::string line = connection->read_line(LONGEST_BRIDGE_MESSAGE, PATIENCE);
    auto response = records::deserialize<BridgeResponse>(text::trim(line));
    wipe(line);
    if (!response)
        return failure("IO_ERROR", "Invalid bridge response JSON: " + response.error().message);
    if (response->ok)
        return response;
    std::string const code = response->code.value_or("");
    return failure(code == "VAULT_LOCKED" || code == "UNAUTHORIZED" ? code : "BRIDGE_UNAVAILABLE",
        response->error.value_or("Vault is locked or unavailable"));
}

static Result<void> borrow(storage::Storage& storage, VaultId const& vault)
{
    uint64_t const asked_at = storage.keys().times_forgotten();
    std::string const bridge = bridge_name(storage.database_path());
    BridgeRequest request {.token = TRY(read_token(storage)), .op = std::string(MINT), .vault_id = vault.text()};
    request.capability_token = TRY(ask(bridge, request)).capability_token;
    request.op = REDEEM;
    BridgeResponse const answer = TRY(ask(bridge, request));
    std::optional<Bytes> key = hex_decode(answer.dek_hex.value_or(""));
    if (!key || key->size() != 32)
        return failure("IO_ERROR", fmt::format("Invalid DEK length from bridge: {}", key ? key->size() : 0));
    auto const taken = storage.keys().remember_if_right(vault, SecretBytes(ByteView(*key)), asked_at);
    wipe(*key);
    return taken;
}

Result<void> fetch_vault_key(storage::Storage& storage, VaultId const& vault)
{
    auto const needs_passphrase = storage.keys().needs_passphrase(vault);
    if (!needs_passphrase || !*needs_passphrase || storage.keys().held(vault))
        return {};
    // Who called it back while it was on its way may still lend it, or have ended.
    constexpr int MOST_TRIES = 5;
    Result<void> borrowed = borrow(storage, vault);
    for (int tries = 1; tries < MOST_TRIES && !borrowed && borrowed.error().code == ErrorCode::Busy; ++tries)
        borrowed = borrow(storage, vault);
    return borrowed;
}

LentKeys::LentKeys(DaemonRuntimeState& daemon)
    : m_daemon(daemon)
    , m_locks(bridge_token_file(daemon.storage().database_path()), [this] {
        follow_lender();
        let_go();
    })
{
}

// A desktop program that is killed can't call its keys back. One that ended before it was watched lends nothing more,
// and let_go() comes after this.
void LentKeys::follow_lender()
{
    m_lender.reset();
    auto const lender = platform::LocalConnection::open(bridge_name(m_daemon.storage().database_path()));
    if (lender && lender->process())
        m_lender.emplace(lender->process(), [this] { let_go(); });
}

void LentKeys::let_go()
{
    storage::VaultKeys& keys = m_daemon.storage().keys();
    auto const needs_passphrase = keys.needs_passphrase(m_daemon.active_vault_id());
    if (needs_passphrase && !*needs_passphrase)
        return;
    keys.forget_all(); // first, or the vault would get it back from there
    m_daemon.active_vault().key->lock();
}

} // namespace vembra::daemon
