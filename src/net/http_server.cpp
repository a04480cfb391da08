#include "net/http_server.h"

#include "base/log.h"
#include "base/text.h"
#include "base/work_pool.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/read.hpp>
#include <boost/beast/http/string_body.hpp>

#include <algorithm>
#include <array>
#include <cerrno>
#include <condition_variable>
#include <fcntl.h>
#include <fmt/format.h>
#include <limits>
#include <mutex>
#include <sys/socket.h>
#include <thread>
#include <utility>

namespace vembra::net {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = boost::beast::http;
using asio::ip::tcp;
using boost::system::error_code;
using boost::system::system_error;

namespace {
constexpr uint32_t MOST_HEAD = 16 << 10;
constexpr size_t MOST_UNSENT = 1 << 20; // of a stream, before who writes it has to wait
constexpr auto PAUSE = std::chrono::milliseconds(100);
constexpr auto FAREWELL = std::chrono::seconds(2);

std::string head_text(HttpResponse const& response, std::string_view framing)
{
    std::string text = fmt::format("HTTP/1.1 {}\r\n{}\r\n", status_text(response.status), framing);
    for (HttpHeader const& header : response.headers)
        text += fmt::format("{}: {}\r\n", header.name, header.value);
    return text += "\r\n";
}

std::string whole_text(HttpResponse const& response, std::string_view more = {})
{
    return head_text(response, fmt::format("Content-Length: {}{}", response.body.size(), more)) + response.body;
}

// Programs that this one starts don't get it, or they would keep the port when this one ends.
void keep_to_this_program(int socket)
{
    ::fcntl(socket, F_SETFD, FD_CLOEXEC);
}

// Whether somebody tries one secret after the other.
class Guesses {
public:
    void count()
    {
        if (!are_recent())
            m_count = 0;
        ++m_count;
        m_last = Clock::now();
    }
    bool are_many() const { return m_count > 10 && are_recent(); }

private:
    using Clock = std::chrono::steady_clock;
    bool are_recent() const { return Clock::now() - m_last < std::chrono::minutes(1); }
    int m_count = 0;
    Clock::time_point m_last;
};
} // namespace

std::optional<std::string_view> IncomingRequest::header(std::string_view name) const
{
    for (HttpHeader const& header : headers) {
        if (text::equals_ignoring_ascii_case(header.name, name))
            return header.value;
    }
    return std::nullopt;
}

bool is_loopback_host(std::string_view host)
{
    host = text::trim(host);
    size_t const colon = host.rfind(':');
    if (colon != host.npos && std::ranges::all_of(host.substr(colon + 1), text::is_ascii_digit))
        host = host.substr(0, colon);
    return host == "127.0.0.1" || host == "[::1]" || text::equals_ignoring_ascii_case(host, "localhost");
}

// What lies between the one who answers and the connection, which belongs to the server's own thread.
class Responder::Channel {
public:
    enum class State { Unanswered, Answered, Streaming, Ended };

    explicit Channel(std::function<void()> wake_connection)
        : m_wake_connection(std::move(wake_connection))
    {
    }

    // Hands bytes to the connection, if the answer is in the state for them.
    void advance(State from, State to, std::string_view bytes)
    {
        std::unique_lock lock(m_lock);
        m_room.wait(lock, [&] { return m_unsent.size() < MOST_UNSENT || !m_wake_connection; });
        if (m_state != from)
            return;
        m_state = to;
        if (!m_wake_connection)
            return;
        m_unsent += bytes;
        m_wake_connection();
    }

    struct Piece {
        std::string bytes;
        State state;
    };
    Piece take()
    {
        std::lock_guard lock(m_lock);
        m_room.notify_all();
        return {std::exchange(m_unsent, {}), m_state};
    }

    void close() // the connection sends no more of it
    {
        {
            std::lock_guard lock(m_lock);
            m_wake_connection = nullptr;
            m_unsent.clear();
        }
        m_gone.request_stop(); // before whoever waits to write goes on, and would write in vain
        m_room.notify_all();
    }

    std::stop_token gone() const { return m_gone.get_token(); }

private:
    std::mutex m_lock;
    std::condition_variable m_room;
    std::string m_unsent;
    State m_state = State::Unanswered;
    std::function<void()> m_wake_connection; // while it is there
    std::stop_source m_gone;
};

using State = Responder::Channel::State;

Responder::Responder(std::shared_ptr<Channel> channel)
    : m_channel(std::move(channel))
{
}

Responder::~Responder()
{
    answer({.status = 500});
    m_channel->advance(State::Streaming, State::Ended, {});
}

void Responder::answer(HttpResponse response)
{
    m_channel->advance(State::Unanswered, State::Answered, whole_text(response));
}

void Responder::begin(HttpResponse response)
{
    // The end of the connection is the end of the stream.
    m_channel->advance(State::Unanswered, State::Streaming, head_text(response, "Connection: close") + response.body);
}

void Responder::write(std::string_view piece)
{
    m_channel->advance(State::Streaming, State::Streaming, piece);
}

std::stop_token Responder::gone() const
{
    return m_channel->gone();
}

namespace {

// What a client gets that doesn't speak HTTP/1.1 or sends too much; nothing where the connection itself has failed.
std::optional<HttpResponse> complaint_about(error_code const& failure, size_t most_body)
{
    static auto const& of_http = http::make_error_code(http::error::bad_method).category();
    if (failure.category() != of_http || failure == http::error::end_of_stream
        || failure == http::error::partial_message)
        return std::nullopt;
    if (failure == http::error::header_limit)
        return HttpResponse {.status = 431};
    if (failure == http::error::body_limit)
        return HttpResponse {
            .status = 413, .body = fmt::format("Payload Too Large: request body exceeds {} bytes", most_body)};
    return HttpResponse {.status = 400};
}

IncomingRequest head_of(http::request<http::string_body> const& message)
{
    std::string const target(message.target());
    size_t const end = std::min(target.find('?'), target.size());
    IncomingRequest request {.method = std::string(message.method_string()),
        .path = target.substr(0, end),
        .query = end < target.size() ? target.substr(end + 1) : ""};
    for (auto const& field : message)
        request.headers.push_back({std::string(field.name_string()), std::string(field.value())});
    return request;
}

// One client's connection. All of it runs on the server's thread.
class Connection : public std::enable_shared_from_this<Connection> {
public:
    Connection(tcp::socket socket, HttpServer::Site const& site, Guesses& guesses)
        : m_site(site)
        , m_guesses(guesses)
        , m_stream(std::move(socket))
        , m_news(m_stream.get_executor(), asio::steady_timer::time_point::max())
    {
        error_code ignored;
        m_stream.socket().set_option(tcp::no_delay(true), ignored); // events of a stream don't wait for each other
    }

    asio::awaitable<void> serve()
    {
        std::optional<HttpResponse> complaint;
        try {
            bool more = true;
            while (more && !m_is_stopping)
                more = co_await serve_request();
        } catch (system_error const& error) {
            complaint = complaint_about(error.code(), m_site.most_body);
        }
        if (complaint)
            co_await refuse(*complaint);
    }

    // Whether all that is known of the client is that it connected.
    bool is_stranger() const { return !m_is_let_in && m_stream.socket().is_open(); }

    void close()
    {
        let_go();
        m_stream.close();
    }

    void stop()
    {
        m_is_stopping = true;
        if (m_channel)
            m_news.cancel();
        else
            m_stream.close();
    }

private:
    // Says whether the connection may carry another request.
    asio::awaitable<bool> serve_request()
    {
        http::request_parser<http::string_body> parser;
        parser.header_limit(MOST_HEAD);
        parser.body_limit(std::numeric_limits<uint64_t>::max()); // who may not ask isn't told the limit
        m_stream.expires_after(m_site.patience);
        co_await http::async_read_header(m_stream, m_buffer, parser, asio::use_awaitable);
        IncomingRequest request = head_of(parser.get());
        error_code gone;
        request.client_port = m_stream.socket().remote_endpoint(gone).port();
        request.server_port = m_stream.socket().local_endpoint(gone).port();
        if (!m_is_let_in && m_guesses.are_many()) {
            asio::steady_timer pause(m_stream.get_executor(), m_site.caution);
            co_await pause.async_wait(asio::use_awaitable);
        }
        if (std::optional<HttpResponse> const refusal = m_site.refuse(request)) {
            if (refusal->status == 401)
                m_guesses.count();
            co_await refuse(*refusal);
            co_return false;
        }

        m_is_let_in = true;
        if (parser.content_length().value_or(0) > m_site.most_body)
            throw system_error(http::error::body_limit);
        parser.body_limit(m_site.most_body);
        if (request.header("Expect"))
            co_await send("HTTP/1.1 100 Continue\r\n\r\n");
        m_stream.expires_after(m_site.patience);
        co_await http::async_read(m_stream, m_buffer, parser, asio::use_awaitable);
        request.body = std::move(parser.get().body());

        hand_over(std::move(request));
        bool const is_stream = co_await send_answer();
        let_go();
        co_return parser.keep_alive() && !is_stream;
    }

    void hand_over(IncomingRequest request)
    {
        // The channel calls this only until it is let go of.
        m_channel = std::make_shared<Responder::Channel>(
            [this] { asio::post(m_stream.get_executor(), [self = shared_from_this()] { self->m_news.cancel(); }); });
        watch(m_channel);
        // The server's thread doesn't end before the job has.
        WorkPool::shared().post(
            [busy = asio::make_work_guard(m_stream.get_executor()), &site = m_site, request = std::move(request),
                responder = std::make_shared<Responder>(m_channel)]() mutable {
                site.answer(std::move(request), std::move(responder));
            });
    }

    void let_go()
    {
        if (m_channel)
            std::exchange(m_channel, nullptr)->close();
    }

    // Notices when the client goes away before it has its answer. What it sends meanwhile is kept for its next request,
    // since its end comes behind that; one that sends more than a whole request is cut off.
    void watch(std::shared_ptr<Responder::Channel> const& channel)
    {
        auto const look = [self = shared_from_this(), channel](error_code const& failure) {
            if (failure || self->m_channel != channel)
                return;
            auto const room = self->m_buffer.prepare(MOST_HEAD);
            ssize_t const count =
                ::recv(self->m_stream.socket().native_handle(), room.data(), room.size(), MSG_DONTWAIT);
            self->m_buffer.commit(count > 0 ? size_t(count) : 0);
            if ((count > 0 && self->m_buffer.size() <= MOST_HEAD + self->m_site.most_body)
                || (count < 0 && errno == EAGAIN)) {
                self->watch(channel);
            } else {
                self->m_stream.close();
                self->m_news.cancel();
            }
        };
        m_stream.socket().async_wait(tcp::socket::wait_read, look);
    }

    // Says whether it was a stream.
    asio::awaitable<bool> send_answer()
    {
        for (;;) {
            Responder::Channel::Piece const piece = m_channel->take();
            bool const is_stream = piece.state == State::Streaming || piece.state == State::Ended;
            if (!m_stream.socket().is_open() || (is_stream && m_is_stopping))
                co_return true;
            if (!piece.bytes.empty()) {
                co_await send(piece.bytes);
            } else if (piece.state == State::Answered || piece.state == State::Ended) {
                co_return is_stream;
            } else {
                error_code woken;
                auto token = asio::redirect_error(asio::use_awaitable, woken);
                co_await m_news.async_wait(token);
            }
        }
    }

    asio::awaitable<void> send(std::string_view text)
    {
        while (!text.empty()) {
            m_stream.expires_after(m_site.patience);
            auto const bytes = asio::buffer(text);
            text.remove_prefix(co_await m_stream.async_write_some(bytes, asio::use_awaitable));
        }
    }

    // The client may still be sending, and would lose the answer if the connection ended at once.
    asio::awaitable<void> refuse(HttpResponse const& response)
    {
        std::string const text = whole_text(response, "\r\nConnection: close");
        co_await send(text);
        error_code failure;
        auto token = asio::redirect_error(asio::use_awaitable, failure);
        m_stream.socket().shutdown(tcp::socket::shutdown_send, failure);
        m_stream.expires_after(FAREWELL);
        std::array<char, 4096> unread;
        while (!failure)
            co_await m_stream.async_read_some(asio::buffer(unread), token);
    }

    HttpServer::Site const& m_site;
    Guesses& m_guesses;
    beast::tcp_stream m_stream;
    beast::flat_buffer m_buffer;
    asio::steady_timer m_news; // waiting for it ends when the channel has something
    std::shared_ptr<Responder::Channel> m_channel; // of the request that is being answered
    bool m_is_let_in = false;
    bool m_is_stopping = false;
};

} // namespace

class HttpServer::Listener {
public:
    explicit Listener(Site site)
        : m_site(std::move(site))
    {
    }

    void start() // throws when the port can't be had
    {
        listen(m_acceptor, {asio::ip::address_v4::loopback(), m_site.port});
        m_port = m_acceptor.local_endpoint().port();
        if (m_site.is_localhost)
            listen_at_ipv6();
        m_thread = std::jthread([this] {
            name_thread("vembra-http");
            m_context.run();
        });
    }

    ~Listener()
    {
        asio::post(m_context, [this] {
            m_acceptor.close();
            m_ipv6_acceptor.close();
            for (auto const& connection : m_connections)
                connection->stop();
        });
    }

    uint16_t port() const { return m_port; }

private:
    void listen(tcp::acceptor& acceptor, tcp::endpoint const& here)
    {
        acceptor.open(here.protocol());
        keep_to_this_program(acceptor.native_handle());
        acceptor.set_option(tcp::acceptor::reuse_address(true));
        acceptor.bind(here);
        acceptor.listen();
        asio::co_spawn(m_context, accept(acceptor), asio::detached);
    }

    void listen_at_ipv6()
    {
        try {
            listen(m_ipv6_acceptor, {asio::ip::address_v6::loopback(), m_port});
        } catch (system_error const& error) {
            if (error.code() == asio::error::address_in_use)
                throw;
            log::debug("vembra_http", "This machine has no [::1]: {}", error.what());
        }
    }

    asio::awaitable<void> accept(tcp::acceptor& acceptor)
    {
        asio::steady_timer pause(m_context);
        error_code failure;
        auto token = asio::redirect_error(asio::use_awaitable, failure);
        while (acceptor.is_open()) {
            tcp::socket socket(m_context);
            failure = {};
            if (has_room())
                co_await acceptor.async_accept(socket, token);
            if (socket.is_open()) {
                keep_to_this_program(socket.native_handle());
                auto const connection = std::make_shared<Connection>(std::move(socket), m_site, m_guesses);
                asio::co_spawn(m_context, serve(connection), asio::detached);
            } else if (acceptor.is_open()) {
                // Too many connections, or the system gives no more files.
                pause.expires_after(PAUSE);
                co_await pause.async_wait(token);
            }
        }
    }

    // Other users of this machine may connect too, as often as they like and without a word.
    bool has_room()
    {
        if (m_connections.size() < m_site.most_connections)
            return true;
        auto const eldest = std::ranges::find_if(m_connections, &Connection::is_stranger);
        if (eldest == m_connections.end())
            return false;
        (*eldest)->close();
        return true;
    }

    asio::awaitable<void> serve(std::shared_ptr<Connection> connection)
    {
        m_connections.push_back(connection);
        try {
            co_await connection->serve();
        } catch (std::exception const& error) {
            log::debug("vembra_http", "A connection ended: {}", error.what());
        }
        connection->close();
        std::erase(m_connections, connection);
    }

    Site const m_site;
    Guesses m_guesses;
    asio::io_context m_context {1};
    tcp::acceptor m_acceptor {m_context};
    tcp::acceptor m_ipv6_acceptor {m_context};
    std::vector<std::shared_ptr<Connection>> m_connections; // in the order of their arrival
    uint16_t m_port = 0;
    std::jthread m_thread;
};

Result<std::unique_ptr<HttpServer>> HttpServer::start(Site site)
{
    auto listener = std::make_unique<Listener>(std::move(site));
    try {
        listener->start();
    } catch (system_error const& error) {
        return fail(ErrorCode::Network, error.code().message());
    }
    return std::unique_ptr<HttpServer>(new HttpServer(std::move(listener)));
}

HttpServer::HttpServer(std::unique_ptr<Listener> listener)
    : m_listener(std::move(listener))
{
}

HttpServer::~HttpServer() = default;

uint16_t HttpServer::port() const
{
    return m_listener->port();
}

} // namespace vembra::net
