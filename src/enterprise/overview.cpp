#include "enterprise/overview.h"

#include "enterprise/device/device.h"
#include "enterprise/device/identity.h"
#include "enterprise/local_policy.h"
#include "enterprise/router.h"
#include "platform/disk_encryption.h"
#include "protocol/remote_shred.h"
#include "records/record.h"
#include "records/vault_profile.h"
#include "storage/program/enterprise_access.h"
#include "storage/program/enterprise_state.h"
#include "storage/storage.h"
#include "storage/vaults/vault_profiles.h"

#include <algorithm>

namespace vembra::enterprise {

records::RecordTable const& EarlierOrganisation::record()
{
    using E = EarlierOrganisation;
    using records::field;
    static records::RecordTable const table(
        "EarlierOrganisation", "", {field(&E::name, "name"), field(&E::claims, "claims")});
    return table;
}

records::RecordTable const& OrganisationOverview::record()
{
    using O = OrganisationOverview;
    using records::field;
    static records::RecordTable const table("OrganisationOverview", "",
        {field(&O::name, "name"), field(&O::own_sites, "own_sites"), field(&O::own_repositories, "own_repositories"),
            field(&O::own_folders, "own_folders"), field(&O::forbids_copying, "forbids_copying"),
            field(&O::forbids_clouds, "forbids_clouds"), field(&O::forbids_personal_vault, "forbids_personal_vault"),
            field(&O::keeps_nothing_on_disk, "keeps_nothing_on_disk"), field(&O::is_closed, "is_closed"),
            field(&O::last_heard_unix, "last_heard_unix"), field(&O::earlier, "earlier"),
            field(&O::is_managed, "is_managed"), field(&O::has_tpm_keys, "has_tpm_keys"),
            field(&O::why_no_tpm, "why_no_tpm"), field(&O::is_disk_encrypted, "is_disk_encrypted")});
    return table;
}

records::RecordTable const& OrganisationErasure::record()
{
    using E = OrganisationErasure;
    using records::field;
    static records::RecordTable const table("OrganisationErasure", "",
        {field(&E::id, "id"), field(&E::at_ms, "at_ms"), field(&E::is_of_everything, "is_of_everything")});
    return table;
}

Result<std::optional<OrganisationErasure>> last_erasure(storage::Storage& storage)
{
    auto const shred = TRY(storage.read_system(storage::last_remote_shred));
    if (!shred)
        return std::nullopt;
    auto const receipt = TRY(records::deserialize<protocol::ShredReceipt>(*shred->receipt_json));
    return OrganisationErasure {shred->command_id, receipt.completed_at_unix * SECOND_MS, shred->is_of_everything};
}

static std::string organisation_name(
    std::vector<storage::OrgPolicyManifest> const& manifests, std::string const& tenant)
{
    for (storage::OrgPolicyManifest const& manifest : manifests) {
        if (manifest.tenant_id == tenant && !manifest.organization_name.empty())
            return manifest.organization_name;
    }
    return tenant;
}

static std::optional<std::string> why_no_tpm()
{
    switch (platform::tpm_access()) {
    case platform::TpmAccess::None:
        return "This computer has no security chip that programs can use";
    case platform::TpmAccess::Forbidden:
        return "Only members of the group “tss” may use this computer’s security chip";
    case platform::TpmAccess::Usable:
        return std::nullopt;
    }
    return std::nullopt;
}

static void name_claims(router::VaultRouterConfig const& by, std::vector<std::string>& sites,
    std::vector<std::string>& repositories, std::vector<std::string>& folders)
{
    for (auto const& host : by.exact_allowed_hosts)
        sites.push_back(host.host);
    for (auto const& origin : by.exact_git_origins)
        repositories.push_back(origin.host + "/" + origin.org_slug);
    for (auto const& prefix : by.workspace_prefixes) {
        if (prefix.path.starts_with('/')) // others aren't on this machine
            folders.push_back(prefix.path);
    }
}

Result<std::optional<OrganisationOverview>> organisation_overview(storage::Storage& storage, Device const& device)
{
    storage::LocalEnterpriseState const state = TRY(storage.read_system(storage::load_enterprise_state));
    if (!state.enrolled() || !state.tenant_id)
        return std::nullopt;
    VaultId const vault("org:" + *state.tenant_id);
    auto const manifests = TRY(storage.read_system(storage::list_org_policy_manifests));
    auto const all_routes = TRY(router::VaultRouterConfig::load_all(storage, storage.clock()));
    auto const own_routes = std::ranges::find(all_routes, *state.tenant_id, &router::VaultRouterConfig::tenant_id);
    auto const routes = own_routes == all_routes.end() ? router::VaultRouterConfig() : *own_routes;
    auto const policy = TRY(load_local_policy(storage, storage.clock()));
    auto const folder = storage.database_path().parent_path();
    auto const identity = TRY(DeviceIdentity::load(folder));

    OrganisationOverview overview {
        .name = organisation_name(manifests, *state.tenant_id),
        .forbids_copying = routes.block_cross_vault_clipboard_and_ocr,
        .forbids_clouds = !storage::vault_profile_in_force(storage, vault).allows_cloud_models(),
        .forbids_personal_vault = policy && !policy->allows_personal_vault,
        .keeps_nothing_on_disk = state.zero_disk(),
        .is_closed = TRY(storage.read_system(
            [&](storage::Connection& system) { return storage::vault_read_access_locked(system, vault); })),
        .last_heard_unix = state.last_seen_unix,
        .is_managed = device.is_managed(),
        .has_tpm_keys = identity && identity->hardware_backed(),
        .is_disk_encrypted = platform::is_disk_encrypted(folder),
    };
    name_claims(routes, overview.own_sites, overview.own_repositories, overview.own_folders);
    for (router::VaultRouterConfig const& other : all_routes) {
        EarlierOrganisation earlier {organisation_name(manifests, other.tenant_id), {}};
        name_claims(other, earlier.claims, earlier.claims, earlier.claims);
        if (other.tenant_id != *state.tenant_id && !earlier.claims.empty())
            overview.earlier.push_back(std::move(earlier));
    }
    if (!overview.has_tpm_keys)
        overview.why_no_tpm = why_no_tpm();
    return overview;
}

} // namespace vembra::enterprise
