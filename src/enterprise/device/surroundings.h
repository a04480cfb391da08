#pragma once

#include "enterprise/trust.h"
#include "platform/tpm.h"

#include <filesystem>
#include <memory>

namespace vembra::enterprise {

// The file that the management puts there for all users. One that a user could have written is none.
inline constexpr char const* MANAGEMENT_FILE = "/etc/vembra/organisation.json";

// What a device of an organisation needs from outside.
struct DeviceSurroundings {
    TrustAnchors anchors {};
    std::shared_ptr<platform::Tpm> tpm = platform::machine_tpm(); // without one, software seals
    std::filesystem::path management_file = MANAGEMENT_FILE;
    bool asks_before_opening = false; // whether the program asks the organisation before it opens its vaults
};

} // namespace vembra::enterprise
