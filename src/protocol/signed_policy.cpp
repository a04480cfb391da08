#include "protocol/signed_policy.h"

#include "base/text.h"
#include "crypto/signature.h"
#include "records/record.h"

#include <fmt/format.h>

namespace vembra::protocol {

records::EnumTexts const& texts_of(ByodPolicyMode)
{
    static records::EnumTexts const texts {.names = {"managed_only", "attested_byod", "zero_disk_byod"}};
    return texts;
}

records::RecordTable const& SignedPolicyEnvelope::record()
{
    using E = SignedPolicyEnvelope;
    using records::field;
    static records::RecordTable const table("SignedPolicyEnvelope", "",
        {
            field(&E::tenant_id, "").as("tenant_id"),
            field(&E::policy_epoch, "").as("policy_epoch"),
            field(&E::byod_policy_mode, "").as("byod_policy_mode"),
            field(&E::allow_personal_vault, "").as("allow_personal_vault"),
            field(&E::issued_at_unix, "").as("issued_at_unix"),
            field(&E::expires_at_unix, "").as("expires_at_unix"),
            field(&E::policy_json, "").as("policy_json"),
            field(&E::issuer_key_id, "").as("issuer_key_id"),
            field(&E::ed25519_sig_hex, "").as("ed25519_sig_hex"),
        });
    return table;
}

// Everything but the signature, with the keys in the order of their bytes.
std::string SignedPolicyEnvelope::signed_text() const
{
    std::string text;
    json::Writer writer(text);
    writer.begin_object();
    writer.member("allow_personal_vault", allow_personal_vault);
    writer.key("byod_policy_mode");
    records::write_value(writer, byod_policy_mode);
    writer.member("expires_at_unix", expires_at_unix);
    writer.member("issued_at_unix", issued_at_unix);
    writer.member("issuer_key_id", issuer_key_id);
    writer.member("policy_epoch", policy_epoch);
    writer.member("policy_json", policy_json);
    writer.member("tenant_id", tenant_id);
    writer.end_object();
    return text;
}

Result<std::string> SignedPolicyEnvelope::verify(std::vector<std::string> const& trusted_keys, int64_t now_unix) const
{
    constexpr size_t SIGNATURE_SIZE = 64;
    if (text::trim(tenant_id).empty())
        return fail(ErrorCode::Invalid, "Empty or invalid tenant_id");
    if (expires_at_unix <= now_unix)
        return fail(
            ErrorCode::Invalid, fmt::format("Policy envelope expired at {} (now={})", expires_at_unix, now_unix));
    if (trusted_keys.empty())
        return fail(ErrorCode::Invalid, "Untrusted or malformed Ed25519 authority key");
    auto const signature = hex_decode(ed25519_sig_hex);
    if (!signature || signature->size() != SIGNATURE_SIZE)
        return fail(ErrorCode::Invalid, "Invalid Ed25519 signature encoding");
    std::string const message = signed_text();
    for (std::string const& trusted : trusted_keys) {
        auto const key = hex_decode(trusted);
        if (key && crypto::verify_signature(*key, bytes_of(message), *signature))
            return hex_encode(*key);
    }
    return fail(ErrorCode::Invalid, "Ed25519 signature verification failed");
}

} // namespace vembra::protocol
