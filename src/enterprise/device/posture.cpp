#include "enterprise/device/posture.h"

#include "base/identifiers.h"
#include "platform/disk_encryption.h"
#include "platform/presence.h"

#include <fmt/format.h>

namespace vembra::enterprise {

DevicePosture measure_posture(
    DeviceIdentity const& identity, std::filesystem::path const& data_folder, bool device_managed)
{
    return {.device_managed = device_managed,
        .hardware_attested = identity.hardware_backed(),
        .disk_encrypted = platform::is_disk_encrypted(data_folder),
        .biometric_lock = platform::fingerprint_reader().is_ready};
}

static std::string word(bool value)
{
    return value ? "true" : "false";
}

static void add_claims(std::vector<net::HttpHeader>& headers, DevicePosture const& posture)
{
    headers.push_back({"X-Vembra-Device-Managed", word(posture.device_managed)});
    headers.push_back({"X-Vembra-Hardware-Attested", word(posture.hardware_attested)});
    headers.push_back({"X-Vembra-Disk-Encrypted", word(posture.disk_encrypted)});
    headers.push_back({"X-Vembra-Biometric-Lock", word(posture.biometric_lock)});
    headers.push_back({"X-Vembra-Device-Compliant", word(posture.device_compliant())});
}

std::vector<net::HttpHeader> unsigned_posture_headers(std::string_view device_id, bool device_managed)
{
    std::vector<net::HttpHeader> headers {{"X-Vembra-Device-Id", std::string(device_id)}};
    add_claims(headers, {.device_managed = device_managed});
    return headers;
}

Result<std::vector<net::HttpHeader>> posture_headers(std::string_view device_id, DevicePosture const& posture,
    DeviceIdentity const& identity, Sealing const& sealing, int64_t now_unix)
{
    std::string const nonce = random_uuid();
    std::string const signature = TRY(identity.sign(sealing,
        fmt::format("posture:v1:{}:{}:{}:{}:{}:{}:{}:{}", device_id, now_unix, nonce, posture.device_managed,
            posture.hardware_attested, posture.disk_encrypted, posture.biometric_lock, posture.device_compliant())));
    std::vector<net::HttpHeader> headers {
        {"X-Vembra-Device-Id", std::string(device_id)},
        {"X-Vembra-Posture-Timestamp", std::to_string(now_unix)},
        {"X-Vembra-Posture-Nonce", nonce},
        {"X-Vembra-Posture-Signature", signature},
    };
    add_claims(headers, posture);
    return headers;
}

} // namespace vembra::enterprise
