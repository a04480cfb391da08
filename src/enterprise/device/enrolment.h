#pragma once

#include "base/result.h"

#include <filesystem>
#include <optional>
#include <string>

namespace vembra::enterprise {

// How an organisation's device management tells this program where to enrol.
struct MdmEnrollmentConfig {
    std::string control_plane_url;
    std::string org_enroll_token;
    std::optional<std::string> mdm_device_id; // what the management calls this device
    bool device_managed = false; // the organisation owns the device, and not its user
    bool from_administrator = false; // and not from the environment of whoever started the program
};

// What the environment of this program says goes first. It is the user's own, so it never makes a device a managed one.
Result<std::optional<MdmEnrollmentConfig>> find_enrollment(std::filesystem::path const& management_file);

// Whether the management's file says so, enrolled or not.
bool is_managed_device(std::filesystem::path const& management_file);

} // namespace vembra::enterprise
