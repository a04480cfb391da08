#include "mcp/protocol/session.h"

#include "base/log.h"
#include "base/secret_bytes.h"
#include "base/text.h"
#include "base/work_pool.h"
#include "crypto/hash.h"

#include <fmt/format.h>

namespace vembra::mcp {

namespace {
constexpr size_t MOST_WORKERS = 16; // the others' requests wait
constexpr std::string_view VERSION_KEY = "io.modelcontextprotocol/protocolVersion";
constexpr std::string_view CAPABILITIES_KEY = "io.modelcontextprotocol/clientCapabilities";
constexpr std::string_view CLIENT_KEY = "io.modelcontextprotocol/clientInfo";

std::string name_of_client(Json const& info)
{
    std::string name;
    for (char const* const part : {"name", "version"}) {
        if (Json const value = member(info, part); value.is_string())
            name += (name.empty() ? "" : " ") + value.get<std::string>();
    }
    return name;
}

// Nobody can name a question that this program hasn't asked, nor say yes to one and mean another.
std::string name_of_question(Json const& question)
{
    static SecretBytes const key = SecretBytes::random(32);
    return hex_encode(crypto::Blake3::keyed(key.view())
                          .update(question.dump(-1, ' ', false, Json::error_handler_t::replace))
                          .finish());
}

Json response(Json id, Request const& request, Answer answer)
{
    if (answer) {
        if (request.is_stateless())
            mark_complete(*answer, request.method);
        return {{"jsonrpc", "2.0"}, {"id", std::move(id)}, {"result", std::move(*answer)}};
    }
    ProtocolError& error = answer.error();
    if (request.is_stateless() && error.code == error_code::RESOURCE_NOT_FOUND)
        error.code = error_code::INVALID_PARAMS;
    return error_response(std::move(id), std::move(error));
}

Refusal refuse(std::string message)
{
    return Refusal(ProtocolError {error_code::INTERNAL, std::move(message)});
}
} // namespace

Session::Session(RequestHandler& handler, std::string_view version)
    : m_handler(handler)
    , m_stands_alone(version >= STATELESS_VERSION)
    , m_agreed_version(version)
{
}

Session::~Session()
{
    end();
    finish();
}

void Session::finish()
{
    std::unique_lock lock(m_lock);
    m_finished = true;
    stop_asking([](Task const&) { return true; });
    m_idle.wait(lock, [&] { return m_workers == 0; });
}

void Session::wait()
{
    std::unique_lock lock(m_lock);
    m_idle.wait(lock, [&] { return m_open.empty() && m_workers == 0; });
}

void Session::end()
{
    std::lock_guard lock(m_lock);
    for (auto& [id, request] : m_open)
        request.request_stop();
    stop_asking([](Task const&) { return true; });
}

void Session::take(std::string_view text, std::shared_ptr<Outlet> outlet)
{
    text = text::trim(text);
    if (text.empty())
        return;
    Answer parsed = parse_message(text);
    if (!parsed) {
        outlet->refuse(error_response(nullptr, std::move(parsed.error())));
        return;
    }
    Json& message = *parsed;
    if (!message.is_array()) {
        take_message(std::move(message), outlet);
        return;
    }
    // A batch, which one of the protocol's versions allows; its answers come one by one, as they are ready.
    if (message.empty())
        outlet->refuse(error_response(nullptr, {error_code::INVALID_REQUEST, "Invalid request"}));
    for (Json& part : message)
        take_message(std::move(part), outlet);
}

void Session::take_message(Json message, std::shared_ptr<Outlet> const& outlet)
{
    Json const method = member(message, "method");
    if (method.is_null() && (message.contains("result") || message.contains("error"))) {
        take_reply(message);
        return;
    }
    bool const has_id = message.contains("id");
    Json const id = has_id ? message["id"] : Json();
    bool const can_be_answered = id.is_string() || id.is_number_integer();
    if (!method.is_string() || (has_id && !can_be_answered)) {
        outlet->refuse(error_response(can_be_answered ? id : Json(), {error_code::INVALID_REQUEST, "Invalid request"}));
        return;
    }
    Json params = member(message, "params", Json::object());
    if (!has_id) {
        take_notification(method, params);
        return;
    }
    if (!params.is_object()) {
        outlet->refuse(error_response(id, {error_code::INVALID_PARAMS, "The parameters must be an object"}));
        return;
    }
    // "initialize" is answered at once, so that the messages behind it find what it settles.
    if (method == "initialize" && !m_stands_alone) {
        initialize(params, id, *outlet);
        return;
    }
    Task task {id, {.method = method, .params = std::move(params)}, outlet};
    auto refusal = complete(task.request);
    if (!refusal)
        refusal = start(std::move(task));
    if (refusal)
        outlet->refuse(error_response(id, std::move(*refusal)));
}

std::optional<ProtocolError> Session::start(Task task)
{
    std::unique_lock lock(m_lock);
    auto const [place, is_new] = m_open.try_emplace(task.id);
    if (!is_new)
        return ProtocolError {error_code::INVALID_REQUEST, "A request with this id is still running"};
    task.request.cancelled = place->second.get_token();
    if (!task.request.is_stateless() || task.request.method != "subscriptions/listen") {
        enqueue(std::move(task));
        return std::nullopt;
    }
    // The client wants to hear of changes. What the server announces never changes, so this stays open in silence.
    Json const subscription = {{"io.modelcontextprotocol/subscriptionId", task.id}};
    std::shared_ptr<Outlet> const outlet = task.outlet;
    task.next = [subscription](Answer const&) -> Outcome { return Json {{"_meta", subscription}}; };
    m_asking.emplace(subscription, std::move(task));
    lock.unlock();
    outlet->send({{"jsonrpc", "2.0"}, {"method", "notifications/subscriptions/acknowledged"},
        {"params", {{"notifications", Json::object()}, {"_meta", subscription}}}});
    return std::nullopt;
}

void Session::initialize(Json const& params, Json id, Outlet& outlet)
{
    Json const requested = member(params, "protocolVersion");
    Json description = server_description();
    description["protocolVersion"] = agreed_version(requested.is_string() ? requested.get<std::string>() : "");
    {
        std::lock_guard lock(m_lock);
        m_agreed_version = description["protocolVersion"];
        m_capabilities = member(params, "capabilities", Json::object());
        m_client = name_of_client(member(params, "clientInfo"));
    }
    outlet.send({{"jsonrpc", "2.0"}, {"id", std::move(id)}, {"result", std::move(description)}});
}

void Session::take_notification(std::string const& method, Json const& params)
{
    if (method != "notifications/cancelled")
        return;
    Json const id = member(params, "requestId");
    std::lock_guard lock(m_lock);
    if (auto found = m_open.find(id); found != m_open.end())
        found->second.request_stop();
    stop_asking([&](Task const& task) { return task.id == id; });
}

void Session::take_reply(Json const& message)
{
    std::lock_guard lock(m_lock);
    auto const found = m_asking.find(member(message, "id"));
    if (found == m_asking.end())
        return; // answers a request that nobody waits for
    Task task = std::move(m_asking.extract(found).mapped());
    task.asking.reset();
    if (message.contains("result")) {
        task.reply = message["result"];
    } else {
        Json const text = member(message["error"], "message");
        task.reply = refuse(text.is_string() ? text.get<std::string>() : "The client gave no reason");
    }
    enqueue(std::move(task));
}

// Adds what the session knows of the client, and refuses requests whose metadata doesn't fit the protocol.
std::optional<ProtocolError> Session::complete(Request& request) const
{
    {
        std::lock_guard lock(m_lock);
        request.version = m_agreed_version;
        request.capabilities = m_capabilities;
        request.client = m_client;
    }
    Json const metadata = member(request.params, "_meta", Json::object());
    if (Json stated = member(metadata, CAPABILITIES_KEY); stated.is_object())
        request.capabilities = std::move(stated);
    if (std::string stated = name_of_client(member(metadata, CLIENT_KEY)); !stated.empty())
        request.client = std::move(stated);
    Json const stated = member(metadata, VERSION_KEY);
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
        else if (!member(metadata, CAPABILITIES_KEY).is_object())
            broken = CAPABILITIES_KEY;
        if (!broken.empty())
            return ProtocolError {error_code::INVALID_PARAMS,
                fmt::format("request _meta is missing or has malformed required fields: {}", broken)};
    }
    return std::nullopt;
}

void Session::enqueue(Task task)
{
    m_waiting.push_back(std::move(task));
    if (m_workers == MOST_WORKERS)
        return;
    WorkPool::shared().post([this] { work(); });
    ++m_workers;
}

void Session::work()
{
    std::unique_lock lock(m_lock);
    while (!m_waiting.empty()) {
        Task task = std::move(m_waiting.front());
        m_waiting.pop_front();
        lock.unlock();
        proceed(std::move(task));
        lock.lock();
    }
    --m_workers;
    m_idle.notify_all();
}

void Session::proceed(Task task)
{
    // Nobody waits for the answer to a request that was cancelled, or for any once the client is gone.
    auto const is_awaited = [&] { return !task.request.cancelled.stop_requested() && task.outlet->is_open(); };
    std::optional<Answer> answer;
    while (!answer && is_awaited()) {
        Outcome outcome = run(task);
        if (auto* const given = std::get_if<Answer>(&outcome))
            answer = std::move(*given);
        else if (task.request.is_stateless())
            answer = ask_by_answer(task, std::move(std::get<Inquiry>(outcome)));
        else if (ask_client(task, std::move(std::get<Inquiry>(outcome))))
            return;
    }
    {
        // Before the answer goes out, because the client may then use the id again.
        std::lock_guard lock(m_lock);
        m_open.erase(task.id);
    }
    if (task.asking && !answer) // a person may still think about it
        task.outlet->send(
            {{"jsonrpc", "2.0"}, {"method", "notifications/cancelled"}, {"params", {{"requestId", *task.asking}}}});
    if (answer && is_awaited())
        task.outlet->send(response(std::move(task.id), task.request, std::move(*answer)));
}

Outcome Session::run(Task& task)
{
    try {
        return task.next ? task.next(std::move(task.reply)) : m_handler.handle_request(task.request);
    } catch (std::exception const& error) {
        log::error("vembra_mcp", "The request {} failed: {}", task.request.method, error.what());
        return refuse("Internal error");
    }
}

// Newer clients take the question for an answer, and send the same request again with the reply to it.
std::optional<Answer> Session::ask_by_answer(Task& task, Inquiry inquiry)
{
    Json const question = {{"method", std::move(inquiry.method)}, {"params", std::move(inquiry.params)}};
    std::string const name = name_of_question(question);
    Json reply = member(member(task.request.params, "inputResponses"), name);
    if (reply.is_null())
        return Json {{"resultType", "input_required"}, {"inputRequests", {{name, question}}}};
    task.next = std::move(inquiry.next);
    task.reply = std::move(reply);
    return std::nullopt;
}

bool Session::ask_client(Task& task, Inquiry inquiry)
{
    task.next = std::move(inquiry.next);
    std::shared_ptr<Outlet> const outlet = task.outlet;
    Json message = {{"jsonrpc", "2.0"}, {"method", std::move(inquiry.method)}, {"params", std::move(inquiry.params)}};
    {
        std::lock_guard lock(m_lock);
        task.reply = refuse("The client closed the connection");
        if (m_finished || task.request.cancelled.stop_requested())
            return false;
        task.asking = ++m_last_inquiry;
        message["id"] = *task.asking;
        m_asking.emplace(message["id"], std::move(task));
    }
    outlet->send(message);
    return true;
}

// They go on as if the client had refused; those that were cancelled are given up there.
void Session::stop_asking(std::function<bool(Task const&)> const& is_meant)
{
    for (auto place = m_asking.begin(); place != m_asking.end();) {
        auto const current = place++;
        if (is_meant(current->second))
            enqueue(std::move(m_asking.extract(current).mapped()));
    }
}

} // namespace vembra::mcp
