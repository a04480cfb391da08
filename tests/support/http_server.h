#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>

namespace vembra::test {

// The other side of an HTTP request, on this machine. It answers by path and can misbehave.
class HttpServer {
public:
    struct Answer {
        int status = 200;
        std::string body;
        std::string headers; // whole lines
        size_t cut_after = std::string::npos; // bytes of the body after which the connection breaks
        bool silent = false; // nothing comes at all until the other side gives up
    };

    HttpServer();
    ~HttpServer();

    // A path without a query stands for all that have one and aren't set themselves, and "*" for all others.
    void set(std::string path, Answer answer);
    // For answers that depend on what was asked: on the whole text of the request.
    void answer_with(std::string path, std::function<Answer(std::string const& request)>);
    std::string url(std::string const& path = "") const;
    std::string last_request() const; // the whole text of it
    int requests() const { return m_requests; }

private:
    void serve(int connection);

    int m_socket = -1;
    int m_port = 0;
    std::atomic<bool> m_closing = false;
    std::atomic<int> m_requests = 0;
    mutable std::mutex m_mutex;
    std::map<std::string, std::function<Answer(std::string const&)>> m_answers;
    std::string m_last_request;
    std::jthread m_thread;
};

} // namespace vembra::test
