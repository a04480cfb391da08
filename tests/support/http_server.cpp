#include "support/http_server.h"

#include "base/text.h"

#include <arpa/inet.h>
#include <charconv>
#include <fmt/format.h>
#include <netinet/in.h>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>

namespace vembra::test {

HttpServer::HttpServer()
    : m_socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    sockaddr_in address {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    if (::bind(m_socket, any, size) != 0 || ::listen(m_socket, 8) != 0 || ::getsockname(m_socket, any, &size) != 0)
        throw std::runtime_error("no loopback port");
    m_port = ntohs(address.sin_port);
    m_thread = std::jthread([this] {
        for (int connection; !m_closing && (connection = ::accept(m_socket, nullptr, nullptr)) >= 0;) {
            serve(connection);
            ::close(connection);
        }
    });
}

HttpServer::~HttpServer()
{
    m_closing = true;
    ::shutdown(m_socket, SHUT_RDWR);
    m_thread.join();
    ::close(m_socket);
}

void HttpServer::set(std::string path, Answer answer)
{
    answer_with(std::move(path), [answer = std::move(answer)](std::string const&) { return answer; });
}

void HttpServer::answer_with(std::string path, std::function<Answer(std::string const&)> answer)
{
    std::lock_guard const lock(m_mutex);
    m_answers[std::move(path)] = std::move(answer);
}

std::string HttpServer::url(std::string const& path) const
{
    return fmt::format("http://127.0.0.1:{}{}", m_port, path);
}

std::string HttpServer::last_request() const
{
    std::lock_guard const lock(m_mutex);
    return m_last_request;
}

static std::string read_request(int connection)
{
    std::string request;
    size_t whole = std::string::npos;
    char buffer[4096];
    while (request.size() < whole) {
        ssize_t const count = ::recv(connection, buffer, sizeof(buffer), 0);
        if (count <= 0)
            break;
        request.append(buffer, size_t(count));
        size_t const end = request.find("\r\n\r\n");
        if (end == std::string::npos)
            continue;
        size_t body = 0;
        if (size_t const at = text::find_ignoring_ascii_case(request, "content-length: "); at < end)
            std::from_chars(&request[at + 16], &request[end], body);
        whole = end + 4 + body;
    }
    return request;
}

void HttpServer::serve(int connection)
{
    std::string const request = read_request(connection);
    if (!text::contains(request, "\r\n\r\n")) // whoever came has left again
        return;
    size_t const path = request.find(' ') + 1;
    Answer answer {.status = 404};
    {
        std::lock_guard const lock(m_mutex);
        m_last_request = request;
        ++m_requests;
        std::string const target = request.substr(path, request.find(' ', path) - path);
        auto found = m_answers.find(target);
        if (found == m_answers.end())
            found = m_answers.find(target.substr(0, target.find('?')));
        if (found == m_answers.end())
            found = m_answers.find("*");
        if (found != m_answers.end())
            answer = found->second(request);
    }
    if (answer.silent) {
        char byte;
        while (::recv(connection, &byte, 1, 0) > 0) { }
        return;
    }
    std::string const head = fmt::format("HTTP/1.1 {} X\r\nContent-Length: {}\r\nConnection: close\r\n{}\r\n",
        answer.status, answer.body.size(), answer.headers);
    std::string const all = head + (request.starts_with("HEAD") ? "" : answer.body.substr(0, answer.cut_after));
    for (size_t sent = 0; sent < all.size();) {
        ssize_t const count = ::send(connection, all.data() + sent, all.size() - sent, MSG_NOSIGNAL);
        if (count <= 0)
            return;
        sent += size_t(count);
    }
}

} // namespace vembra::test
