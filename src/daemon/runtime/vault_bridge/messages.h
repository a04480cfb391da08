#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "records/record.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// The desktop program has the key of a vault that its user opened with a passphrase. Other programs of the same user,
// such as the server that an assistant starts, ask it for the key: each sends one line and gets one line, twice. The
// first gives a capability, the second the key for it.
namespace vembra::daemon {

struct BridgeRequest {
    std::string token; // from the file beside the database, which only this user can open
    std::string op;
    std::string vault_id;
    std::optional<std::string> capability_token;

    ~BridgeRequest() { wipe(token); }
    static records::RecordTable const& record();
};

struct BridgeResponse {
    bool ok = false;
    std::optional<std::string> code; // "VAULT_LOCKED"
    std::optional<std::string> error;
    std::optional<std::string> vault_id;
    std::optional<std::string> dek_hex;
    std::optional<std::string> capability_token;

    ~BridgeResponse()
    {
        if (dek_hex)
            wipe(*dek_hex);
    }
    static records::RecordTable const& record();
};

inline constexpr std::string_view MINT = "mint_capability";
inline constexpr std::string_view REDEEM = "redeem_capability";
inline constexpr size_t LONGEST_BRIDGE_MESSAGE = 16'384;

std::string bridge_name(std::filesystem::path const& database); // two programs meet only over one database
std::filesystem::path bridge_token_file(std::filesystem::path const& database);
// Tells the programs that got keys over the bridge to let go of them. They watch that file.
void call_keys_back(std::filesystem::path const& database);

} // namespace vembra::daemon
