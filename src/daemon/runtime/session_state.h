#pragma once

#include "records/auth_account.h"
#include "records/vault_profile.h"
#include "storage/program/enterprise_state.h"

#include <optional>
#include <string>
#include <vector>

namespace vembra::daemon {

class DaemonRuntimeState;

// Who is signed in and which vault is open, as the window shows it.
struct AuthSessionState {
    bool is_authenticated = false;
    std::optional<records::AuthAccount> current_account;
    std::string active_vault_id;
    records::VaultKind active_vault_kind = records::VaultKind::Personal;
    std::vector<records::VaultProfile> available_vaults; // oldest first
    std::optional<storage::OrgPolicyManifest> active_org_manifest;
    bool is_key_wrapped = false; // only the user's passphrase opens the active vault
    bool hardware_keychain_available = true;
    bool is_vault_locked = false;

    static records::RecordTable const& record();
};
Result<AuthSessionState> auth_session_state(DaemonRuntimeState&);

// Ends everything that goes on as the user who was signed in: tokens, keys in memory, waits for a browser. The personal
// vault is the active one then.
Result<void> sign_out(DaemonRuntimeState&);

} // namespace vembra::daemon
