#pragma once

#include "base/result.h"

#include <cstdint>
#include <string>
#include <vector>

namespace vembra::records {
class RecordTable;
struct EnumTexts;
} // namespace vembra::records

namespace vembra::protocol {

// How far an organisation trusts devices that aren't its own.
enum class ByodPolicyMode : uint8_t { ManagedOnly, AttestedByod, ZeroDiskByod };
records::EnumTexts const& texts_of(ByodPolicyMode);

// What an organisation decides for its members' devices, signed by its authority.
struct SignedPolicyEnvelope {
    std::string tenant_id;
    uint64_t policy_epoch = 0;
    ByodPolicyMode byod_policy_mode = ByodPolicyMode::AttestedByod;
    bool allow_personal_vault = false;
    int64_t issued_at_unix = 0;
    int64_t expires_at_unix = 0;
    std::string policy_json; // a document of its own, as text
    std::string issuer_key_id; // a label for people: it never chooses the key
    std::string ed25519_sig_hex;

    static records::RecordTable const& record();

    std::string signed_text() const;
    // The one of the trusted keys that signed it, in lower-case hexadecimal.
    Result<std::string> verify(std::vector<std::string> const& trusted_keys, int64_t now_unix) const;
};

} // namespace vembra::protocol
