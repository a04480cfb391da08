#pragma once

#include "auth/oidc.h"
#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/auth_account.h"

#include <optional>
#include <string>
#include <string_view>

namespace vembra::storage {
class Storage;
}

// Who has signed in on this installation. The system database alone knows, so that all programs say the same.
namespace vembra::auth::manager {

using records::AuthAccount;
using records::AuthProvider;

Result<std::optional<AuthAccount>> load_active_auth_account(storage::Storage&);
// Signs the account in. Tokens that its provider didn't send again stay; the portal's session ends when it was somebody
// else's.
Result<void> save_auth_account(storage::Storage&, AuthAccount const&,
    std::optional<oidc::TokenResponse> const& tokens = {}, std::optional<std::string> const& portal_session = {});
void note_sign_in(storage::Storage&, AuthAccount const&, std::string_view summary); // in the audit log of its vault
// Nobody is signed in then, and no token is left. Gives the e-mail address of who was.
Result<std::string> clear_persisted_session(storage::Storage&);
// The installer leaves a mark beside the database of a program that was removed and is back.
void forget_session_after_uninstall(storage::Storage&);

// What Google Drive and OneDrive are asked with, as the account of that provider got it that signed in last. It may
// have expired: then refresh_access_token() gets another one and stores it. Nothing when there is no such account.
Result<std::optional<WipedText>> load_access_token_for_provider(storage::Storage&, AuthProvider);
Result<WipedText> refresh_access_token(
    storage::Storage&, net::HttpClient&, net::Endpoints const&, AuthProvider, int64_t now_ms);

Result<void> rename_account(storage::Storage&, std::string_view account_id, std::string_view display_name);

std::optional<SecretBytes> load_portal_session_token(storage::Storage&);
// The same, or the token that an account of earlier versions has from the portal.
std::optional<SecretBytes> load_portal_credential(storage::Storage&, std::string_view account_id);

std::string_view provider_name(AuthProvider); // "google"

} // namespace vembra::auth::manager
