#include "enterprise/device/device.h"

#include "base/base64.h"
#include "base/identifiers.h"
#include "base/log.h"
#include "base/text.h"
#include "crypto/labels.h"
#include "enterprise/device/identity.h"
#include "enterprise/device/posture.h"
#include "enterprise/spaces/team_spaces.h"
#include "storage/program/device_id.h"
#include "storage/program/settings.h"
#include "storage/storage.h"
#include "storage/vaults/vault_profiles.h"

#include <fmt/format.h>

namespace vembra::enterprise {

using protocol::DeviceEnrollRequest;
using protocol::DeviceEnrollResponse;

Device::Device(storage::Storage& storage, std::shared_ptr<KeyLeases> leases, std::shared_ptr<net::HttpClient> client,
    DeviceSurroundings around)
    : m_storage(storage)
    , m_leases(std::move(leases))
    , m_client(std::move(client))
    , m_around(std::move(around))
{
}

std::filesystem::path Device::data_folder() const
{
    return m_storage.database_path().parent_path();
}

// A device whose identity can't be used says so by signing nothing; the control plane decides what it accepts.
ControlPlane::Posture Device::posture(bool is_managed) const
{
    return [this, is_managed](std::string_view device_id) {
        auto const identity = DeviceIdentity::load(data_folder());
        if (identity && *identity) {
            auto headers = posture_headers(device_id, measure_posture(**identity, data_folder(), is_managed),
                **identity, m_leases->sealing(m_storage), m_storage.clock().now_ms() / SECOND_MS);
            if (headers)
                return std::move(*headers);
        }
        return unsigned_posture_headers(device_id, is_managed);
    };
}

Result<ControlPlane> Device::control_plane() const
{
    return ControlPlane::from_settings(m_storage, m_client, posture(is_managed()));
}

Result<ControlPlane> Device::control_plane_of(VaultId const& vault) const
{
    ControlPlane plane = TRY(control_plane());
    auto const organisation = TRY(m_storage.read_system(
        [&](storage::Connection& system) { return storage::load_enterprise_state_of(system, vault); }));
    if (organisation.control_plane_url != plane.url())
        return fail(ErrorCode::Invalid,
            fmt::format(
                "'{}' belongs to another organisation than the one that this device is set up with", vault.text()));
    return plane;
}

Result<DeviceEnrollResponse> Device::enrol(MdmEnrollmentConfig const& config, DeviceIdentity const& identity,
    std::string const& device_id, std::stop_token stop) const
{
    int64_t const now = m_storage.clock().now_ms() / SECOND_MS;
    std::string const nonce = random_uuid();
    DevicePosture const posture = measure_posture(identity, data_folder(), config.device_managed);
    DeviceEnrollRequest const request {
        .device_id = device_id,
        .device_pubkey_x25519_hex = identity.x25519_pubkey_hex(),
        .device_pubkey_ed25519_hex = identity.ed25519_pubkey_hex(),
        .proof_of_possession_sig_hex =
            TRY(identity.sign(m_leases->sealing(m_storage), fmt::format("enroll:{}:{}:{}", device_id, now, nonce))),
        .challenge_unix = now,
        .challenge_nonce = nonce,
        .attestation_kind = identity.attestation_kind(),
        .tpm_ek_fingerprint = identity.tpm_ek_fingerprint(),
        .mdm_device_id = config.mdm_device_id,
        .os_platform = posture.os_platform,
        .disk_encrypted = posture.disk_encrypted,
        .biometric_lock_enabled = posture.biometric_lock,
        .is_mdm_managed = posture.device_managed,
        .device_compliant = posture.device_compliant(),
        .mdm_enroll_token = config.org_enroll_token,
    };
    ControlPlane plane = TRY(ControlPlane::at(
        config.control_plane_url, config.org_enroll_token, m_client, this->posture(config.device_managed)));
    plane.set_device_id(device_id);
    return plane.ask<DeviceEnrollResponse>(operation::ENROLL, {.body = records::serialize(request)}, std::move(stop));
}

std::string lease_associated_data(protocol::HpkeWrappedOrgDbKeyLease const& lease)
{
    return fmt::format("{}:{}", lease.tenant_id, lease.device_id);
}

std::string lease_associated_data(protocol::HpkeWrappedSpaceDekLease const& lease)
{
    return fmt::format("{}:{}", lease.space_id, lease.key_epoch);
}

// The organisation's vault is there to be chosen as soon as its key is.
static Result<void> make_vault(storage::Storage& storage, std::string const& tenant)
{
    std::string const vault = "org:" + tenant;
    auto const known = storage::get_vault_profile(storage, VaultId(vault));
    if (known || known.error().code != ErrorCode::NoRow)
        return known ? Result<void>() : fail(known.error());
    std::string name = tenant;
    for (auto const& manifest : TRY(storage.read_system(storage::list_org_policy_manifests))) {
        if (text::trim(manifest.tenant_id) == tenant && !manifest.organization_name.empty())
            name = manifest.organization_name;
    }
    int64_t const now = storage.clock().now_ms();
    return storage::upsert_vault_profile(storage,
        {.vault_id = vault,
            .display_name = name + " Workspace Vault",
            .kind = records::VaultKind::Organization,
            .created_at_ms = now,
            .updated_at_ms = now});
}

// Everything is opened and compared before anything is stored.
Result<void> Device::take_over(MdmEnrollmentConfig const& config, DeviceIdentity const& identity,
    std::string const& device_id, DeviceEnrollResponse const& answer)
{
    int64_t const now = m_storage.clock().now_ms() / SECOND_MS;
    std::string const tenant(text::trim(answer.tenant_id));
    if (tenant.empty())
        return fail(ErrorCode::Invalid, "The control plane names no organisation");
    std::string const url = TRY(validate_control_plane_url(config.control_plane_url));
    std::string const known = TRY(configured_tenant(m_storage));
    if (!known.empty() && known != tenant
        && TRY(storage::get_setting(m_storage, CONTROL_PLANE_URL_SETTING)).value_or("") == url)
        return fail(ErrorCode::Invalid,
            fmt::format("The control plane of '{}' answers for another organisation, '{}'", known, tenant));
    auto const open = [&](std::string_view label, auto const& lease) -> Result<SecretBytes> {
        auto const message = base64_decode(lease.hpke_ciphertext_b64);
        if (!message)
            return fail(ErrorCode::Invalid, "A key lease isn't Base64");
        return identity.open_with_device_key(
            m_leases->sealing(m_storage), label, lease_associated_data(lease), *message);
    };

    std::optional<OrgDbKeyLease> organisation;
    if (auto const& lease = answer.org_lease) {
        bool const is_for_this_device =
            lease->device_id == device_id || lease->device_id == answer.registered_device_uuid;
        if (text::trim(lease->tenant_id) != tenant || !is_for_this_device)
            return fail(ErrorCode::Invalid, "The key lease is for another organisation or device");
        if (lease->expires_at_unix <= now)
            return fail(ErrorCode::Invalid, "The key lease has ended already");
        SecretBytes key = TRY(open(crypto::labels::ORGANISATION_LEASE, *lease));
        organisation = OrgDbKeyLease {.tenant_id = tenant,
            .device_id = lease->device_id,
            .key = std::move(key),
            .issued_at_unix = lease->issued_at_unix,
            .max_offline_seconds = lease->max_offline_seconds,
            .expires_at_unix = lease->expires_at_unix};
    }
    std::vector<SpaceDekLease> spaces;
    for (auto const& lease : answer.space_leases) {
        auto const known = TRY(get_team_space(m_storage, lease.space_id));
        if (known && known->tenant_id != tenant) { // which may have taken this name on purpose
            log::warn("vembra_enterprise", "The key of space '{}' isn't taken over: '{}' has one of this name",
                lease.space_id, known->tenant_id);
            continue;
        }
        SecretBytes key = TRY(open(crypto::labels::SPACE_LEASE, lease));
        spaces.push_back({lease.space_id, {lease.key_epoch, std::move(key)}, lease.expires_at_unix});
    }
    if (answer.policy_envelope && text::trim(answer.policy_envelope->tenant_id) != tenant)
        return fail(ErrorCode::Invalid, "The policy is another organisation's");

    if (answer.policy_envelope)
        TRY(apply_policy_envelope(m_storage, *answer.policy_envelope, m_around.anchors,
            {url, config.from_administrator}, NotNewer::SaysNothingNew));
    TRY(save_local_enterprise_state(m_storage,
        {.tenant_id = tenant,
            .control_plane_url = config.control_plane_url,
            .bearer_token = answer.api_token,
            .registered_device_uuid = answer.registered_device_uuid,
            .from_administrator = config.from_administrator}));
    storage::LocalEnterpriseState const state = TRY(m_storage.read_system(storage::load_enterprise_state));
    if (state.byod_policy_mode == protocol::ByodPolicyMode::ManagedOnly && !config.device_managed)
        return {}; // what is lent now would be open until the next heartbeat closes it
    if (organisation) {
        if (state.zero_disk())
            return fail(ErrorCode::Invalid, "ZeroDiskByod policy forbids installing local OrgDbKeyLease");
        TRY(m_leases->store(m_storage, std::move(*organisation)));
        TRY(make_vault(m_storage, tenant));
    }
    if (spaces.empty())
        return {};
    std::vector<std::string> lent;
    for (SpaceDekLease const& space : spaces)
        lent.push_back(space.space_id);
    TRY(m_leases->store(m_storage, tenant, std::move(spaces)));
    ControlPlane const plane = TRY(control_plane());
    for (std::string const& space : lent)
        TRY(add_leased_team_space(m_storage, plane, tenant, space));
    return {};
}

Result<bool> Device::load_mdm_enrollment(std::stop_token stop)
{
    std::scoped_lock const lock(m_enrolling);
    auto const config = TRY(find_enrollment(m_around.management_file));
    if (!config)
        return false;
    TRY(validate_control_plane_url(config->control_plane_url)); // before the token goes there
    std::string const device_id = TRY(storage::get_or_create_device_id(m_storage));
    DeviceIdentity const identity = TRY(DeviceIdentity::load_or_create(data_folder(), m_leases->sealing(m_storage)));
    DeviceEnrollResponse const answer = TRY(enrol(*config, identity, device_id, std::move(stop)));
    TRY(take_over(*config, identity, device_id, answer));
    return true;
}

} // namespace vembra::enterprise
