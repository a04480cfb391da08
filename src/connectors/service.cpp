#include "connectors/service.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/time.h"
#include "connectors/outside_text.h"
#include "net/json_request.h"
#include "net/url.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::connectors {

Wording wording_of_sync(std::string_view service)
{
    std::string const name(service);
    return {name + " sync failed: ", name + " HTTP ", name + " JSON: "};
}

std::string web_address(std::string address)
{
    return text::starts_with_any(address, {"https://", "http://"}) ? std::move(address) : "";
}

Result<bool> exists(Result<net::Json> const& answer)
{
    if (!answer && is_passing(answer.error()))
        return fail(answer.error());
    return answer || answer.error().code != ErrorCode::NotFound;
}

std::optional<int64_t> moment(std::string_view text)
{
    static Pattern const form(
        R"(^([0-9]{4})-([0-9]{2})-([0-9]{2})[Tt]([0-9]{2}):([0-9]{2}):([0-9]{2})(?:\.([0-9]+))?(?:[Zz]|([+-])([0-9]{2}):?([0-9]{2}))$)");
    auto const found = form.find(text);
    if (!found)
        return std::nullopt;
    auto const part = [&](size_t group) { return text::number<int>((*found)[group]).value_or(0); };
    std::string const fraction = std::string((*found)[7].substr(0, 3)) + "000";
    CivilTime const civil {part(1), part(2), part(3), part(4), part(5), part(6),
        text::number<int>(std::string_view(fraction).substr(0, 3)).value_or(0)};
    int64_t const offset = (part(9) * 60 + part(10)) * MINUTE_MS;
    return TimeZone::utc().ms(civil) - ((*found)[8] == "-" ? -offset : offset);
}

std::string utc_text(int64_t ms)
{
    CivilTime const time = civil_from_utc_ms(ms);
    return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}+00:00", time.year, time.month, time.day, time.hour,
        time.minute, time.second);
}

std::string text_of_change(ConnectorKind kind, int64_t ms)
{
    return kind == ConnectorKind::Slack ? std::to_string(ms / SECOND_MS) : utc_text(ms);
}

bool is_passing(Error const& error)
{
    return is_one_of(
        error.code, std::array {ErrorCode::Busy, ErrorCode::Network, ErrorCode::Locked, ErrorCode::Cancelled});
}

// What a refused request says of waiting: seconds, or the moment when its budget is filled again.
static std::optional<int64_t> seconds_to_wait(net::HttpResponse const& response, int64_t now_ms)
{
    constexpr int64_t USUAL = 60, LONGEST = 24 * 60 * 60;
    std::optional<int64_t> seconds = text::number<int64_t>(response.header("retry-after"));
    if (!seconds && response.header("x-ratelimit-remaining") == "0") {
        if (auto const reset = text::number<int64_t>(response.header("x-ratelimit-reset")))
            seconds = *reset - now_ms / SECOND_MS;
    }
    if (!seconds && response.status != 429)
        return std::nullopt;
    return std::clamp<int64_t>(seconds.value_or(USUAL), 1, LONGEST);
}

static ErrorCode code_of_status(int status)
{
    if (status == 401)
        return ErrorCode::Locked;
    if (status == 404 || status == 410)
        return ErrorCode::NotFound;
    return status >= 500 ? ErrorCode::Network : ErrorCode::Failed;
}

// A service may have given something another address. The token goes there only if it is the service's own.
Result<net::HttpResponse> Session::send(net::HttpRequest& request)
{
    constexpr int MOST_MOVES = 3;
    auto response = m_outside.client->send(request, m_stop);
    for (int moves = 0; response && moves < MOST_MOVES && request.method == "GET"; ++moves) {
        auto const here = net::parse_url(request.url);
        std::string there(response->header("location"));
        if (there.starts_with('/') && here)
            there.insert(0, here->origin());
        auto const url = net::parse_url(there);
        if (response->status / 100 != 3 || !here || !url || url->origin() != here->origin())
            break;
        request.url = std::move(there);
        response = m_outside.client->send(request, m_stop);
    }
    return response;
}

std::string Session::quoted(std::string_view told) const
{
    std::string const& token = m_credentials.access_token;
    return line_from_outside(token.empty() ? std::string(told) : text::replace_all(told, token, "…"));
}

Result<net::Json> Session::ask(net::HttpRequest request, Wording const& wording)
{
    request.most_bytes = 8 << 20; // in memory it is thirty times as much
    request.time_limit = std::chrono::seconds(20);
    for (net::HttpHeader& header : request.headers)
        header.secret = true; // also without a token in the head: the body may hold one, and goes nowhere else
    if (!m_credentials.access_token.empty()
        && !std::ranges::any_of(request.headers, [](auto const& header) { return header.name == "Authorization"; }))
        request.headers.push_back({"Authorization", "Bearer " + m_credentials.access_token, true});
    auto response = send(request);
    if (!response)
        return fail(std::move(response).error().prefixed(wording.unsent));
    if (!response->is_success()) {
        std::string message = wording.refused + net::status_text(response->status);
        if (auto const seconds = is_one_of(response->status, std::array {403, 429, 503})
                ? seconds_to_wait(*response, m_clock.now_ms())
                : std::nullopt) {
            m_pause_seconds = *seconds;
            return fail(ErrorCode::Busy, std::move(message));
        }
        m_is_refused = m_is_refused || response->status == 401;
        return fail(code_of_status(response->status), std::move(message));
    }
    net::Json answer = net::parse_json(response->body);
    if (answer.is_discarded())
        return fail(ErrorCode::Unreadable, wording.unreadable + "the answer is no JSON");
    return answer;
}

Sources sources_of(ConnectorKind kind, Session& session, std::string_view target)
{
    switch (kind) {
    case ConnectorKind::Github:
        return github_sources(session, target);
    case ConnectorKind::Notion:
        return notion_sources(session, target);
    case ConnectorKind::Linear:
        return linear_sources(session, target);
    case ConnectorKind::Jira:
        return jira_sources(session, target);
    case ConnectorKind::Slack:
        return slack_sources(session, target);
    default:
        return std::vector<Source>();
    }
}

} // namespace vembra::connectors
