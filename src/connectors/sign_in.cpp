#include "connectors/sign_in.h"

#include "auth/pkce.h"
#include "base/text.h"
#include "base/time.h"
#include "connectors/connectors.h"
#include "connectors/service.h"
#include "net/account_portal.h"
#include "net/json_request.h"
#include "net/url.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>

namespace vembra::connectors {

static constexpr std::string_view STATE_START = "conn.";
static constexpr size_t MOST_PENDING = 16;
static constexpr int64_t PATIENCE_NS = 600'000'000'000;

static Result<ConnectorKind> kind_called(std::string_view provider)
{
    using enum ConnectorKind;
    constexpr std::pair<std::string_view, ConnectorKind> NAMES[] = {{"google_calendar", GoogleCalendar},
        {"googlecalendar", GoogleCalendar}, {"gcal", GoogleCalendar}, {"outlook_calendar", OutlookCalendar},
        {"outlookcalendar", OutlookCalendar}, {"outlook", OutlookCalendar}, {"github", Github}, {"notion", Notion},
        {"linear", Linear}, {"jira", Jira}, {"atlassian", Jira}, {"slack", Slack}};
    std::string const name = text::ascii_lower(text::trim(provider));
    for (auto const& [known, kind] : NAMES) {
        if (known == name)
            return kind;
    }
    return fail(ErrorCode::Invalid, fmt::format("Unsupported OAuth connector provider: '{}'", provider));
}

bool SignIns::is_for_services(std::string_view state)
{
    return state.starts_with(STATE_START);
}

void SignIns::drop_old()
{
    std::erase_if(m_pending,
        [now = m_clock.monotonic_ns()](auto const& one) { return now - one.second.since_ns >= PATIENCE_NS; });
    while (m_pending.size() >= MOST_PENDING)
        m_pending.erase(std::ranges::min_element(m_pending, {}, [](auto const& one) { return one.second.since_ns; }));
}

std::optional<SignIns::Pending> SignIns::take(std::string const& state)
{
    std::lock_guard const lock(m_mutex);
    auto found = m_pending.extract(state);
    if (found.empty() || m_clock.monotonic_ns() - found.mapped().since_ns >= PATIENCE_NS)
        return std::nullopt;
    return std::move(found.mapped());
}

Result<std::string> SignIns::begin(Connectors const& connectors, std::string_view provider)
{
    ConnectorKind const kind = TRY(kind_called(provider));
    std::string const portal = net::account_api_base_url(connectors.outside().endpoints);
    if (portal.empty())
        return fail(ErrorCode::NotFound, "This build of Vembra has no account portal to sign in at.");
    auth::pkce::PkcePair pair = auth::pkce::generate_pkce_pair();
    std::string_view const name = names_of(kind).name;
    std::string const state = fmt::format("{}{}.{}", STATE_START, name, pair.state);
    {
        std::lock_guard const lock(m_mutex);
        drop_old();
        m_pending[state] = {std::move(pair.code_verifier), kind, m_clock.monotonic_ns()};
    }
    return fmt::format("{}/api/connectors/oauth/authorize?provider={}&state={}&code_challenge={}"
                       "&code_challenge_method={}&redirect_uri={}",
        portal, name, net::percent_encoded(state), pair.code_challenge, pair.code_challenge_method,
        net::percent_encoded("vembra://auth/callback"));
}

Result<ConnectorKind> SignIns::finish(Connectors& connectors, Answer const& answer)
{
    auto const pending = take(answer.state);
    if (!pending)
        return fail(ErrorCode::NotFound, "Connector OAuth state was missing, expired, or already used.");
    if (answer.error)
        return fail(ErrorCode::Cancelled, "Connector authorization rejected: " + *answer.error);
    if (blank_if_missing(answer.code).empty())
        return fail(ErrorCode::Invalid, "Connector OAuth callback did not include an authorization code.");
    static ConnectorOAuthBundle const NONE;
    Session portal(connectors.outside(), m_clock, NONE, {});
    net::Json const received = TRY(portal.ask(
        net::json_post(net::account_api_base_url(portal.endpoints()) + "/api/connectors/oauth/exchange",
            {{"provider", names_of(pending->kind).name}, {"code", *answer.code}, {"state", answer.state},
                {"codeVerifier", pending->code_verifier}}),
        {"Connector exchange request failed: ", "Connector exchange HTTP ", "Connector exchange JSON parse error: "}));
    auto bundle = records::deserialize<ConnectorOAuthBundle>(received.dump());
    if (!bundle || text::trim(bundle->access_token).empty()) // the reader's own words may quote a token
        return fail("Connector exchange JSON parse error: it holds no access token");
    bundle->settle_expiry(m_clock);
    WipedText const secret(records::serialize(*bundle));
    TRY(connectors.connect(pending->kind, secret.text()));
    return pending->kind;
}

} // namespace vembra::connectors
