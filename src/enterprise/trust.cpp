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

Result<std::vector<std::string>> authority_keys_of(
    storage::Storage& storage, TrustAnchors const& anchors, std::string_view tenant)
{
    std::string const configured = TRY(configured_tenant(storage));
    if (configured.empty() || configured == text::trim(tenant))
        return trusted_authority_keys(storage, anchors);
    VaultId const vault("org:" + std::string(text::trim(tenant)));
    auto const known =
        TRY(storage.read_system([&](storage::Connection& system) { return load_enterprise_state_of(system, vault); }));
    std::vector<std::string> keys {anchors.built_in[0]};
    keys.push_back(known.issuer_public_key_hex.value_or(anchors.built_in[1]));
    return keys;
}

} // namespace vembra::enterprise
