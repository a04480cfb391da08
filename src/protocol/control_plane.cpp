#include "protocol/control_plane.h"

#include "base/text.h"

namespace vembra::protocol {

using records::field;

records::RecordTable const& DeviceEnrollRequest::record()
{
    using T = DeviceEnrollRequest;
    static records::RecordTable const table("DeviceEnrollRequest", "",
        {
            field(&T::device_id, "").as("deviceId"),
            field(&T::device_pubkey_x25519_hex, "").as("devicePubkeyX25519Hex"),
            field(&T::device_pubkey_ed25519_hex, "").as("devicePubkeyEd25519Hex"),
            field(&T::proof_of_possession_sig_hex, "").as("proofOfPossessionSigHex"),
            field(&T::challenge_unix, "").as("challengeUnix"),
            field(&T::challenge_nonce, "").as("challengeNonce").or_left_out(),
            field(&T::attestation_kind, "").as("attestationKind"),
            field(&T::tpm_ek_fingerprint, "").as("tpmEkFingerprint"),
            field(&T::mdm_device_id, "").as("mdmDeviceId"),
            field(&T::os_platform, "").as("osPlatform"),
            field(&T::disk_encrypted, "").as("diskEncrypted"),
            field(&T::biometric_lock_enabled, "").as("biometricLockEnabled"),
            field(&T::is_mdm_managed, "").as("isMdmManaged"),
            field(&T::device_compliant, "").as("deviceCompliant"),
            field(&T::mdm_enroll_token, "").as("mdmEnrollToken").or_left_out(),
        });
    return table;
}

records::RecordTable const& HpkeWrappedOrgDbKeyLease::record()
{
    using T = HpkeWrappedOrgDbKeyLease;
    static records::RecordTable const table("HpkeWrappedOrgDbKeyLease", "",
        {
            field(&T::tenant_id, "").as("tenantId"),
            field(&T::device_id, "").as("deviceId"),
            field(&T::hpke_ciphertext_b64, "").as("hpkeCiphertextB64"),
            field(&T::issued_at_unix, "").as("issuedAtUnix"),
            field(&T::max_offline_seconds, "").as("maxOfflineSeconds"),
            field(&T::expires_at_unix, "").as("expiresAtUnix"),
        });
    return table;
}

records::RecordTable const& HpkeWrappedSpaceDekLease::record()
{
    using T = HpkeWrappedSpaceDekLease;
    static records::RecordTable const table("HpkeWrappedSpaceDekLease", "",
        {
            field(&T::space_id, "").as("spaceId"),
            field(&T::key_epoch, "").as("keyEpoch"),
            field(&T::hpke_ciphertext_b64, "").as("hpkeCiphertextB64"),
            field(&T::expires_at_unix, "").as("expiresAtUnix"),
        });
    return table;
}

records::RecordTable const& DeviceEnrollResponse::record()
{
    using T = DeviceEnrollResponse;
    static records::RecordTable const table("DeviceEnrollResponse", "",
        {
            field(&T::tenant_id, "").as("tenantId"),
            field(&T::registered_device_uuid, "").as("registeredDeviceUuid"),
            field(&T::api_token, "").as("apiToken"),
            field(&T::org_lease, "").as("orgLease"),
            field(&T::space_leases, "").as("spaceLeases").or_default(),
            field(&T::policy_envelope, "").as("policyEnvelope"),
        });
    return table;
}

records::RecordTable const& EnterpriseHeartbeatResponse::record()
{
    using T = EnterpriseHeartbeatResponse;
    static records::RecordTable const table("EnterpriseHeartbeatResponse", "",
        {
            field(&T::policy_envelope, "").as("policyEnvelope"),
            field(&T::min_policy_epoch, "").as("minPolicyEpoch"),
            field(&T::min_user_authz_epoch, "").as("minUserAuthzEpoch"),
            field(&T::pending_shred_commands, "").as("pendingShredCommands").or_default(),
        });
    return table;
}

records::EnumTexts const& texts_of(SpaceRole)
{
    static records::EnumTexts const texts {
        .names = {"viewer", "member", "admin"},
        .from_column = [](std::string_view text) { return int(parse_space_role(text)); },
    };
    return texts;
}

SpaceRole parse_space_role(std::string_view text)
{
    std::string const word = text::ascii_lower(text::trim(text));
    return word == "viewer" ? SpaceRole::Viewer : word == "admin" ? SpaceRole::Admin : SpaceRole::Member;
}

records::RecordTable const& CreateTeamSpaceRequest::record()
{
    using T = CreateTeamSpaceRequest;
    static records::RecordTable const table("CreateTeamSpaceRequest", "",
        {
            field(&T::slug, "").as("slug"),
            field(&T::display_name, "").as("displayName"),
            field(&T::compliance_mode, "").as("complianceMode"),
            field(&T::retention_days, "").as("retentionDays"),
        });
    return table;
}

records::RecordTable const& TeamSpaceDto::record()
{
    using T = TeamSpaceDto;
    static records::RecordTable const table("TeamSpaceDto", "",
        {
            field(&T::space_id, "").as("spaceId"),
            field(&T::tenant_id, "").as("tenantId"),
            field(&T::slug, "").as("slug"),
            field(&T::display_name, "").as("displayName"),
            field(&T::role, "").as("role"),
            field(&T::compliance_mode, "").as("complianceMode"),
            field(&T::retention_days, "").as("retentionDays"),
            field(&T::current_key_epoch, "").as("currentKeyEpoch"),
        });
    return table;
}

records::RecordTable const& AddSpaceMemberRequest::record()
{
    using T = AddSpaceMemberRequest;
    static records::RecordTable const table("AddSpaceMemberRequest", "",
        {
            field(&T::member_id, "").as("memberId"),
            field(&T::email, "").as("email"),
            field(&T::display_name, "").as("displayName"),
            field(&T::role, "").as("role"),
        });
    return table;
}

records::RecordTable const& SpaceMemberDto::record()
{
    using T = SpaceMemberDto;
    static records::RecordTable const table("SpaceMemberDto", "",
        {
            field(&T::space_id, "").as("spaceId"),
            field(&T::member_id, "").as("memberId"),
            field(&T::email, "").as("email"),
            field(&T::display_name, "").as("displayName"),
            field(&T::role, "").as("role"),
        });
    return table;
}

records::RecordTable const& MeshIndexEntryDto::record()
{
    using T = MeshIndexEntryDto;
    static records::RecordTable const table("MeshIndexEntryDto", "",
        {
            field(&T::external_id, "").as("externalId"),
            field(&T::source_kind, "").as("sourceKind"),
            field(&T::title, "").as("title"),
            field(&T::locator_label, "").as("locatorLabel"),
            field(&T::snippet, "").as("snippet"),
            field(&T::project_name, "").as("projectName"),
            field(&T::hlc_timestamp, "").as("hlcTimestamp"),
            field(&T::updated_at_ms, "").as("updatedAtMs"),
            field(&T::embedding, "").as("embeddingF32"),
        });
    return table;
}

records::RecordTable const& MeshSyncPushRequest::record()
{
    using T = MeshSyncPushRequest;
    static records::RecordTable const table("MeshSyncPushRequest", "",
        {
            field(&T::space_id, "").as("spaceId"),
            field(&T::origin_device_id, "").as("originDeviceId"),
            field(&T::file_name, "").as("fileName"),
            field(&T::start_hlc, "").as("startHlc"),
            field(&T::end_hlc, "").as("endHlc"),
            field(&T::is_snapshot, "").as("isSnapshot"),
            field(&T::vbz_base64, "").as("vbzBase64"),
            field(&T::index_entries, "").as("indexEntries"),
        });
    return table;
}

records::RecordTable const& MeshSyncPushResponse::record()
{
    using T = MeshSyncPushResponse;
    static records::RecordTable const table("MeshSyncPushResponse", "",
        {
            field(&T::segment_id, "").as("segmentId"),
            field(&T::space_id, "").as("spaceId"),
            field(&T::s3_object_key, "").as("s3ObjectKey"),
            field(&T::blake3_hash, "").as("blake3Hash"),
            field(&T::byte_len, "").as("byteLen"),
            field(&T::indexed_count, "").as("indexedCount"),
        });
    return table;
}

records::RecordTable const& MeshSyncSegmentDto::record()
{
    using T = MeshSyncSegmentDto;
    static records::RecordTable const table("MeshSyncSegmentDto", "",
        {
            field(&T::segment_id, "").as("segmentId"),
            field(&T::space_id, "").as("spaceId"),
            field(&T::origin_device_id, "").as("originDeviceId"),
            field(&T::file_name, "").as("fileName"),
            field(&T::start_hlc, "").as("startHlc"),
            field(&T::end_hlc, "").as("endHlc"),
            field(&T::is_snapshot, "").as("isSnapshot"),
            field(&T::blake3_hash, "").as("blake3Hash"),
            field(&T::byte_len, "").as("byteLen"),
            field(&T::vbz_base64, "").as("vbzBase64"),
        });
    return table;
}

records::RecordTable const& MeshSyncPullResponse::record()
{
    using T = MeshSyncPullResponse;
    static records::RecordTable const table("MeshSyncPullResponse", "",
        {
            field(&T::space_id, "").as("spaceId"),
            field(&T::segments, "").as("segments"),
        });
    return table;
}

records::RecordTable const& EnterpriseRagQueryRequest::record()
{
    using T = EnterpriseRagQueryRequest;
    static records::RecordTable const table("EnterpriseRagQueryRequest", "",
        {
            field(&T::query, "").as("query"),
            field(&T::query_vector, "").as("queryVector"),
            field(&T::space_ids, "").as("spaceIds"),
            field(&T::limit, "").as("limit"),
            field(&T::active_repo_slug, "").as("activeRepoSlug"),
            field(&T::cloud_llm_requested, "").as("cloudLlmRequested"),
        });
    return table;
}

records::RecordTable const& EnterpriseRagHitDto::record()
{
    using T = EnterpriseRagHitDto;
    static records::RecordTable const table("EnterpriseRagHitDto", "",
        {
            field(&T::external_id, "").as("externalId"),
            field(&T::space_id, "").as("spaceId"),
            field(&T::source_kind, "").as("sourceKind"),
            field(&T::title, "").as("title"),
            field(&T::locator_label, "").as("locatorLabel"),
            field(&T::snippet, "").as("snippet"),
            field(&T::project_name, "").as("projectName"),
            field(&T::score, "").as("score"),
            field(&T::updated_at_ms, "").as("updatedAtMs"),
        });
    return table;
}

records::RecordTable const& EnterpriseRagQueryResponse::record()
{
    using T = EnterpriseRagQueryResponse;
    static records::RecordTable const table("EnterpriseRagQueryResponse", "",
        {
            field(&T::hits, "").as("hits"),
            field(&T::authorized_space_ids, "").as("authorizedSpaceIds"),
            field(&T::vector_search_mode, "").as("vectorSearchMode"),
        });
    return table;
}

} // namespace vembra::protocol
