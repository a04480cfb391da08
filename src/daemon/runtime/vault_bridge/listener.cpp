#include "daemon/runtime/vault_bridge/listener.h"

#include "auth/accounts.h"
#include "base/text.h"
#include "base/work_pool.h"
#include "daemon/runtime/runtime_state.h"
#include "platform/secret_protector.h"
#include "storage/vaults/vault_keys.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>

namespace vembra::daemon {

VaultBridgeListener::VaultBridgeListener(DaemonRuntimeState& daemon, std::chrono::milliseconds patience)
    : m_daemon(daemon)
    , m_patience(patience)
    , m_token(bytes_of(hex_encode(SecretBytes::random(32).view())))
{
}

VaultBridgeListener::~VaultBridgeListener()
{
    if (!m_thread.joinable())
        return;
    m_listener->stop();
    m_thread.join();
    std::error_code stays; // and is of no use then
    std::filesystem::remove(bridge_token_file(m_daemon.storage().database_path()), stays);
}

Result<void> VaultBridgeListener::start()
{
    storage::Storage& storage = m_daemon.storage();
    auto listener = TRY(platform::LocalListener::claim(bridge_name(storage.database_path())));
    TRY(listener.listen());
    Bytes const token = TRY(storage.protector().protect(m_token.view()));
    TRY(platform::replace_file(bridge_token_file(storage.database_path()), token));
    m_listener = std::move(listener);
    m_thread = std::thread([this] {
        name_thread("vembra-vault-bridge");
        while (auto client = m_listener->accept()) {
            std::string request = client->read_line(LONGEST_BRIDGE_MESSAGE, m_patience);
            if (request.empty())
                continue;
            std::string line = records::serialize(answer(request, client->process())) + "\n";
            client->write(line);
            wipe(line);
            wipe(request);
        }
    });
    return {};
}

static BridgeResponse refusal(std::string_view code, std::string message)
{
    return {.ok = false, .code = std::string(code), .error = std::move(message)};
}

// The personal vault is open to its user; any other one to whoever signed in for it.
static std::optional<BridgeResponse> refuse_strangers(storage::Storage& storage, VaultId const& vault)
{
    if (vault.is_personal())
        return std::nullopt;
    auto const account = auth::manager::load_active_auth_account(storage);
    if (!account)
        return refusal("BRIDGE_UNAVAILABLE", "Failed to check active auth account: " + account.error().message);
    if (!*account)
        return refusal("UNAUTHORIZED",
            fmt::format("Organization vault '{}' requires an active authenticated session", vault.text()));
    if (VaultId((*account)->vault_id) != vault)
        return refusal("UNAUTHORIZED",
            fmt::format("Vault '{}' is not authorized for active vault '{}'", vault.text(), (*account)->vault_id));
    return std::nullopt;
}

BridgeResponse VaultBridgeListener::answer(std::string_view text, uint32_t process)
{
    if (!process)
        return refusal("UNAUTHORIZED", "Unable to determine client PID");
    auto const request = records::deserialize<BridgeRequest>(text::trim(text::repaired(text)));
    if (!request)
        return refusal("BAD_REQUEST", "Malformed bridge request: " + request.error().message);
    if (m_token != bytes_of(request->token))
        return refusal("UNAUTHORIZED", "Invalid vault bridge authentication token");
    if (!m_daemon.open_vault())
        return refusal(
            "VAULT_LOCKED", "Workstation or vault is locked. Unlock Vembra desktop app with your passphrase.");

    std::string const& id = request->vault_id;
    if (text::trim(id).empty())
        return refusal("UNAUTHORIZED", "Vault ID must not be empty");
    VaultId const vault(id);
    storage::Storage& storage = m_daemon.storage();
    if (auto const profile = storage::get_vault_profile(storage, vault); !profile)
        return refusal("UNAUTHORIZED", fmt::format("Vault '{}' is not registered: {}", id, profile.error().message));
    if (auto const refused = refuse_strangers(storage, vault))
        return *refused;

    bool const is_redeemed = request->op == REDEEM;
    if (!is_redeemed && request->op != MINT)
        return refusal("UNSUPPORTED_OP",
            fmt::format("Unsupported bridge op '{}'; use mint_capability followed by redeem_capability", request->op));
    int64_t const now = m_daemon.clock().now_ms() / SECOND_MS;
    if (is_redeemed) {
        auto const redeemed = m_capabilities.redeem(request->capability_token.value_or(""), id, process, now);
        if (!redeemed)
            return refusal("UNAUTHORIZED", redeemed.error().message);
    }
    std::optional<SecretBytes> const key = storage.keys().held(vault);
    if (!key)
        return refusal(
            "VAULT_LOCKED", fmt::format("Vault '{}' is locked; enter your passphrase in Vembra desktop app.", id));
    if (is_redeemed)
        return {.ok = true, .vault_id = id, .dek_hex = hex_encode(key->view())};
    return {.ok = true, .vault_id = id, .capability_token = m_capabilities.mint(id, process, now)};
}

} // namespace vembra::daemon
