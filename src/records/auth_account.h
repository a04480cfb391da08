#pragma once

#include "records/auth_provider.h"
#include "records/record.h"

#include <cstdint>
#include <optional>
#include <string>

namespace vembra::records {

// Somebody who has signed in. The tokens lie in the same row, but are no part of this.
struct AuthAccount {
    std::string account_id; // "google:" and what Google calls the user
    AuthProvider provider = AuthProvider::EmailMagicLink;
    std::string email;
    std::optional<std::string> display_name;
    std::optional<std::string> avatar_url;
    std::optional<std::string> tenant_id;
    std::string vault_id = "personal";
    std::optional<int64_t> token_expires_at_ms;
    int64_t created_at_ms = 0;
    int64_t last_login_at_ms = 0;

    static RecordTable const& record();
    bool operator==(AuthAccount const&) const = default;
};

} // namespace vembra::records
