#pragma once

#include <arpa/inet.h>
#include <cstdint>
#include <netinet/in.h>
#include <poll.h>
#include <string>
#include <string_view>
#include <sys/socket.h>
#include <unistd.h>

namespace vembra::test {

// One connection to a port of this machine, on which a test says exactly what it likes.
class LoopbackClient {
public:
    explicit LoopbackClient(uint16_t port)
        : m_socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        sockaddr_in address {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        m_is_connected = ::connect(m_socket, reinterpret_cast<sockaddr*>(&address), sizeof(address)) == 0;
    }
    ~LoopbackClient() { ::close(m_socket); }
    LoopbackClient(LoopbackClient const&) = delete;
    LoopbackClient& operator=(LoopbackClient const&) = delete;

    bool is_connected() const { return m_is_connected; }
    bool send(std::string_view bytes)
    {
        return ::send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL) == ssize_t(bytes.size());
    }
    bool is_cut_off() // without a word, within ten seconds
    {
        pollfd news {m_socket, POLLIN, 0};
        char byte;
        return ::poll(&news, 1, 10'000) == 1 && ::recv(m_socket, &byte, 1, 0) <= 0;
    }
    // What comes until it ends with `end`, the other side closes the connection, or nothing more comes for ten seconds.
    std::string read(std::string_view end = "\n\nnever")
    {
        std::string text;
        pollfd news {m_socket, POLLIN, 0};
        char byte;
        while (!text.ends_with(end) && ::poll(&news, 1, 10'000) == 1 && ::recv(m_socket, &byte, 1, 0) == 1)
            text += byte;
        return text;
    }

private:
    int m_socket;
    bool m_is_connected = false;
};

} // namespace vembra::test
