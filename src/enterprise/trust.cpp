#include "enterprise/trust.h"

#include "base/text.h"
#include "storage/program/settings.h"

namespace vembra::enterprise {

std::vector<std::string> trusted_authority_keys(storage::Storage& storage, TrustAnchors const& anchors)
{
    auto const configured = storage::get_setting(storage, AUTHORITY_KEY_SETTING);
    std::string_view const key = configured && *configured ? text::trim(**configured) : std::string_view();
    if (key.empty())
        return {anchors.built_in[0], anchors.built_in[1]};
    return {std::string(key), anchors.built_in[0]};
}

} // namespace vembra::enterprise
