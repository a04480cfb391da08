#pragma once

#include "enterprise/device/sealing.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::enterprise {

// What this device proves to an organisation that it is itself with: a key that leases are sealed to, and one that it
// signs with. The private halves lie sealed in a file of the data folder, and are opened for each use.
class DeviceIdentity {
public:
    // Nothing before the first enrolment. A file that can't be read is an error, and stays.
    static Result<std::optional<DeviceIdentity>> load(std::filesystem::path const& data_folder);
    static Result<DeviceIdentity> load_or_create(std::filesystem::path const& data_folder, Sealing const&);

    std::string const& attestation_kind() const { return m_attestation_kind; }
    bool hardware_backed() const { return m_attestation_kind == SEALED_BY_TPM; }
    std::optional<std::string> const& tpm_ek_fingerprint() const { return m_tpm_ek_fingerprint; }
    std::string const& x25519_pubkey_hex() const { return m_x25519_pubkey_hex; }
    std::string const& ed25519_pubkey_hex() const { return m_ed25519_pubkey_hex; }

    Result<std::string> sign(Sealing const&, std::string_view message) const; // in hexadecimal
    // What was sealed to this device; see crypto/hpke.h.
    Result<SecretBytes> open_with_device_key(
        Sealing const&, std::string_view info, std::string_view associated_data, ByteView message) const;

private:
    static Result<DeviceIdentity> create(std::filesystem::path const& file, Sealing const&);
    Result<SecretBytes> secrets(Sealing const&) const;

    std::string m_attestation_kind;
    std::optional<std::string> m_tpm_ek_fingerprint;
    std::string m_x25519_pubkey_hex;
    std::string m_ed25519_pubkey_hex;
    Bytes m_sealed_secrets;
};

} // namespace vembra::enterprise
