#pragma once

#include "mcp/protocol/message.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <variant>

namespace vembra::mcp {

struct Request {
    std::string method;
    Json params = Json::object();
    std::string version; // of the request itself, else the one that "initialize" agreed on; may be empty
    Json capabilities = Json::object(); // what the client said that it can do, with the request or in "initialize"
    std::string client = {}; // its name and version, as it says
    std::stop_token cancelled;

    bool is_stateless() const { return version >= STATELESS_VERSION; }
};

// What handling a request comes to: its answer, or first a question to the client.
struct Inquiry;
using Outcome = std::variant<Answer, Inquiry>;

struct Inquiry {
    using Next = std::function<Outcome(Answer reply)>;
    Inquiry(std::string method, Json params, Next next)
        : method(std::move(method))
        , params(std::move(params))
        , next(std::move(next))
    {
    }

    std::string method;
    Json params;
    Next next; // also called when the client can't be asked, with the reason; never when nobody awaits the answer
};

class RequestHandler {
public:
    virtual ~RequestHandler() = default;
    // Called from several threads at once.
    virtual Outcome handle_request(Request const&) = 0;
};

// Where messages for a client go: its pipe, or one of its HTTP responses. Used from any thread. The last reference to
// it goes away when everything has been answered that was asked with it.
class Outlet {
public:
    virtual ~Outlet() = default;
    virtual void send(Json const& message) = 0;
    virtual void refuse(Json const& error) { send(error); } // what breaks the protocol, so that nobody handles it
    virtual bool is_open() const = 0;
};

// One client: JSON-RPC, whatever carries it. Messages are taken in their order; requests run beside each other and are
// answered when they are ready. No thread waits while the client is asked something, since a person may have to decide.
class Session {
public:
    // With a version that needs no "initialize", or none before that.
    explicit Session(RequestHandler&, std::string_view version = {});
    ~Session(); // ends it and waits for what still runs, so it can't be called by that
    Session(Session const&) = delete;
    Session& operator=(Session const&) = delete;

    // One message or a batch. Doesn't wait for the answers, but that to "initialize" has been sent when this returns.
    void take(std::string_view message, std::shared_ptr<Outlet>);
    void wait(); // until everything is answered
    // Nothing more comes from the client: what it was asked fails, what it asked is still answered. Waits for that.
    void finish();
    void end(); // cancels everything that is open

private:
    // A request until it is answered. Whoever holds it works on it.
    struct Task {
        Json id;
        Request request;
        std::shared_ptr<Outlet> outlet;
        Inquiry::Next next = nullptr; // goes on with `reply`, once the client has been asked something
        Answer reply = {};
        std::optional<int> asking = {}; // the id of what the client hasn't replied to
    };

    void take_message(Json message, std::shared_ptr<Outlet> const&);
    void take_notification(std::string const& method, Json const& params);
    void take_reply(Json const& message);
    std::optional<ProtocolError> start(Task);
    void initialize(Json const& params, Json id, Outlet&);
    std::optional<ProtocolError> complete(Request&) const;

    void enqueue(Task); // with m_lock held
    void work(); // on a thread of the pool, until no task waits
    void proceed(Task);
    Outcome run(Task&);
    bool ask_client(Task&, Inquiry); // takes the task over, or leaves the reason in it why it can't
    static std::optional<Answer> ask_by_answer(Task&, Inquiry);
    void stop_asking(std::function<bool(Task const&)> const& is_meant); // with m_lock held

    RequestHandler& m_handler;
    bool const m_stands_alone; // knows no "initialize"

    mutable std::mutex m_lock;
    std::condition_variable m_idle;
    std::string m_agreed_version; // empty before "initialize"
    Json m_capabilities = Json::object();
    std::string m_client;
    std::map<Json, std::stop_source> m_open; // the requests without an answer, by their id
    std::deque<Task> m_waiting;
    std::map<Json, Task> m_asking; // by the id of what the client was asked, or of its subscription
    int m_last_inquiry = 0;
    size_t m_workers = 0;
    bool m_finished = false;
};

} // namespace vembra::mcp
