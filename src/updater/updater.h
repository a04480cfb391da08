#pragma once

#include "base/result.h"

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace vembra::net {
class HttpClient;
}
namespace vembra::records {
class RecordTable;
}

// Newer versions of the program. The maker's site offers one, the maker's signature vouches for it, and it is laid
// ready in a folder. Nothing here runs it.
namespace vembra::updater {

// Who makes the program. Without a domain nobody is asked.
struct UpdateSource {
    std::string domain; // all that is loaded comes from its hosts
    std::string public_key;
    std::string portal; // offers versions where nobody names another address
};

// Where this installation keeps what belongs to it.
struct Installation {
    std::filesystem::path program;
    std::filesystem::path data_folder;
};

struct DeltaUpdateCheckResult {
    bool update_available = false;
    std::optional<std::string> version;
    bool is_delta = false;
    std::optional<std::string> download_url;
    std::optional<std::string> signature;
    std::optional<std::string> sha256_hex;
    std::optional<std::string> fallback_full_url; // the whole program, should the patch not do
    std::optional<std::string> fallback_full_sha256_hex;
    std::optional<std::string> fallback_full_signature;
    std::optional<std::string> notes;

    static records::RecordTable const& record();
};

Result<DeltaUpdateCheckResult> check_delta_update(net::HttpClient&, UpdateSource const&, Installation const&,
    std::optional<std::string> const& endpoint = {}, std::stop_token = {});

// Loads and checks what was offered, and gives the file of the newer program.
Result<std::filesystem::path> apply_delta_update(net::HttpClient&, UpdateSource const&, Installation const&,
    DeltaUpdateCheckResult const&, std::optional<std::string> const& public_key = {}, std::stop_token = {});

// The trimmed address, when it lies on the maker's domain.
Result<std::string> validate_update_endpoint_url(std::string_view address, UpdateSource const&);

// Names this installation to the maker's site; made once, at random.
std::string read_or_create_install_id(std::filesystem::path const& data_folder);

} // namespace vembra::updater
