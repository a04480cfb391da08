#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "crypto/hash.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

namespace vembra::daemon {

// Tickets for one vault's key. Each is good for one attempt, by the process that got it, within half a minute.
class Capabilities {
public:
    std::string mint(std::string_view vault, uint32_t process, int64_t now_seconds);
    Result<void> redeem(std::string_view ticket, std::string_view vault, uint32_t process, int64_t now_seconds);

private:
    struct Issued {
        std::string vault;
        uint32_t process = 0;
        int64_t expires_at = 0;
    };
    void purge_expired(int64_t now_seconds);
    crypto::Digest mac_of(std::string_view claims) const;

    SecretBytes const m_key = SecretBytes::random(32);
    std::unordered_map<std::string, Issued> m_issued;
};

} // namespace vembra::daemon
