#include "auth/loopback_receiver.h"

#include "base/lists.h"
#include "base/text.h"
#include "formats/xml_reader.h"
#include "net/http_server.h"
#include "net/url.h"
#include "platform/environment.h"
#include "platform/loopback_port.h"

#include <condition_variable>
#include <deque>
#include <fmt/format.h>
#include <functional>
#include <mutex>

namespace vembra::auth::pkce {

using net::HttpResponse;
using net::IncomingRequest;

// What the browser asks while the listener is there, in its order.
class BrowserVisits {
public:
    struct Visit {
        IncomingRequest request;
        std::shared_ptr<net::Responder> responder;
    };

    Result<void> open(uint16_t port)
    {
        m_server = TRY(net::HttpServer::start({
            .port = port,
            .is_localhost = true,
            .refuse = [](IncomingRequest const& request) -> std::optional<HttpResponse> {
                // Others may know the state: the browser was started with it.
                if (net::is_loopback_host(request.header("Host").value_or("localhost"))
                    && platform::is_own_connection(request.client_port, request.server_port))
                    return std::nullopt;
                return HttpResponse {.status = 403};
            },
            .answer =
                [this](IncomingRequest request, std::shared_ptr<net::Responder> responder) {
                    add({std::move(request), std::move(responder)});
                },
        }));
        return {};
    }

    ~BrowserVisits() { end_with(m_last_page.value_or(HttpResponse {.status = 404})); } // the server waits for that

    uint16_t port() const { return m_server->port(); }

    std::optional<Visit> next(std::chrono::steady_clock::time_point deadline, std::stop_token const& stop)
    {
        std::unique_lock lock(m_mutex);
        if (!m_news.wait_until(lock, stop, deadline, [this] { return !m_waiting.empty(); }))
            return std::nullopt;
        Visit visit = std::move(m_waiting.front());
        m_waiting.pop_front();
        return visit;
    }

    // Who asks now comes too late: the same page again is what somebody expects who has clicked twice.
    void end_with(HttpResponse const& page)
    {
        std::deque<Visit> late;
        {
            std::lock_guard const lock(m_mutex);
            m_last_page = page;
            late.swap(m_waiting);
        }
        for (Visit const& visit : late)
            visit.responder->answer(page);
    }

private:
    void add(Visit visit)
    {
        std::unique_lock lock(m_mutex);
        if (m_last_page) {
            HttpResponse const page = *m_last_page;
            lock.unlock();
            visit.responder->answer(page);
            return;
        }
        m_waiting.push_back(std::move(visit));
        m_news.notify_one();
    }

    std::mutex m_mutex;
    std::condition_variable_any m_news;
    std::deque<Visit> m_waiting;
    std::optional<HttpResponse> m_last_page;
    std::unique_ptr<net::HttpServer> m_server; // goes first, since it calls the others
};

Result<LoopbackListener> bind_loopback_port(uint16_t port)
{
    auto visits = std::make_shared<BrowserVisits>();
    TRY(visits->open(port));
    return LoopbackListener {visits->port(), visits};
}

Result<LoopbackListener> bind_loopback_listener()
{
    auto const chosen = text::number<uint16_t>(platform::environment("VEMBRA_OAUTH_LOOPBACK_PORT"));
    for (uint16_t const port : {chosen.value_or(0), uint16_t(14200), uint16_t(3000), uint16_t(8080)}) {
        if (port == 0)
            continue;
        if (auto listener = bind_loopback_port(port))
            return listener;
    }
    return bind_ephemeral_loopback_listener();
}

Result<LoopbackListener> bind_ephemeral_loopback_listener()
{
    // The system picks a port that is free at 127.0.0.1. At [::1] somebody may have it.
    Result<LoopbackListener> listener = bind_loopback_port(0);
    for (int attempt = 0; !listener && attempt < 4; ++attempt)
        listener = bind_loopback_port(0);
    if (!listener)
        return fail(listener.error().prefixed("Failed to bind ephemeral loopback server: "));
    return listener;
}

std::string loopback_redirect_uri(LoopbackListener const& listener)
{
    return fmt::format("http://localhost:{}", listener.port);
}

static HttpResponse text_response(int status, std::string body)
{
    return {.status = status, .headers = {{"Content-Type", "text/plain; charset=utf-8"}}, .body = std::move(body)};
}

static HttpResponse html_response(int status, std::string body)
{
    return {.status = status,
        .headers = {{"Content-Type", "text/html; charset=utf-8"}, {"X-Content-Type-Options", "nosniff"},
            {"Content-Security-Policy", "default-src 'none'; style-src 'unsafe-inline'"}},
        .body = std::move(body)};
}

static constexpr std::string_view PAGE = R"(<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>{title}</title>
<style>
body {{ margin: 0; min-height: 100vh; display: flex; align-items: center; justify-content: center;
  background: {background}; color: #f8fafc; font-family: system-ui, sans-serif; line-height: 1.5 }}
main {{ box-sizing: border-box; background: {card}; border: 1px solid {accent}; text-align: center; {shape} }}
h1 {{ font-size: 1.4rem; {heading_style} }}
span {{ background: #10b981; color: #052e1f; border-radius: 99px; padding: 4px 14px; font-weight: 600 }}
small {{ color: #94a3b8 }}
</style>
</head>
<body><main>
{content}
</main></body>
</html>
)";

static HttpResponse success_page(std::string_view title, std::string_view badge, std::string_view heading,
    std::string_view told, std::string_view hint)
{
    return html_response(200,
        fmt::format(PAGE, fmt::arg("title", title), fmt::arg("background", "#090d16"), fmt::arg("card", "#131b2e"),
            fmt::arg("accent", "#10b981"), fmt::arg("shape", "border-radius: 16px; padding: 40px; max-width: 460px"),
            fmt::arg("heading_style", ""),
            fmt::arg("content",
                fmt::format("<span>&#x2713; {}</span>\n<h1>{}</h1>\n<p>{}</p>\n<small>{}</small>", badge, heading, told,
                    hint))));
}

static HttpResponse error_page(std::string_view description, std::string_view heading = "Authorization Cancelled")
{
    return html_response(400,
        fmt::format(PAGE, fmt::arg("title", "Vembra - Auth Error"), fmt::arg("background", "#0f172a"),
            fmt::arg("card", "#1e293b"), fmt::arg("accent", "#ef4444"),
            fmt::arg("shape", "border-radius: 12px; padding: 32px; max-width: 480px"),
            fmt::arg("heading_style", "color: #ef4444"),
            fmt::arg("content", fmt::format("<h1>{}</h1>\n<p>{}</p>", heading, formats::escape_xml(description)))));
}

static CallbackParameters parameters_of(std::string_view query)
{
    CallbackParameters parameters;
    for (std::string_view const piece : text::split(query, "&")) {
        size_t const end = std::min(piece.find('='), piece.size());
        if (end > 0)
            parameters.insert_or_assign(
                std::string(piece.substr(0, end)), net::form_decoded(piece.substr(std::min(end + 1, piece.size()))));
    }
    return parameters;
}

// What to answer to a request that isn't the browser coming back, so that the wait goes on.
static std::optional<HttpResponse> answer_to_others(IncomingRequest const& request)
{
    if (is_one_of(request.path, {"/favicon.ico", "/robots.txt", "/manifest.json"})
        || request.path.starts_with("/apple-touch-icon"))
        return text_response(200, "");
    // A page that is open elsewhere can load pictures and frames from here, or send forms into them. The way back from
    // a sign-in is a page of its own.
    if (request.header("Sec-Fetch-Dest").value_or("document") != "document")
        return text_response(403, "Forbidden");
    if (request.method != "GET")
        return std::nullopt;
    if (request.path != "/" && request.path != "/callback")
        return text_response(404, "Not Found");
    if (request.query.empty())
        return text_response(400, "Missing query parameters");
    return std::nullopt;
}

// What the user sees, and what the sign-in goes on with.
template <typename T> struct Outcome {
    HttpResponse page;
    Result<T> result;
};

template <typename T>
static Result<T> wait_for_browser(LoopbackListener const& listener, std::stop_token const& stop,
    std::chrono::milliseconds patience, std::string_view too_late,
    std::function<Outcome<T>(CallbackParameters)> const& examine)
{
    auto const deadline = std::chrono::steady_clock::now() + patience;
    while (auto const visit = listener.visits->next(deadline, stop)) {
        if (auto const answer = answer_to_others(visit->request)) {
            visit->responder->answer(*answer);
            continue;
        }
        Outcome<T> outcome = visit->request.method == "GET"
            ? examine(parameters_of(visit->request.query))
            : Outcome<T> {text_response(405, "Only GET callbacks are allowed"),
                fail("Received non-GET request on loopback listener")};
        visit->responder->answer(outcome.page);
        listener.visits->end_with(outcome.page);
        return std::move(outcome.result);
    }
    if (stop.stop_requested())
        return fail(ErrorCode::Cancelled, "Sign-in was cancelled");
    return fail(std::string(too_late));
}

static Outcome<std::string> examine_code(CallbackParameters parameters, std::string_view expected_state)
{
    auto const end = parameters.end();
    auto const code = parameters.find("code");
    auto const state = parameters.find("state");
    if (state == end)
        return {text_response(400, "Missing state parameter"), fail("OAuth callback missing state parameter")};
    if (state->second != expected_state)
        return {
            text_response(403, "CSRF state mismatch"), fail("OAuth state mismatch: potential CSRF attack detected")};
    if (auto const error = parameters.find("error"); error != end) { // any page could have the user told something
        auto const description = parameters.find("error_description");
        std::string const& told = (description != end ? description : error)->second;
        return {error_page(told), fail("OAuth provider error: " + told)};
    }
    if (code == end)
        return {text_response(400, "Missing code parameter"), fail("OAuth callback missing authorization code")};
    return {success_page("Vembra - Authorization Successful", "Identity Verified", "Vembra Authentication Complete",
                "Your cryptographic session key and dual-vault credentials have been securely stored in your local "
                "hardware keychain.",
                "You can safely close this browser window and return to Vembra."),
        std::move(code->second)};
}

Result<std::string> run_loopback_receiver(LoopbackListener listener, std::string_view expected_state,
    std::stop_token stop, std::chrono::milliseconds patience)
{
    return wait_for_browser<std::string>(listener, stop, patience,
        "OAuth 2.0 authorization timed out waiting for browser callback",
        [&](CallbackParameters parameters) { return examine_code(std::move(parameters), expected_state); });
}

Result<void> receive_loopback_parameters(LoopbackListener listener, std::string_view web_site,
    std::function<Result<void>(CallbackParameters const&)> const& complete, std::stop_token stop,
    std::chrono::milliseconds patience)
{
    HttpResponse const page =
        success_page("Vembra - Signed In", "Unified Account Connected", "Signed In to Vembra Desktop &amp; Web",
            fmt::format("Your account is now active on both this desktop app and {}.", formats::escape_xml(web_site)),
            "You can close this browser tab and return to Vembra.");
    HttpResponse const elsewhere = success_page("Vembra", "Received", "Return to Vembra",
        "It tells you there whether you are signed in.", "You can close this browser tab.");
    return wait_for_browser<void>(listener, stop, patience, "Portal sign-in timed out waiting for browser callback",
        [&](CallbackParameters const& parameters) {
            auto const completed = complete(parameters);
            if (completed)
                return Outcome<void> {page, completed};
            if (completed.error().code == ErrorCode::Cancelled)
                return Outcome<void> {elsewhere, completed};
            return Outcome<void> {error_page(completed.error().message, "You Are Not Signed In"), completed};
        });
}

Result<void> receive_posted_form(LoopbackListener listener, std::string_view path, std::string_view state_name,
    std::string_view expected_state, std::function<Result<void>(CallbackParameters const&)> const& complete,
    std::stop_token stop, std::chrono::milliseconds patience)
{
    auto const deadline = std::chrono::steady_clock::now() + patience;
    while (auto const visit = listener.visits->next(deadline, stop)) {
        IncomingRequest const& request = visit->request;
        CallbackParameters const form = parameters_of(request.body);
        auto const state = form.find(state_name);
        if (request.method != "POST" || request.path != path
            || request.header("Sec-Fetch-Dest").value_or("document") != "document" || state == form.end()
            || state->second != expected_state) {
            visit->responder->answer(text_response(404, "Not Found"));
            continue;
        }
        auto completed = complete(form);
        HttpResponse const page = completed
            ? success_page("Vembra - Signed In", "Identity Verified", "Signed In to Vembra",
                "Your organization has confirmed who you are.", "You can close this browser tab and return to Vembra.")
            : error_page(completed.error().message, "You Are Not Signed In");
        visit->responder->answer(page);
        listener.visits->end_with(page);
        return completed;
    }
    if (stop.stop_requested())
        return fail(ErrorCode::Cancelled, "Sign-in was cancelled");
    return fail("The organization's sign-in page didn't come back in time");
}

} // namespace vembra::auth::pkce
