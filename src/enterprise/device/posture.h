#pragma once

#include "enterprise/device/identity.h"
#include "net/http_client.h"

#include <string>
#include <string_view>
#include <vector>

namespace vembra::enterprise {

// What a control plane wants to know of a device before it trusts it with anything.
struct DevicePosture {
    std::string os_platform = "linux";
    bool device_managed = false; // by the organisation
    bool hardware_attested = false; // its identity lies in the machine's TPM
    bool disk_encrypted = false;
    bool biometric_lock = false; // a fingerprint opens it

    bool device_compliant() const { return disk_encrypted && hardware_attested; }
};

DevicePosture measure_posture(DeviceIdentity const&, std::filesystem::path const& data_folder, bool device_managed);

// The same in the head of a request, signed. A device without a usable identity says no more than its name.
std::vector<net::HttpHeader> unsigned_posture_headers(std::string_view device_id, bool device_managed);
Result<std::vector<net::HttpHeader>> posture_headers(
    std::string_view device_id, DevicePosture const&, DeviceIdentity const&, Sealing const&, int64_t now_unix);

} // namespace vembra::enterprise
