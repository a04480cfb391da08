#include "daemon/runtime/vault_bridge/messages.h"

#include "base/text.h"
#include "crypto/hash.h"
#include "storage/databases/vault_files.h"

namespace vembra::daemon {

using records::field;

records::RecordTable const& BridgeRequest::record()
{
    using R = BridgeRequest;
    static records::RecordTable const table("BridgeRequest", "",
        {
            field(&R::token, "token"),
            field(&R::op, "op"),
            field(&R::vault_id, "vault_id").as("vault_id"),
            field(&R::capability_token, "capability_token").as("capability_token"),
        });
    return table;
}

records::RecordTable const& BridgeResponse::record()
{
    using R = BridgeResponse;
    static records::RecordTable const table("BridgeResponse", "",
        {
            field(&R::ok, "ok"),
            field(&R::code, "code"),
            field(&R::error, "error"),
            field(&R::vault_id, "vault_id").as("vault_id"),
            field(&R::dek_hex, "dek_hex").as("dek_hex"),
            field(&R::capability_token, "capability_token").as("capability_token"),
        });
    return table;
}

std::string bridge_name(std::filesystem::path const& database)
{
    std::error_code error;
    std::filesystem::path const found = std::filesystem::canonical(database, error);
    std::string const path = text::ascii_lower((error ? database : found).native());
    return "Vembra.VaultBridge." + crypto::blake3_hex(bytes_of(path)).substr(0, 16);
}

std::filesystem::path bridge_token_file(std::filesystem::path const& database)
{
    return storage::with_suffix(database, ".bridge_token");
}

void call_keys_back(std::filesystem::path const& database)
{
    using std::filesystem::perms;
    std::error_code no_file; // and so nobody got a key
    // Changes nothing, and is told to whoever watches. A new time would only count as one more write.
    std::filesystem::permissions(bridge_token_file(database), perms::owner_read | perms::owner_write, no_file);
}

} // namespace vembra::daemon
