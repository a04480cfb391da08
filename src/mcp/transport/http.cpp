#include "mcp/transport/http.h"

#include "base/identifiers.h"
#include "base/lists.h"
#include "base/log.h"
#include "base/text.h"
#include "formats/mime.h"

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
class Post : public Outlet {
public:
    Post(std::shared_ptr<net::Responder> responder, std::string_view message, std::vector<net::HttpHeader> headers = {})
        : m_responder(std::move(responder))
        , m_headers(std::move(headers))
        , m_is_stream(text::trim(message).starts_with('['))
    {
    }
    ~Post() override { m_responder->answer({.status = 202}); } // unless something had to be said

    bool is_open() const override { return !m_responder->gone().stop_requested(); }

    void send(Json const& message) override { send(message, 200); }

protected:
    void send(Json const& message, int status)
    {
        std::string text = message.dump(-1, ' ', false, Json::error_handler_t::replace);
        if (!m_is_stream && !message.contains("method")) {
            m_headers.push_back({"Content-Type", std::string(JSON)});
            m_responder->answer({.status = status, .headers = std::move(m_headers), .body = std::move(text)});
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

// Newer clients read from the status what the protocol refused.
class LonePost final : public Post {
public:
    using Post::Post;
    void send(Json const& message) override
    {
        bool const is_unknown = member(member(message, "error"), "code") == error_code::METHOD_NOT_FOUND;
        Post::send(message, is_unknown ? 404 : 200);
    }
    void refuse(Json const& error) override { Post::send(error, 400); }
};

// A value that isn't plain ASCII comes as "=?base64?…?=".
std::string decoded(std::string_view value)
{
    constexpr std::string_view BEGIN = "=?base64?";
    constexpr std::string_view END = "?=";
    if (value.size() < BEGIN.size() + END.size() || !value.starts_with(BEGIN) || !value.ends_with(END))
        return std::string(value);
    value = value.substr(BEGIN.size(), value.size() - BEGIN.size() - END.size());
    return std::string(text_of(formats::decode_base64_lenient(value)));
}

Json stated_version(Json const& message)
{
    return member(member(member(message, "params"), "_meta"), "io.modelcontextprotocol/protocolVersion");
}

// What stands between may have let a request pass by its headers, so they must say what the request does.
std::optional<ProtocolError> contradiction(net::IncomingRequest const& request, Json const& message)
{
    if (!message.is_object() || !message.contains("id") || !message.contains("method"))
        return std::nullopt;
    Json const params = member(message, "params");
    Json const method = member(message, "method");
    struct {
        char const* header;
        Json value;
    } const mirrored[] = {
        {"Mcp-Protocol-Version", stated_version(message)},
        {"Mcp-Method", method},
        {"Mcp-Name",
            is_one_of(method, {"tools/call", "prompts/get"}) ? member(params, "name")
                : method == "resources/read"                 ? member(params, "uri")
                                                             : Json()},
    };
    for (auto const& [header, value] : mirrored) {
        if (value.is_string() && decoded(request.header(header).value_or("")) != value.get_ref<std::string const&>())
            return ProtocolError {error_code::HEADER_MISMATCH,
                fmt::format("The header {} is missing or doesn't say what the request does", header)};
    }
    return std::nullopt;
}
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
        if (size_t const guesses = m_guesses.exchange(0)) {
            log::warn("vembra_mcp::http_transport", "{} requests had a wrong token", guesses);
            m_options.note_guesses(guesses);
        }
        left.clear(); // waits for what they still do
        lock.lock();
    }
}

std::optional<net::HttpResponse> HttpTransport::refuse(net::IncomingRequest const& request)
{
    auto const header = [&](std::string_view name) { return request.header(name).value_or(""); };
    if (!net::is_loopback_host(header("Host"))
        || !is_local_origin(request.header("Origin").value_or("http://localhost")))
        return refusal(403);
    if (request.path.starts_with("/.well-known/")) // where clients look for a sign-in
        return refusal(404);
    std::string_view const credential = header("Authorization");
    constexpr std::string_view SCHEME = "Bearer ";
    if (!text::starts_with_any(credential, {SCHEME, "bearer "})
        || m_options.token != bytes_of(credential.substr(SCHEME.size()))) {
        m_guesses += !credential.empty();
        return refusal(401,
            credential.empty()
                ? "Unauthorized: the request has no token. There is no sign-in: send the header "
                  "\"Authorization: Bearer TOKEN\" with the token that this server was started with."
                : "Unauthorized: the token is wrong. It must be the one that this server was started with.");
    }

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
    std::string_view const version = request.header("Mcp-Protocol-Version").value_or("");
    if (!id && request.method == "POST" && version >= STATELESS_VERSION) {
        answer_alone(request, std::move(responder));
        return;
    }
    if (!version.empty() && !is_known_version(version)) {
        responder->answer(refusal(400, "Bad Request: Unsupported protocol version"));
        return;
    }
    if (!id) {
        begin_session(request, std::move(responder));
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
void HttpTransport::answer_alone(net::IncomingRequest const& request, std::shared_ptr<net::Responder> responder)
{
    std::stop_token const gone = responder->gone();
    auto const post = std::make_shared<LonePost>(std::move(responder), request.body);
    if (Answer const message = parse_message(request.body)) {
        if (auto error = contradiction(request, *message)) {
            post->refuse(error_response(member(*message, "id"), std::move(*error)));
            return;
        }
    }
    Session session(m_handler, STATELESS_VERSION);
    session.take(request.body, post);
    std::stop_callback const cancel(gone, [&] { session.end(); });
    session.wait();
}

void HttpTransport::begin_session(net::IncomingRequest const& request, std::shared_ptr<net::Responder> responder)
{
    std::string_view const message = request.body;
    Answer const parsed = parse_message(message);
    if (!parsed || member(*parsed, "method") != "initialize") {
        if (parsed && stated_version(*parsed).is_string())
            answer_alone(request, std::move(responder)); // which refuses it for its headers
        else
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
