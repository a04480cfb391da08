#pragma once

#include <cstdint>
#include <string_view>

namespace vembra::records {

struct EnumTexts;

// Who vouches for the user of an account.
enum class AuthProvider : uint8_t { Google, Microsoft, EmailMagicLink, Apple, Saml, Oidc };
EnumTexts const& texts_of(AuthProvider); // "emailMagicLink"
AuthProvider parse_auth_provider(std::string_view stored); // whatever older versions wrote; never fails

} // namespace vembra::records
