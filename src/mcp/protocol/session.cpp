#include "mcp/protocol/session.h"

#include "base/log.h"
#include "base/text.h"
#include "base/work_pool.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

namespace vembra::mcp {

namespace {
constexpr size_t LONGEST_MESSAGE = 64 << 20;
constexpr size_t MOST_WORKERS = 16; // the others' requests wait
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

Session::Session(RequestHandler& handler, int input, int output, std::chrono::milliseconds patience)
    : m_handler(handler)
    , m_input(input)
    , m_output(output)
    , m_patience(patience)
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
    m_all_answered.wait(lock, [&] { return m_workers == 0; });
    return outcome;
}

void Session::take(std::string_view line)
{
    line = text::trim(line);
    if (line.empty())
        return;
    Answer parsed = parse_message(line);
    if (!parsed) {
        send_error(nullptr, std::move(parsed.error()));
        return;
    }
    Json& message = *parsed;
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
        initialize(id, request.params);
        return;
    }
    enqueue({id, std::move(request)});
}

void Session::initialize(Json id, Json const& params)
{
    Json const requested = member(params, "protocolVersion", nullptr);
    m_agreed_version = agreed_version(requested.is_string() ? requested.get<std::string>() : "");
    Json description = server_description();
    description["protocolVersion"] = m_agreed_version;
    send({{"jsonrpc", "2.0"}, {"id", std::move(id)}, {"result", std::move(description)}});
}

void Session::take_notification(std::string const& method, Json const& params)
{
    if (method != "notifications/cancelled")
        return;
    std::lock_guard lock(m_lock);
    if (auto found = m_open.find(member(params, "requestId", nullptr)); found != m_open.end())
        found->second.request_stop();
}

// Adds what the session knows of the client, and refuses requests whose metadata doesn't fit the protocol.
std::optional<ProtocolError> Session::complete(Request& request) const
{
    request.version = m_agreed_version;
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

void Session::enqueue(Question question)
{
    {
        std::unique_lock lock(m_lock);
        auto const [place, is_new] = m_open.try_emplace(question.id);
        if (!is_new) {
            lock.unlock();
            send_error(question.id, {error_code::INVALID_REQUEST, "A request with this id is still running"});
            return;
        }
        question.request.cancelled = place->second.get_token();
        m_waiting.push_back(std::move(question));
        if (m_workers == MOST_WORKERS)
            return;
        ++m_workers;
    }
    WorkPool::shared().post([this] { answer_questions(); });
}

void Session::answer_questions()
{
    std::unique_lock lock(m_lock);
    while (!m_waiting.empty()) {
        Question question = std::move(m_waiting.front());
        m_waiting.pop_front();
        lock.unlock();
        answer(question);
        lock.lock();
    }
    --m_workers;
    m_all_answered.notify_all();
}

void Session::answer(Question& question)
{
    auto& [id, request] = question;
    // Nobody waits for the answer to a request that was cancelled, or for any once the client is gone.
    auto const is_awaited = [&] { return !request.cancelled.stop_requested() && !m_output_gone; };
    std::optional<Answer> result;
    if (is_awaited())
        result = ask_handler(request);
    {
        // Before the answer goes out, because the client may then use the id again.
        std::lock_guard lock(m_lock);
        m_open.erase(id);
    }
    if (!result || !is_awaited())
        return;
    if (*result) {
        if (request.is_stateless())
            mark_complete(**result, request.method);
        send({{"jsonrpc", "2.0"}, {"id", std::move(id)}, {"result", std::move(**result)}});
        return;
    }
    ProtocolError& error = result->error();
    if (request.is_stateless() && error.code == error_code::RESOURCE_NOT_FOUND)
        error.code = error_code::INVALID_PARAMS;
    send_error(std::move(id), std::move(error));
}

Answer Session::ask_handler(Request const& request)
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
        // The thread must not get stuck in a write, and an output that is ready takes a piece of this size at once.
        size_t const piece = std::min<size_t>(line.size() - done, PIPE_BUF);
        ssize_t const count = client_takes_more() ? write(m_output, line.data() + done, piece) : 0;
        if (count > 0)
            done += size_t(count);
        else if (count == 0 || errno != EINTR)
            m_output_gone = true; // the client went away; its last requests end unheard
    }
}

bool Session::client_takes_more() const
{
    pollfd ends[] = {{m_output, POLLOUT, 0}, {m_input, POLLRDHUP, 0}};
    pollfd& output = ends[0];
    while (poll(ends, 2, -1) < 0 && errno == EINTR) { }
    if (!output.revents) // the client has closed its end
        while (poll(&output, 1, int(m_patience.count())) < 0 && errno == EINTR) { }
    return output.revents;
}

} // namespace vembra::mcp
