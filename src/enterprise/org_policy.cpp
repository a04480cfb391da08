#include "enterprise/org_policy.h"

#include "base/text.h"
#include "crypto/signature.h"
#include "records/record.h"
#include "storage/databases/connection.h"

#include <fmt/format.h>

namespace vembra::enterprise {

using storage::OrgPolicyManifest;

// With the keys in the order of their bytes.
std::string signed_text(OrgPolicyManifest const& manifest)
{
    std::string text;
    json::Writer writer(text);
    writer.begin_object();
    writer.member("allow_cloud_sync", manifest.allow_cloud_sync);
    writer.member("allowed_domains", manifest.allowed_domains);
    writer.member("enforce_gdpr", manifest.enforce_gdpr);
    writer.member("enforce_hipaa", manifest.enforce_hipaa);
    writer.member("enforce_soc2", manifest.enforce_soc2);
    writer.member("enrolled_at_ms", manifest.enrolled_at_ms);
    writer.member("manifest_id", manifest.manifest_id);
    writer.member("organization_name", manifest.organization_name);
    writer.member("restricted_path_prefixes", manifest.restricted_path_prefixes);
    writer.member("restricted_repo_patterns", manifest.restricted_repo_patterns);
    writer.member("tenant_id", manifest.tenant_id);
    writer.end_object();
    return text;
}

static Failure refuse(std::string message)
{
    return fail(ErrorCode::Invalid, std::move(message));
}

Result<void> verify_authority(SignedByAuthority const& record, std::vector<std::string> const& authorities)
{
    constexpr size_t KEY_SIZE = 32;
    constexpr size_t SIGNATURE_SIZE = 64;
    std::string_view const key_hex = text::trim(record.public_key_hex);
    if (text::trim(record.tenant_id).empty())
        return refuse("Invalid tenant ID");
    if (text::trim(record.signature_hex).empty())
        return refuse("Empty cryptographic signature");
    if (key_hex.empty())
        return refuse("Empty authority public key");
    bool const is_trusted = std::ranges::any_of(authorities,
        [&](std::string const& trusted) { return text::equals_ignoring_ascii_case(text::trim(trusted), key_hex); });
    if (!is_trusted)
        return refuse(fmt::format("Untrusted organization policy authority: manifest public key '{}' does not match "
                                  "pinned root authority key '{}'",
            key_hex, authorities.empty() ? "" : text::trim(authorities.back())));

    auto const key = hex_decode(key_hex);
    if (!key)
        return refuse("Invalid public key hex encoding");
    if (key->size() != KEY_SIZE)
        return refuse("Invalid public key format (expected 32 bytes)");
    if (!crypto::is_strong_public_key(*key))
        return refuse("Weak or insecure Ed25519 public key rejected");
    auto const signature = hex_decode(record.signature_hex);
    if (!signature)
        return refuse("Invalid signature hex encoding");
    if (signature->size() != SIGNATURE_SIZE)
        return refuse("Invalid signature format (expected 64 bytes)");
    if (!crypto::verify_signature(*key, bytes_of(record.signed_text), *signature))
        return refuse("Cryptographic signature verification failed");
    return {};
}

Result<void> verify_org_policy_manifest(OrgPolicyManifest const& manifest, std::vector<std::string> const& authorities)
{
    std::string const text = signed_text(manifest);
    return verify_authority({manifest.tenant_id, manifest.public_key_hex, manifest.signature_hex, text}, authorities);
}

Result<void> upsert_org_policy_manifest(storage::Connection& system, OrgPolicyManifest const& manifest)
{
    TRY(system.run("DELETE FROM org_policy_manifests WHERE manifest_id = ?1 OR tenant_id = ?2", manifest.manifest_id,
        manifest.tenant_id));
    TRY(system.run(R"(INSERT INTO org_policy_manifests (manifest_id, tenant_id, organization_name, allowed_domains,
            enforce_hipaa, enforce_gdpr, enforce_soc2, allow_cloud_sync, restricted_repo_patterns,
            restricted_path_prefixes, public_key_hex, signature_hex, enrolled_at_ms)
        VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13))",
        manifest.manifest_id, manifest.tenant_id, manifest.organization_name,
        records::serialize(manifest.allowed_domains), manifest.enforce_hipaa, manifest.enforce_gdpr,
        manifest.enforce_soc2, manifest.allow_cloud_sync, records::serialize(manifest.restricted_repo_patterns),
        records::serialize(manifest.restricted_path_prefixes), manifest.public_key_hex, manifest.signature_hex,
        manifest.enrolled_at_ms));
    return {};
}

Result<void> enrol_org_policy_manifest(
    storage::Connection& system, OrgPolicyManifest const& manifest, std::vector<std::string> const& authorities)
{
    for (OrgPolicyManifest const& known : TRY(storage::list_org_policy_manifests(system))) {
        bool const is_its_own = text::trim(known.tenant_id) == text::trim(manifest.tenant_id);
        if (!is_its_own && known.manifest_id == manifest.manifest_id)
            return refuse(fmt::format("'{}' has a manifest of this identifier already", known.tenant_id));
        if (is_its_own && known.enrolled_at_ms > manifest.enrolled_at_ms
            && verify_org_policy_manifest(known, authorities))
            return refuse("A newer one is here already");
    }
    return upsert_org_policy_manifest(system, manifest);
}

} // namespace vembra::enterprise
