#include "enterprise/trust.h"

#include "base/text.h"
#include "enterprise/policy_sync.h"
#include "storage/program/settings.h"
#include "storage/storage.h"

namespace vembra::enterprise {

std::vector<std::string> trusted_authority_keys(storage::Storage& storage, TrustAnchors const& anchors)
{
    auto const configured = storage::get_setting(storage, AUTHORITY_KEY_SETTING);
    std::string_view const key = configured && *configured ? text::trim(**configured) : std::string_view();
    if (key.empty())
        return {anchors.built_in[0], anchors.built_in[1]};
    return {std::string(key), anchors.built_in[0]};
}

// Whoever signed the policy that is here, or was named as its authority.
static Result<std::optional<std::string>> known_issuer(storage::Storage& storage, std::string_view tenant)
{
    VaultId const vault("org:" + std::string(text::trim(tenant)));
    return TRY(storage.read_system([&](storage::Connection& system) {
        return load_enterprise_state_of(system, vault);
    })).issuer_public_key_hex;
}

Result<std::vector<std::string>> authority_keys_of(
    storage::Storage& storage, TrustAnchors const& anchors, std::string_view tenant)
{
    std::string const configured = TRY(configured_tenant(storage));
    std::optional<std::string> const issuer = TRY(known_issuer(storage, tenant));
    if (!configured.empty() && configured != text::trim(tenant))
        return std::vector {anchors.built_in[0], issuer.value_or(anchors.built_in[1])};
    std::vector<std::string> keys = trusted_authority_keys(storage, anchors);
    bool const is_named = !text::trim(TRY(storage::get_setting(storage, AUTHORITY_KEY_SETTING)).value_or("")).empty();
    if (issuer && !is_named) // the device may have been set up with another one meanwhile
        keys.push_back(*issuer);
    return keys;
}

Result<std::vector<std::string>> authority_keys_for_policy(
    storage::Storage& storage, TrustAnchors const& anchors, std::string_view tenant)
{
    if (TRY(known_issuer(storage, tenant)))
        return authority_keys_of(storage, anchors, tenant);
    return trusted_authority_keys(storage, anchors);
}

} // namespace vembra::enterprise
