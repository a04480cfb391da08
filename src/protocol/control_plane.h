#pragma once

#include "protocol/remote_shred.h"
#include "protocol/signed_policy.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What a device and its organisation's control plane tell each other.
namespace vembra::protocol {

struct DeviceEnrollRequest {
    std::string device_id;
    std::string device_pubkey_x25519_hex; // leases are sealed to it
    std::string device_pubkey_ed25519_hex;
    std::string proof_of_possession_sig_hex;
    int64_t challenge_unix = 0;
    std::optional<std::string> challenge_nonce;
    std::string attestation_kind;
    std::optional<std::string> tpm_ek_fingerprint;
    std::optional<std::string> mdm_device_id;
    std::string os_platform;
    bool disk_encrypted = false;
    bool biometric_lock_enabled = false;
    bool is_mdm_managed = false;
    bool device_compliant = false;
    std::optional<std::string> mdm_enroll_token;

    static records::RecordTable const& record();
};

// The keys that an organisation lends, sealed to the device.
struct HpkeWrappedOrgDbKeyLease {
    std::string tenant_id;
    std::string device_id;
    std::string hpke_ciphertext_b64;
    int64_t issued_at_unix = 0;
    uint64_t max_offline_seconds = 0;
    int64_t expires_at_unix = 0;

    static records::RecordTable const& record();
};
struct HpkeWrappedSpaceDekLease {
    std::string space_id;
    uint32_t key_epoch = 0;
    std::string hpke_ciphertext_b64;
    int64_t expires_at_unix = 0;

    static records::RecordTable const& record();
};

struct DeviceEnrollResponse {
    std::string tenant_id;
    std::string registered_device_uuid;
    std::optional<std::string> api_token;
    std::optional<HpkeWrappedOrgDbKeyLease> org_lease;
    std::vector<HpkeWrappedSpaceDekLease> space_leases;
    std::optional<SignedPolicyEnvelope> policy_envelope;

    static records::RecordTable const& record();
};

struct EnterpriseHeartbeatResponse {
    SignedPolicyEnvelope policy_envelope;
    uint64_t min_policy_epoch = 0;
    uint64_t min_user_authz_epoch = 0;
    std::vector<RemoteShredCommand> pending_shred_commands;

    static records::RecordTable const& record();
};

// What somebody may do in a team space.
enum class SpaceRole : uint8_t { Viewer, Member, Admin };
records::EnumTexts const& texts_of(SpaceRole);
SpaceRole parse_space_role(std::string_view); // Member for every unknown text

struct CreateTeamSpaceRequest {
    std::string slug;
    std::string display_name;
    std::optional<std::string> compliance_mode;
    std::optional<int32_t> retention_days;

    static records::RecordTable const& record();
};
struct TeamSpaceDto {
    std::string space_id;
    std::string tenant_id;
    std::string slug;
    std::string display_name;
    SpaceRole role = SpaceRole::Viewer;
    std::string compliance_mode;
    int32_t retention_days = 0;
    int32_t current_key_epoch = 0;

    static records::RecordTable const& record();
};

struct AddSpaceMemberRequest {
    std::optional<std::string> member_id;
    std::optional<std::string> email;
    std::optional<std::string> display_name;
    SpaceRole role = SpaceRole::Viewer;

    static records::RecordTable const& record();
};
struct SpaceMemberDto {
    std::string space_id;
    std::string member_id;
    std::string email;
    std::string display_name;
    SpaceRole role = SpaceRole::Viewer;

    static records::RecordTable const& record();
};

// What the organisation's own search may find of a segment, which it can't read.
struct MeshIndexEntryDto {
    std::string external_id;
    std::string source_kind;
    std::string title;
    std::optional<std::string> locator_label;
    std::string snippet;
    std::optional<std::string> project_name;
    std::string hlc_timestamp;
    int64_t updated_at_ms = 0;
    std::optional<std::vector<float>> embedding;

    static records::RecordTable const& record();
};
struct MeshSyncPushRequest {
    std::string space_id;
    std::string origin_device_id;
    std::string file_name;
    std::string start_hlc;
    std::string end_hlc;
    bool is_snapshot = false;
    std::string vbz_base64;
    std::vector<MeshIndexEntryDto> index_entries;

    static records::RecordTable const& record();
};
struct MeshSyncPushResponse {
    std::string segment_id;
    std::string space_id;
    std::string s3_object_key;
    std::string blake3_hash;
    uint64_t byte_len = 0;
    uint64_t indexed_count = 0;

    static records::RecordTable const& record();
};

struct MeshSyncSegmentDto {
    std::string segment_id;
    std::string space_id;
    std::string origin_device_id;
    std::string file_name;
    std::string start_hlc;
    std::string end_hlc;
    bool is_snapshot = false;
    std::string blake3_hash;
    uint64_t byte_len = 0;
    std::optional<std::string> vbz_base64;

    static records::RecordTable const& record();
};
struct MeshSyncPullResponse {
    std::string space_id;
    std::vector<MeshSyncSegmentDto> segments;

    static records::RecordTable const& record();
};

struct EnterpriseRagQueryRequest {
    std::string query;
    std::optional<std::vector<float>> query_vector;
    std::optional<std::vector<std::string>> space_ids; // without them the control plane chooses
    uint64_t limit = 0;
    std::optional<std::string> active_repo_slug;
    bool cloud_llm_requested = false;

    static records::RecordTable const& record();
};
struct EnterpriseRagHitDto {
    std::string external_id;
    std::string space_id;
    std::string source_kind;
    std::string title;
    std::optional<std::string> locator_label;
    std::string snippet;
    std::optional<std::string> project_name;
    float score = 0;
    int64_t updated_at_ms = 0;

    static records::RecordTable const& record();
};
struct EnterpriseRagQueryResponse {
    std::vector<EnterpriseRagHitDto> hits;
    std::vector<std::string> authorized_space_ids;
    std::string vector_search_mode;

    static records::RecordTable const& record();
};

} // namespace vembra::protocol
