#pragma once

#include "auth/manager.h"
#include "records/record.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

// Signing in with nothing but an e-mail address: a code and a link are sent there, and whoever has one of them reads
// that mail.
namespace vembra::auth::portal {

struct EmailChallengeResponse {
    std::string challenge_id;
    std::string email;
    int64_t expires_at_ms = 0;

    static records::RecordTable const& record();
};
Result<EmailChallengeResponse> send_magic_link_email(manager::AuthManager&, std::string_view email);
bool can_send_email(storage::Storage&); // whether there is a key for the service that sends it

// Signs in whoever has the code or the link's token. Each challenge bears five attempts and is good once.
Result<records::AuthAccount> verify_email_challenge(
    manager::AuthManager&, std::string_view challenge_id, std::string_view token_or_code);

struct MagicLinkParams {
    std::string challenge_id; // empty when the link has none
    std::string token;
    std::string email;
};
Result<MagicLinkParams> parse_verify_deep_link(std::string_view link);
Result<records::AuthAccount> verify_email_link(manager::AuthManager&, std::string_view link);

using ChallengeSalt = std::array<uint8_t, 16>;
std::string magic_link_secret_hash(std::string_view secret, ChallengeSalt const&); // "v2:", the salt, ":", the MAC
bool matches_secret_hash(std::string_view secret, std::string_view stored);

} // namespace vembra::auth::portal
