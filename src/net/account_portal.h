#pragma once

#include "base/result.h"
#include "net/endpoints.h"

#include <string>
#include <string_view>

namespace vembra::net {

// The address of the maker's portal, or the one that an organisation runs in its place (VEMBRA_ACCOUNT_API_URL).
std::string account_api_base_url(Endpoints const&);

// The address in its normal form. Only https, nothing but an origin, and only the maker's own hosts or those that the
// organisation lists in VEMBRA_ENTERPRISE_API_ORIGINS.
Result<std::string> validate_account_api_base_url(std::string_view address, Endpoints const&);

} // namespace vembra::net
