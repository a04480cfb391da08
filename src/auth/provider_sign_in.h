#pragma once

#include "auth/manager.h"

// Signing in with Google or Microsoft themselves, in the user's browser.
namespace vembra::auth {

// Hears how a sign-in ended that went on in the browser, on another thread. One that was given up tells nothing.
using SignInEnded = std::function<void(Result<records::AuthAccount>)>;

// Both open the page and give its address. The account is signed in when the browser is back.
Result<std::string> start_google_login(manager::AuthManager&, std::optional<std::string> const& client_id, SignInEnded);
Result<std::string> start_microsoft_login(manager::AuthManager&, std::optional<std::string> const& client_id,
    std::optional<std::string> const& tenant, SignInEnded);

// Whether this program can take Google's codes itself, with its own secret or through the portal that has one.
bool can_ask_google(manager::AuthManager&, std::optional<std::string> const& client_id);

} // namespace vembra::auth
