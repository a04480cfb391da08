#include "daemon/runtime/vault_bridge/messages.h"

#include "base/text.h"
#include "crypto/hash.h"
#include "storage/databases/vault_files.h"

#include <fstream>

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
    std::filesystem::path const file = bridge_token_file(database);
    std::error_code no_file;
    // Changes nothing, and is told to whoever watches. A new time would only count as one more write.
    std::filesystem::permissions(file, perms::owner_read | perms::owner_write, no_file);
    if (!no_file)
        return;
    // Without the desktop program there is none, but servers opened the key themselves before it had a passphrase.
    std::ofstream(file, std::ios::app).close();
    if (std::filesystem::is_empty(file, no_file)) // else the desktop program has just written its own
        std::filesystem::remove(file, no_file);
}

} // namespace vembra::daemon
