#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"
#include "platform/secret_protector.h"
#include "platform/tpm.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace vembra::records {
class RecordTable;
}

namespace vembra::enterprise {

// How a device's secrets are sealed, as control planes call it. The first one means any TPM 2.0.
inline constexpr std::string_view SEALED_BY_TPM = "windows_tpm";
inline constexpr std::string_view SEALED_BY_SOFTWARE = "software_fallback";

struct SealedSecret {
    Bytes sealed_bytes;
    std::string attestation_kind;
    std::optional<std::string> tpm_ek_fingerprint; // names the chip's key

    bool hardware_backed() const { return attestation_kind == SEALED_BY_TPM; }
};

// Seals what an organisation entrusts to this device: with the machine's TPM where this user may use one, else as all
// other secrets of the user.
class Sealing {
public:
    Sealing(platform::Tpm* tpm, platform::SecretProtector& protector)
        : m_tpm(tpm)
        , m_protector(protector)
    {
    }

    Result<SealedSecret> seal_secret(ByteView) const;
    Result<SecretBytes> unseal_secret(std::string_view attestation_kind, ByteView sealed) const;

    // The same as a text for a setting, which holds the kind as well.
    Result<std::string> seal_text(std::string_view) const;
    Result<WipedText> unseal_text(std::string_view) const;

private:
    Result<SealedSecret> seal_with_tpm(ByteView) const;

    platform::Tpm* m_tpm;
    platform::SecretProtector& m_protector;
};

} // namespace vembra::enterprise
