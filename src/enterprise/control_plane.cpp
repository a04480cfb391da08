#include "enterprise/control_plane.h"

#include "base/lists.h"
#include "base/text.h"
#include "net/public_hosts.h"
#include "net/url.h"
#include "storage/program/device_id.h"
#include "storage/program/settings.h"
#include "storage/vaults/protected_settings.h"

#include <fmt/format.h>

namespace vembra::enterprise {

static constexpr std::chrono::seconds PATIENCE {20};
static constexpr uint64_t MOST_BYTES_OF_FILES = 1 << 30;

Result<std::string> validate_control_plane_url(std::string_view address)
{
    std::string const normal(text::trim_end_chars(text::trim(address), "/"));
    auto const url = net::parse_url(normal);
    if (!url)
        return fail(ErrorCode::Invalid, "Invalid control plane URL: it doesn't begin with https:// and a host");
    if (url->has_credentials || url->has_query)
        return fail(ErrorCode::Invalid, "Invalid control plane URL: nothing but a host and a path belongs there");
    if (url->host.empty())
        return fail(ErrorCode::Invalid, "Control plane URL missing host");
    if (url->scheme == "https") {
        if (net::is_blocked_address(url->host))
            return fail(ErrorCode::Invalid, "Blocked private/SSRF IP in control plane URL: " + url->host);
        return normal;
    }
    if (url->scheme == "http" && is_one_of(url->host, {"localhost", "127.0.0.1", "::1", "[::1]"}))
        return normal;
    return fail(ErrorCode::Invalid,
        fmt::format("Unsupported control plane URL scheme '{}' (requires https:// or loopback http://)", url->scheme));
}

Result<ControlPlane> ControlPlane::at(
    std::string_view url, std::string_view token, std::shared_ptr<net::HttpClient> client, Posture posture)
{
    ControlPlane plane;
    plane.m_url = TRY(validate_control_plane_url(url));
    plane.m_token = text::trim(token).empty() ? std::string_view() : token;
    plane.m_client = client ? std::move(client) : net::make_http_client();
    plane.m_posture = std::move(posture);
    return plane;
}

Result<ControlPlane> ControlPlane::from_settings(
    storage::Storage& storage, std::shared_ptr<net::HttpClient> client, Posture posture)
{
    auto const url = TRY(storage::get_setting(storage, CONTROL_PLANE_URL_SETTING));
    if (!url || text::trim(*url).empty())
        return fail(ErrorCode::NotFound, "Enterprise Control Plane URL is not configured");
    auto const token = TRY(storage::get_protected_setting(storage, CONTROL_PLANE_TOKEN_SETTING));
    ControlPlane plane =
        TRY(at(*url, token ? text_of(token->view()) : std::string_view(), std::move(client), std::move(posture)));
    plane.m_device_id = TRY(storage::get_or_create_device_id(storage));
    return plane;
}

Result<net::HttpRequest> ControlPlane::request(Operation const& operation, Question const& question) const
{
    if (m_token.empty())
        return fail(ErrorCode::Locked, "Enterprise Control Plane bearer token is not configured");
    net::HttpRequest request {
        .url = m_url + std::string(operation.path) + question.rest,
        .method = std::string(operation.method),
        .headers = {{"Authorization", "Bearer " + m_token, true}},
        .body = question.body,
        .time_limit = PATIENCE,
    };
    if (operation.carries_files) {
        request.time_limit = {};
        request.most_bytes = MOST_BYTES_OF_FILES;
    }
    if (operation.tells_posture && m_posture) {
        for (net::HttpHeader& header : m_posture(question.device.empty() ? m_device_id : question.device))
            request.headers.push_back(std::move(header));
    }
    if (!request.body.empty())
        request.headers.push_back({"Content-Type", "application/json"});
    return request;
}

static ErrorCode code_of(int status)
{
    if (status == 401 || status == 403)
        return ErrorCode::Locked;
    return status == 404 ? ErrorCode::NotFound : status >= 500 ? ErrorCode::Network : ErrorCode::Failed;
}

Result<std::string> ControlPlane::send(Operation const& operation, Question const& question, std::stop_token stop) const
{
    auto answer = m_client->send(TRY(request(operation, question)), std::move(stop));
    if (!answer)
        return fail(std::move(answer.error()).prefixed(operation.no_answer));
    if (!answer->is_success())
        return fail(code_of(answer->status),
            fmt::format("{} ({}): {}", operation.refusal, net::status_text(answer->status), answer->body));
    return std::move(answer->body);
}

} // namespace vembra::enterprise
