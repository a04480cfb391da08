#include "mcp/transport/http.h"

#include "base/identifiers.h"
#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"

#include <atomic>
#include <condition_variable>
#include <fmt/format.h>
#include <vector>

namespace vembra::mcp {

namespace {
constexpr size_t LONGEST_MESSAGE = 4 << 20;
constexpr std::string_view EVENTS = "text/event-stream";
constexpr std::string_view JSON = "application/json";

net::HttpResponse refusal(int status, std::string reason = {})
{
    return {.status = status, .body = std::move(reason)};
}

bool is_local_origin(std::string_view origin)
{
    origin = text::trim(origin);
    size_t const scheme = origin.starts_with("http://") ? 7 : origin.starts_with("https://") ? 8 : origin.size();
    std::string_view const rest = origin.substr(scheme);
    return net::is_loopback_host(rest.substr(0, rest.find_first_of("/?#")));
}

net::HttpResponse event_stream()
{
    return {.status = 200, .headers = {{"Content-Type", std::string(EVENTS)}, {"Cache-Control", "no-cache"}}};
}

// The response to one POST. A lone answer is its body; a question to the client, or a batch, makes it an event stream.
class Post final : public Outlet {
public:
    Post(std::shared_ptr<net::Responder> responder, std::string_view message, std::vector<net::HttpHeader> headers = {})
        : m_responder(std::move(responder))
        , m_headers(std::move(headers))
        , m_is_stream(text::trim(message).starts_with('['))
    {
    }
    ~Post() override { m_responder->answer({.status = 202}); } // unless something had to be said

    bool is_open() const override { return !m_responder->gone().stop_requested(); }

    void send(Json const& message) override
    {
        std::string text = message.dump(-1, ' ', false, Json::error_handler_t::replace);
        if (!m_is_stream && !message.contains("method")) {
            m_headers.push_back({"Content-Type", std::string(JSON)});
            m_responder->answer({.status = 200, .headers = std::move(m_headers), .body = std::move(text)});
            return;
        }
        m_is_stream = true;
        m_responder->begin(event_stream());
        m_responder->write(fmt::format("event: message\ndata: {}\n\n", text));
    }

private:
    std::shared_ptr<net::Responder> m_responder;
    std::vector<net::HttpHeader> m_headers;
    std::atomic<bool> m_is_stream;
};
} // namespace

struct HttpTransport::Client {
    using Clock = std::chrono::steady_clock;

    explicit Client(RequestHandler& handler)
        : session(handler)
    {
    }

    // Whether it has wanted nothing for so long, neither an answer nor events.
    bool has_left(std::chrono::milliseconds limit)
    {
        size_t const ended = std::erase_if(visits, [](std::stop_token const& gone) { return gone.stop_requested(); });
        if (ended > 0 || !visits.empty())
            last_seen = Clock::now();
        return Clock::now() - last_seen > limit;
    }

    Clock::time_point last_seen = Clock::now();
    std::vector<std::stop_token> visits; // its open requests
    std::shared_ptr<net::Responder> events;
    Session session;
};

HttpTransport::HttpTransport(RequestHandler& handler, Options options)
    : m_handler(handler)
    , m_options(std::move(options))
{
}

HttpTransport::~HttpTransport() = default;

Result<std::unique_ptr<HttpTransport>> HttpTransport::start(RequestHandler& handler, Options options)
{
    if (options.token.empty())
        return fail(ErrorCode::Invalid, "Clients need a token");
    std::unique_ptr<HttpTransport> transport(new HttpTransport(handler, std::move(options)));
    HttpTransport& self = *transport;
    self.m_server = TRY(net::HttpServer::start({
        .port = self.m_options.port,
        .most_body = LONGEST_MESSAGE,
        .refuse = [&self](net::IncomingRequest const& request) { return self.refuse(request); },
        .answer = [&self](net::IncomingRequest const& request,
                      std::shared_ptr<net::Responder> responder) { self.answer(request, std::move(responder)); },
    }));
    log::info("vembra_mcp::http_transport", "Vembra MCP Streamable HTTP ({}) listening on http://127.0.0.1:{}/mcp",
        STATELESS_VERSION, self.port());
    return transport;
}

void HttpTransport::serve(std::stop_token stop)
{
    std::condition_variable_any never;
    std::unique_lock lock(m_lock);
    while (!stop.stop_requested()) {
        never.wait_for(lock, stop, m_options.idle_limit / 10, [] { return false; });
        std::vector<std::shared_ptr<Client>> left;
        std::erase_if(m_clients, [&](auto& client) {
            if (!client.second->has_left(m_options.idle_limit))
                return false;
            left.push_back(std::move(client.second));
            return true;
        });
        lock.unlock();
        left.clear(); // waits for what they still do
        lock.lock();
    }
}

std::optional<net::HttpResponse> HttpTransport::refuse(net::IncomingRequest const& request) const
{
    auto const header = [&](std::string_view name) { return request.header(name).value_or(""); };
    if (!net::is_loopback_host(header("Host"))
        || !is_local_origin(request.header("Origin").value_or("http://localhost")))
        return refusal(403);
    std::string_view const credential = header("Authorization");
    constexpr std::string_view SCHEME = "Bearer ";
    if (!text::starts_with_any(credential, {SCHEME, "bearer "})
        || m_options.token != bytes_of(credential.substr(SCHEME.size())))
        return refusal(401);

    if (request.path != "/mcp" && !request.path.starts_with("/mcp/"))
        return refusal(404);
    if (!is_one_of(request.method, {"POST", "GET", "DELETE"}))
        return net::HttpResponse {.status = 405, .headers = {{"Allow", "POST, GET, DELETE"}}};
    bool const takes_events = text::contains(header("Accept"), EVENTS);
    if (request.method == "GET" && !takes_events)
        return refusal(406, "Not Acceptable: Client must accept text/event-stream");
    if (request.method != "POST")
        return std::nullopt;
    if (!takes_events || !text::contains(header("Accept"), JSON))
        return refusal(406, "Not Acceptable: Client must accept both application/json and text/event-stream");
    std::string_view const type = header("Content-Type");
    if (!text::equals_ignoring_ascii_case(text::trim(type.substr(0, type.find(';'))), JSON))
        return refusal(415, "Unsupported Media Type: Content-Type must be application/json");
    return std::nullopt;
}

void HttpTransport::answer(net::IncomingRequest const& request, std::shared_ptr<net::Responder> responder)
{
    std::optional<std::string_view> const id = request.header("Mcp-Session-Id");
    if (!id && request.method == "POST" && request.header("Mcp-Protocol-Version").value_or("") >= STATELESS_VERSION) {
        answer_alone(request.body, std::move(responder));
        return;
    }
    if (!id) {
        begin_session(request.body, std::move(responder));
        return;
    }
    std::shared_ptr<Client> const client = find_client(*id, responder->gone(), request.method == "DELETE");
    if (!client) {
        responder->answer(refusal(404, "Not Found: Session not found"));
    } else if (request.method == "POST") {
        client->session.take(request.body, std::make_shared<Post>(std::move(responder), request.body));
    } else if (request.method == "GET") {
        responder->begin(event_stream());
        std::lock_guard const lock(m_lock);
        client->events.swap(responder); // and ends the last one
    } else {
        responder->answer({.status = 200});
    }
}

// Newer clients have no session. They cancel a request by closing its connection.
void HttpTransport::answer_alone(std::string_view message, std::shared_ptr<net::Responder> responder)
{
    Session session(m_handler, STATELESS_VERSION);
    std::stop_token const gone = responder->gone();
    session.take(message, std::make_shared<Post>(std::move(responder), message));
    std::stop_callback const cancel(gone, [&] { session.end(); });
    session.wait();
}

void HttpTransport::begin_session(std::string_view message, std::shared_ptr<net::Responder> responder)
{
    Answer const parsed = parse_message(message);
    if (!parsed || !parsed->is_object() || parsed->value("method", Json()) != "initialize") {
        responder->answer(refusal(400, "Bad Request: Mcp-Session-Id header is required"));
        return;
    }
    auto const client = std::make_shared<Client>(m_handler);
    std::string const id = random_uuid();
    {
        std::lock_guard const lock(m_lock);
        m_clients.emplace(id, client);
    }
    std::vector<net::HttpHeader> headers = {{"Mcp-Session-Id", id}};
    client->session.take(message, std::make_shared<Post>(std::move(responder), message, std::move(headers)));
}

std::shared_ptr<HttpTransport::Client> HttpTransport::find_client(
    std::string_view id, std::stop_token visit, bool for_the_last_time)
{
    std::lock_guard const lock(m_lock);
    auto const found = m_clients.find(id);
    if (found == m_clients.end() || found->second->has_left(m_options.idle_limit))
        return nullptr;
    std::shared_ptr<Client> client = found->second;
    client->visits.push_back(std::move(visit));
    if (for_the_last_time)
        m_clients.erase(found);
    return client;
}

} // namespace vembra::mcp
