#include "net/account_portal.h"

#include "base/log.h"
#include "base/text.h"
#include "net/url.h"
#include "platform/environment.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::net {

std::string account_api_base_url(Endpoints const& endpoints)
{
    std::string_view const chosen = platform::environment("VEMBRA_ACCOUNT_API_URL");
    if (chosen.empty())
        return endpoints.account_portal;
    auto address = validate_account_api_base_url(chosen, endpoints);
    if (address)
        return *address;
    log::warn("vembra_core::auth", "Ignoring untrusted VEMBRA_ACCOUNT_API_URL; falling back to default portal URL: {}",
        address.error().message);
    return endpoints.account_portal;
}

static bool is_trusted(Url const& url, Endpoints const& endpoints)
{
    if (url.is_on(parse_url(endpoints.account_portal).value_or(Url()).host))
        return true;
    auto const listed = text::split(platform::environment("VEMBRA_ENTERPRISE_API_ORIGINS"), ",");
    return std::ranges::any_of(listed, [&](std::string_view entry) {
        auto const origin = parse_url(std::string(text::trim(entry)));
        return origin && origin->scheme == "https" && origin->host == url.host && origin->port == url.port;
    });
}

Result<std::string> validate_account_api_base_url(std::string_view address, Endpoints const& endpoints)
{
    std::string const trimmed(text::trim_end_chars(text::trim(address), "/"));
    if (trimmed.empty())
        return fail(ErrorCode::Invalid, "API base URL cannot be empty");
    auto const url = parse_url(trimmed);
    if (!url)
        return fail(ErrorCode::Invalid, fmt::format("Invalid API base URL '{}': it has no scheme or host", trimmed));
    if (url->has_credentials)
        return fail(ErrorCode::Invalid, "API base URL must not contain userinfo credentials");
    if (url->has_query)
        return fail(ErrorCode::Invalid, "API base URL must not contain query parameters or fragments");
    if (!url->path.empty() && url->path != "/")
        return fail(ErrorCode::Invalid, "API base URL must not contain a non-root path");
    if (url->host.empty())
        return fail(ErrorCode::Invalid, "API base URL is missing a valid host");
    if (url->scheme != "https")
        return fail(ErrorCode::Invalid, fmt::format("API base URL must use HTTPS (got scheme '{}')", url->scheme));
    if (!is_trusted(*url, endpoints))
        return fail(
            ErrorCode::Invalid, fmt::format("API base URL host '{}' is not in the trusted HTTPS allowlist", url->host));
    return url->origin();
}

} // namespace vembra::net
