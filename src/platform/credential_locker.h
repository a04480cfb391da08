#pragma once

#include "base/result.h"
#include "base/secret_bytes.h"

#include <memory>
#include <optional>
#include <string_view>

namespace vembra::platform {

// The key ring of the desktop session, for a few small secrets. It is another program, which may be missing, locked or
// stuck: every call ends within seconds, never asks the user anything, and reports ErrorCode::Locked when the key ring
// can't answer for now.
class CredentialLocker {
public:
    virtual ~CredentialLocker() = default;
    virtual Result<std::optional<SecretBytes>> find(std::string_view name) = 0;
    virtual Result<void> store(std::string_view name, ByteView secret) = 0;
};

std::unique_ptr<CredentialLocker> desktop_credential_locker();

} // namespace vembra::platform
