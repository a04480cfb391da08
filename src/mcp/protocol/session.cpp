#include "mcp/protocol/session.h"

#include "base/log.h"
#include "base/text.h"
#include "base/work_pool.h"

#include <cerrno>
#include <cstring>
#include <fmt/format.h>
#include <unistd.h>

namespace vembra::mcp {

namespace {
constexpr size_t LONGEST_MESSAGE = 64 << 20;
constexpr int DEEPEST_MESSAGE = 200; // copying a value takes some stack for each level
constexpr std::string_view VERSION_KEY = "io.modelcontextprotocol/protocolVersion";
constexpr std::string_view CAPABILITIES_KEY = "io.modelcontextprotocol/clientCapabilities";

Json member(Json const& object, std::string_view key, Json otherwise)
{
    if (!object.is_object())
        return otherwise;
    auto const found = object.find(key);
    return found == object.end() || found->is_null() ? otherwise : *found;
}
} // namespace

Session::Session(RequestHandler& handler, int input, int output)
    : m_handler(handler)
    , m_input(input)
    , m_output(output)
{
}

Result<void> Session::serve()
{
    std::string pending;
    size_t searched = 0;
    bool skipping = false; // the rest of a message that was too long
    bool anything = false;
    Result<void> outcome;
    for (;;) {
        char buffer[64 << 10];
        ssize_t const count = read(m_input, buffer, sizeof(buffer));
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            outcome = fail(ErrorCode::Io, fmt::format("Reading from the client failed: {}", std::strerror(errno)));
        if (count <= 0)
            break;
        anything = true;
        pending.append(buffer, size_t(count));
        size_t start = 0;
        for (size_t end; (end = pending.find('\n', std::max(start, searched))) != pending.npos; start = end + 1) {
            if (!std::exchange(skipping, false))
                take(std::string_view(pending).substr(start, end - start));
        }
        pending.erase(0, start);
        searched = pending.size();
        if (pending.size() > LONGEST_MESSAGE) {
            if (!std::exchange(skipping, true))
                send_error(nullptr, {error_code::INVALID_REQUEST, "The message is too long"});
            pending.clear();
            searched = 0;
        }
    }
    if (!skipping)
        take(pending);
    if (outcome && !anything)
        outcome = fail(ErrorCode::Cancelled, "The client closed the connection before it said anything");

    std::unique_lock lock(m_lock);
    m_all_answered.wait(lock, [&] { return m_tasks == 0; });
    return outcome;
}

void Session::take(std::string_view line)
{
    line = text::trim(line);
    if (line.empty())
        return;
    bool too_deep = false;
    auto const look = [&](int depth, Json::parse_event_t, Json&) {
        too_deep |= depth > DEEPEST_MESSAGE;
        return !too_deep;
    };
    Json message = Json::parse(line, look, false);
    if (too_deep) {
        send_error(nullptr, {error_code::INVALID_REQUEST, "The message is nested too deeply"});
        return;
    }
    if (message.is_discarded()) {
        send_error(nullptr, {error_code::PARSE, "Parse error"});
        return;
    }
    if (!message.is_array()) {
        take_message(std::move(message));
        return;
    }
    // A batch, which one of the protocol's versions allows; its answers come one by one, as they are ready.
    if (message.empty())
        send_error(nullptr, {error_code::INVALID_REQUEST, "Invalid request"});
    for (Json& part : message)
        take_message(std::move(part));
}

void Session::take_message(Json message)
{
    Json const method = member(message, "method", nullptr);
    Json const id = message.is_object() && message.contains("id") ? message["id"] : Json(Json::value_t::discarded);
    bool const has_id = !id.is_discarded();
    if (message.is_object() && method.is_null() && (message.contains("result") || message.contains("error")))
        return; // answers a request that nobody waits for
    if (!method.is_string() || (has_id && !id.is_string() && !id.is_number_integer())) {
        send_error(has_id && (id.is_string() || id.is_number_integer()) ? id : Json(nullptr),
            {error_code::INVALID_REQUEST, "Invalid request"});
        return;
    }
    Json params = member(message, "params", Json::object());
    if (!has_id) {
        take_notification(method, params);
        return;
    }
    if (!params.is_object()) {
        send_error(id, {error_code::INVALID_PARAMS, "The parameters must be an object"});
        return;
    }
    Request request {.method = method, .params = std::move(params)};
    if (auto refusal = complete(request)) {
        send_error(id, std::move(*refusal));
        return;
    }
    // "initialize" is answered at once, so that the messages behind it find what it settles.
    if (request.method == "initialize") {
        Json const& asked = request.params;
        std::string const requested =
            asked.value("protocolVersion", Json()).is_string() ? asked["protocolVersion"] : "";
        Json description = server_description();
        description["protocolVersion"] = agreed_version(requested);
        Peer peer {
            .version = description["protocolVersion"], .capabilities = member(asked, "capabilities", Json::object())};
        {
            std::lock_guard lock(m_lock);
            m_peer = std::move(peer);
        }
        send({{"jsonrpc", "2.0"}, {"id", id}, {"result", std::move(description)}});
        return;
    }
    run(id, std::move(request));
}

void Session::take_notification(std::string const& method, Json const& params)
{
    if (method != "notifications/cancelled")
        return;
    std::lock_guard lock(m_lock);
    if (auto found = m_running.find(member(params, "requestId", nullptr)); found != m_running.end())
        found->second.request_stop();
}

// Adds what the session knows of the client, and refuses requests whose metadata doesn't fit the protocol.
std::optional<ProtocolError> Session::complete(Request& request) const
{
    request.peer = m_peer; // written by this same thread only
    if (request.peer)
        request.version = request.peer->version;
    if (request.method == "initialize")
        return std::nullopt;

    Json const metadata = member(request.params, "_meta", Json::object());
    Json const stated = member(metadata, VERSION_KEY, nullptr);
    if (stated.is_string()) {
        request.version = stated;
        if (!is_known_version(request.version))
            return ProtocolError {error_code::UNSUPPORTED_VERSION, "Unsupported protocol version",
                {{"requested", request.version}, {"supported", KNOWN_VERSIONS}}};
    }
    if (request.is_stateless() || request.method == "server/discover" || !(stated.is_null() || stated.is_string())) {
        std::string broken;
        if (!stated.is_string())
            broken = VERSION_KEY;
        else if (!member(metadata, CAPABILITIES_KEY, nullptr).is_object())
            broken = CAPABILITIES_KEY;
        if (!broken.empty())
            return ProtocolError {error_code::INVALID_PARAMS,
                fmt::format("request _meta is missing or has malformed required fields: {}", broken)};
    }
    return std::nullopt;
}

void Session::run(Json id, Request request)
{
    {
        std::lock_guard lock(m_lock);
        auto const [place, is_new] = m_running.try_emplace(id);
        if (!is_new) {
            send_error(id, {error_code::INVALID_REQUEST, "A request with this id is still running"});
            return;
        }
        request.cancelled = place->second.get_token();
        ++m_tasks;
    }
    WorkPool::shared().post([this, id = std::move(id), request = std::move(request)] {
        Answer result = answer(request);
        {
            // Before the answer goes out, because the client may then use the id again.
            std::lock_guard lock(m_lock);
            m_running.erase(id);
        }
        // Nobody waits for the answer to a request that was cancelled.
        if (!request.cancelled.stop_requested()) {
            if (result) {
                send({{"jsonrpc", "2.0"}, {"id", id}, {"result", std::move(*result)}});
            } else {
                if (request.is_stateless() && result.error().code == error_code::RESOURCE_NOT_FOUND)
                    result.error().code = error_code::INVALID_PARAMS;
                send_error(id, std::move(result.error()));
            }
        }
        std::lock_guard lock(m_lock);
        --m_tasks;
        m_all_answered.notify_all();
    });
}

Answer Session::answer(Request const& request)
{
    try {
        return m_handler.handle_request(request);
    } catch (std::exception const& error) {
        log::error("vembra_mcp", "The request {} failed: {}", request.method, error.what());
        return Refusal(ProtocolError {error_code::INTERNAL, "Internal error"});
    }
}

void Session::send_error(Json id, ProtocolError error)
{
    Json body = {{"code", error.code}, {"message", std::move(error.message)}};
    if (!error.data.is_null())
        body["data"] = std::move(error.data);
    send({{"jsonrpc", "2.0"}, {"id", std::move(id)}, {"error", std::move(body)}});
}

void Session::send(Json const& message)
{
    std::string const line = message.dump(-1, ' ', false, Json::error_handler_t::replace) + "\n";
    std::lock_guard lock(m_output_lock);
    for (size_t done = 0; done < line.size() && !m_output_gone;) {
        ssize_t const count = write(m_output, line.data() + done, line.size() - done);
        if (count >= 0)
            done += size_t(count);
        else if (errno != EINTR)
            m_output_gone = true; // the client went away; its last requests end unheard
    }
}

} // namespace vembra::mcp
