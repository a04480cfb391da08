#pragma once

#include "base/result.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

namespace vembra::storage {
class Storage;
}

namespace vembra::enterprise {

// Whose signatures organisations' policies and orders need. Nobody has the private half of the keys that the program
// comes with: they are points made from a sentence, and keep the place of a maker's own authority.
struct TrustAnchors {
    std::array<std::string, 2> built_in {"d049edf664b4148d8fdf2d1e921d60f8158ca6b82601b6adcc8df389c89f064b",
        "ce2f3b2f30035e0291c9d12d18b18737f4a99518d5dfef635a78211af300e29b"};
};

// The authority that this device was set up with takes the place of the second one.
inline constexpr std::string_view AUTHORITY_KEY_SETTING = "enterprise_authority_pubkey_hex";
std::vector<std::string> trusted_authority_keys(storage::Storage&, TrustAnchors const&);
// Those that count for this organisation, also when the device has been set up with another one since.
Result<std::vector<std::string>> authority_keys_of(storage::Storage&, TrustAnchors const&, std::string_view tenant);
// The same for its policy. The first one of an organisation may be signed by the authority that the device was set up
// with, since one may sign for many.
Result<std::vector<std::string>> authority_keys_for_policy(
    storage::Storage&, TrustAnchors const&, std::string_view tenant);

} // namespace vembra::enterprise
