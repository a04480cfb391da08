#pragma once

#include "auth/manager.h"
#include "auth/profile.h"
#include "records/record.h"

#include <optional>
#include <string>
#include <string_view>

// The maker's account portal, where a user has one account for all their computers.
namespace vembra::auth::portal {

struct PortalEmailCodeResponse {
    std::string challenge_token;
    bool sent_via_email = false;
    std::optional<std::string> dev_preview_otp; // the code itself, from portals that send no mail; never logged

    static records::RecordTable const& record();
};

// Who is signed in then.
Result<records::AuthAccount> login_with_password(
    manager::AuthManager&, std::string_view email, std::string_view password);
Result<records::AuthAccount> register_with_password(manager::AuthManager&, std::string_view email,
    std::string_view password, std::string_view full_name, std::string_view challenge_token, std::string_view otp);

Result<PortalEmailCodeResponse> request_email_code(manager::AuthManager&, std::string_view email);
Result<records::AuthAccount> verify_portal_email_code(
    manager::AuthManager&, std::string_view email, std::string_view challenge_token, std::string_view otp);

// A sign-in with Google or Microsoft that the portal runs in the browser.
Result<std::string> start_portal_oauth_login(
    manager::AuthManager&, std::string_view provider, std::function<void(Result<records::AuthAccount>)> ended);

// The browser may also come back with a link of this program's own: "vembra://auth/callback".
struct CallbackLink {
    std::optional<std::string> code;
    std::optional<std::string> state;
    std::optional<std::string> error;
    std::optional<std::string> error_description;
    std::optional<std::string> provider;
};
Result<records::AuthAccount> complete_portal_deep_link(manager::AuthManager&, CallbackLink const&);

} // namespace vembra::auth::portal
