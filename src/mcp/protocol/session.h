#pragma once

#include "base/result.h"
#include "mcp/protocol/versions.h"

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace vembra::mcp {

namespace error_code {
inline constexpr int PARSE = -32700;
inline constexpr int INVALID_REQUEST = -32600;
inline constexpr int METHOD_NOT_FOUND = -32601;
inline constexpr int INVALID_PARAMS = -32602;
inline constexpr int INTERNAL = -32603;
inline constexpr int RESOURCE_NOT_FOUND = -32002;
inline constexpr int UNSUPPORTED_VERSION = -32022;
} // namespace error_code

// A refusal on the level of the protocol; a tool that fails is none.
struct ProtocolError {
    int code = error_code::INTERNAL;
    std::string message;
    Json data = nullptr;
};
using Answer = tl::expected<Json, ProtocolError>;
using Refusal = tl::unexpected<ProtocolError>;

// What "initialize" told of the client.
struct Peer {
    std::string version; // the agreed one
    Json capabilities = Json::object();
};

struct Request {
    std::string method;
    Json params = Json::object();
    std::optional<Peer> peer;
    std::string version; // of the request itself, else the agreed one; may be empty
    std::stop_token cancelled;

    bool is_stateless() const { return version >= STATELESS_VERSION; }
    bool client_supports(std::string_view capability) const { return peer && peer->capabilities.contains(capability); }
};

class RequestHandler {
public:
    virtual ~RequestHandler() = default;
    // Called from several threads at once.
    virtual Answer handle_request(Request const&) = 0;
};

// One client on two file descriptors: JSON-RPC, one message a line. Messages are taken in their order; each request
// runs as a task of its own and is answered when it is ready.
class Session {
public:
    Session(RequestHandler&, int input, int output);

    // Until the client closes its end; what was asked by then is still answered. It is an error when the input ends
    // before any message arrived or can't be read.
    Result<void> serve();

private:
    void take(std::string_view line);
    void take_message(Json message);
    void take_notification(std::string const& method, Json const& params);
    std::optional<ProtocolError> complete(Request&) const;
    void run(Json id, Request);
    Answer answer(Request const&);
    void send(Json const& message);
    void send_error(Json id, ProtocolError);

    RequestHandler& m_handler;
    int m_input;
    int m_output;

    std::mutex m_output_lock;
    bool m_output_gone = false;

    std::mutex m_lock;
    std::condition_variable m_all_answered;
    std::optional<Peer> m_peer;
    std::map<Json, std::stop_source> m_running; // by the request's id
    size_t m_tasks = 0; // also those that are still sending their answer
};

} // namespace vembra::mcp
