#pragma once

#include "base/result.h"
#include "mcp/protocol/message.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace vembra::mcp {

struct Request {
    std::string method;
    Json params = Json::object();
    std::string version; // of the request itself, else the one that "initialize" agreed on; may be empty
    std::stop_token cancelled;

    bool is_stateless() const { return version >= STATELESS_VERSION; }
};

class RequestHandler {
public:
    virtual ~RequestHandler() = default;
    // Called from several threads at once.
    virtual Answer handle_request(Request const&) = 0;
};

// One client on two file descriptors: JSON-RPC, one message a line. Messages are taken in their order; requests run
// beside each other and are answered when they are ready.
class Session {
public:
    // A client may read as slowly as it likes. One that has closed its end counts as gone when it then takes nothing
    // for as long as `patience`.
    Session(RequestHandler&, int input, int output, std::chrono::milliseconds patience = std::chrono::seconds(30));

    // Until the client closes its end; what was asked by then is still answered. It is an error when the input ends
    // before any message arrived or can't be read.
    Result<void> serve();

private:
    void take(std::string_view line);
    void take_message(Json message);
    void take_notification(std::string const& method, Json const& params);
    void initialize(Json id, Json const& params);
    std::optional<ProtocolError> complete(Request&) const;

    struct Question {
        Json id;
        Request request;
    };
    void enqueue(Question);
    void answer_questions(); // on a thread of the pool, until none waits
    void answer(Question&);
    Answer ask_handler(Request const&);

    void send(Json const& message);
    void send_error(Json id, ProtocolError);
    bool client_takes_more() const;

    RequestHandler& m_handler;
    int m_input;
    int m_output;
    std::chrono::milliseconds m_patience;
    std::string m_agreed_version; // used only by the thread that reads

    std::mutex m_output_lock;
    std::atomic<bool> m_output_gone = false;

    std::mutex m_lock;
    std::condition_variable m_all_answered;
    std::map<Json, std::stop_source> m_open; // the requests without an answer, by their id
    std::deque<Question> m_waiting;
    size_t m_workers = 0; // threads that answer
};

} // namespace vembra::mcp
