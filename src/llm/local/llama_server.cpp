#include "llm/local/llama_server.h"

#include "base/hex.h"
#include "base/log.h"
#include "base/secret_bytes.h"
#include "base/text.h"
#include "base/work_pool.h"
#include "llm/local/model_files.h"
#include "llm/settings.h"
#include "net/http_client.h"
#include "platform/environment.h"
#include "platform/loopback_port.h"
#include "records/record.h"

#include <algorithm>
#include <fmt/format.h>
#include <thread>
#include <utility>

namespace fs = std::filesystem;

namespace vembra::llm {

using Clock = std::chrono::steady_clock;
static constexpr std::string_view TARGET = "vembra_core::llm";

struct LlamaServer::State {
    platform::BackgroundProcess process;
    uint16_t port;
    std::string base_url;
    fs::path model;
    fs::path program;
    size_t context_size;
};

records::RecordTable const& GgufRuntimeStatus::record()
{
    using S = GgufRuntimeStatus;
    using records::field;
    static records::RecordTable const table("GgufRuntimeStatus", "",
        {
            field(&S::is_running, "is_running"),
            field(&S::port, "port"),
            field(&S::endpoint, "endpoint"),
            field(&S::loaded_model, "loaded_model"),
            field(&S::binary_path, "binary_path"),
            field(&S::error_message, "error_message"),
        });
    return table;
}

LlamaServer::LlamaServer(
    platform::SecretProtector& protector, std::shared_ptr<net::HttpClient> client, net::Endpoints endpoints)
    : m_protector(protector)
    , m_client(std::move(client))
    , m_endpoints(std::move(endpoints))
    , m_key(hex_encode(SecretBytes::random(32).view()))
{
}

LlamaServer::~LlamaServer()
{
    stop_for_good();
}

LlamaServer::Use::Use(LlamaServer& server)
    : Use(server, std::lock_guard(server.m_mutex))
{
}
LlamaServer::Use::Use(LlamaServer& server, std::lock_guard<std::mutex> const&)
    : m_server(&server)
{
    ++server.m_users;
}
LlamaServer::Use::Use(Use&& other) noexcept
    : m_server(std::exchange(other.m_server, nullptr))
{
}
LlamaServer::Use::~Use()
{
    if (!m_server)
        return;
    std::lock_guard const lock(m_server->m_mutex);
    --m_server->m_users;
    m_server->m_last_use = Clock::now();
    m_server->m_changed.notify_all();
}

std::optional<LlamaServer::Running> LlamaServer::reuse(std::string_view model)
{
    std::lock_guard const lock(m_mutex);
    if (m_state && m_state->process.ended())
        m_state.reset();
    if (!m_state || (!model.empty() && !text::equals_ignoring_ascii_case(m_state->model.filename().string(), model)))
        return std::nullopt;
    return Running {m_state->base_url, m_state->model.filename(), m_state->context_size, Use(*this, lock)};
}

static Result<fs::path> find_model(std::string_view wanted)
{
    auto const models = list_local_gguf_models();
    if (wanted.empty() && models.empty())
        return fail(ErrorCode::NotFound,
            fmt::format("No GGUF neural model found in {}. Please download {} from the model catalog.",
                models_dir().string(), DEFAULT_MODEL_FILE));
    std::string const name = TRY(validate_target_filename(wanted.empty() ? models.front().filename : wanted));
    auto const found = std::ranges::find_if(
        models, [&](GgufModelInfo const& model) { return text::equals_ignoring_ascii_case(model.filename, name); });
    if (found == models.end())
        return fail(ErrorCode::NotFound, fmt::format("Model file not found: {}", (models_dir() / name).string()));
    return fs::path(found->path);
}

Result<LlamaServer::Running> LlamaServer::ensure(std::string_view wanted, Install install, std::stop_token caller)
{
    std::stop_source either;
    std::stop_callback const by_caller(caller, [&] { either.request_stop(); });
    std::stop_callback const by_program(m_stop.get_token(), [&] { either.request_stop(); });
    std::stop_token const stop = either.get_token();

    std::unique_lock starting(m_starting, std::defer_lock);
    while (!starting.try_lock_for(std::chrono::milliseconds(100))) {
        if (stop.stop_requested())
            return fail(ErrorCode::Cancelled, "The start of the model server was cancelled");
    }
    wanted = text::trim(wanted);
    if (auto running = reuse(wanted))
        return std::move(*running);
    fs::path const model = TRY(find_model(wanted));
    auto program = find_llama_server_binary();
    if (!program && install == Install::Never)
        return fail(ErrorCode::NotFound, "the program's own model server isn't installed");
    if (!program) {
        auto installed = locate_llama_server(*m_client, m_endpoints, m_protector, stop);
        if (!installed)
            return fail(installed.error().prefixed("The model server isn't installed, and it couldn't be fetched: "));
        program = *installed;
    }

    std::error_code error;
    SystemHardwareProfile const machine = system_hardware_profile();
    LlamaSizing const sizing = size_llama_server(machine, fs::file_size(model, error));
    TRY(stop_other_model(stop));
    auto launched = launch(*program, model, sizing, stop);
    if (!launched && sizing.gpu_layers != "0" && launched.error().code != ErrorCode::Cancelled) {
        log::warn(TARGET,
            "GPU-accelerated llama-server startup failed; retrying with CPU fallback (--n-gpu-layers 0): {}",
            launched.error().message);
        launched = launch(*program, model, size_for_cpu(machine), stop);
    }
    if (!launched) {
        std::lock_guard const lock(m_mutex);
        m_error = launched.error().message;
        return fail(launched.error());
    }
    if (auto running = reuse({}))
        return std::move(*running);
    return fail("The model server ended right after its start");
}

// Two models may not fit into memory. An answer that the old one is writing comes to its end first.
Result<void> LlamaServer::stop_other_model(std::stop_token const& stop)
{
    std::unique_ptr<State> ended;
    std::unique_lock lock(m_mutex);
    if (!m_changed.wait(lock, stop, [&] { return m_users == 0 || !m_state; }))
        return fail(ErrorCode::Cancelled, "The start of the model server was cancelled");
    ended.swap(m_state);
    return {};
}

static std::vector<std::string> arguments_for(fs::path const& model, uint16_t port, LlamaSizing const& sizing)
{
    std::vector<std::string> arguments = {"-m", model.string(), "--host", "127.0.0.1", "--port", std::to_string(port),
        "-c", std::to_string(sizing.context_size), "--parallel", "1", "--cache-reuse", "256", "--cache-ram", "0",
        "--no-cache-idle-slots", "--ctx-checkpoints", "0", "--threads", std::to_string(sizing.threads),
        "--threads-batch", std::to_string(sizing.batch_threads), "-b", std::to_string(sizing.batch), "-ub",
        std::to_string(sizing.micro_batch), "--n-gpu-layers", sizing.gpu_layers, "--log-disable"};
    if (sizing.gpu_layers != "0")
        arguments.insert(arguments.end(), {"--load-mode", "none"});
    if (sizing.flash_attention)
        arguments.insert(arguments.end(), {"--flash-attn", "on", "-ctk", "q8_0", "-ctv", "q8_0"});
    return arguments;
}

Result<void> LlamaServer::launch(
    fs::path const& program, fs::path const& model, LlamaSizing const& sizing, std::stop_token const& stop)
{
    uint16_t const port = TRY(platform::free_loopback_port());
    TRY(verify_runner_before_spawn(m_protector, program));
    auto process =
        platform::BackgroundProcess::start(program, arguments_for(model, port, sizing), {"LLAMA_API_KEY=" + m_key});
    if (!process)
        return fail(process.error().prefixed("Failed to spawn llama-server: "));
    auto state = std::make_unique<State>(State {
        std::move(*process), port, fmt::format("http://127.0.0.1:{}", port), model, program, sizing.context_size});
    state = TRY(wait_until_ready(std::move(state), stop));
    std::lock_guard const lock(m_mutex);
    m_state = std::move(state);
    m_error.clear();
    m_last_use = Clock::now();
    if (!m_idle_watch.joinable())
        m_idle_watch = std::jthread([this](std::stop_token end) { watch_for_idleness(end); });
    m_changed.notify_all();
    return {};
}

Result<std::unique_ptr<LlamaServer::State>> LlamaServer::wait_until_ready(
    std::unique_ptr<State> state, std::stop_token const& stop)
{
    constexpr auto PATIENCE = std::chrono::seconds(30);
    constexpr auto PROBE = std::chrono::milliseconds(500), PAUSE = std::chrono::milliseconds(50);
    for (auto const deadline = Clock::now() + PATIENCE; Clock::now() < deadline;) {
        if (auto const ending = state->process.ended())
            return fail(fmt::format(
                "Inference runner exited prematurely ({}) while loading {}.", *ending, state->model.string()));
        auto const answer = m_client->send({.url = state->base_url + "/health", .time_limit = PROBE}, stop);
        if (answer && platform::owner_of_port(state->port) != platform::PortOwner::User)
            return fail(fmt::format("Another user's program has taken port {}", state->port));
        if (answer && answer->is_success())
            return state;
        if (stop.stop_requested())
            return fail(ErrorCode::Cancelled, "The start of the model server was cancelled");
        std::this_thread::sleep_for(PAUSE);
    }
    return fail(fmt::format(
        "Inference runner failed to become healthy at {} within {} seconds.", state->base_url, PATIENCE.count()));
}

GgufRuntimeStatus LlamaServer::status() const
{
    std::lock_guard const lock(m_mutex);
    GgufRuntimeStatus status;
    if (!m_error.empty())
        status.error_message = m_error;
    if (!m_state || m_state->process.ended())
        return status;
    status.is_running = true;
    status.port = m_state->port;
    status.endpoint = m_state->base_url;
    status.loaded_model = m_state->model.filename();
    status.binary_path = m_state->program;
    return status;
}

std::optional<size_t> LlamaServer::context_size() const
{
    std::lock_guard const lock(m_mutex);
    return m_state ? std::optional(m_state->context_size) : std::nullopt;
}

void LlamaServer::stop()
{
    std::unique_lock const starting(m_starting); // or what is just being started would go on
    std::unique_ptr<State> ended; // after the lock is free: it waits for the process
    std::lock_guard const lock(m_mutex);
    ended.swap(m_state);
    m_error.clear();
}

void LlamaServer::stop_for_good()
{
    m_stop.request_stop(); // whoever is starting one gives up
    stop();
}

void LlamaServer::watch_for_idleness(std::stop_token stop)
{
    name_thread("model-idle");
    auto const wanted = text::number<uint64_t>(platform::environment("VEMBRA_GGUF_IDLE_EVICT_SECS"));
    std::chrono::seconds const limit(wanted.value_or(300));
    if (limit.count() == 0)
        return;
    auto const is_idle = [&] { return m_state && m_users == 0 && Clock::now() - m_last_use >= limit; };
    std::unique_lock lock(m_mutex);
    while (m_changed.wait(lock, stop, [&] { return m_state != nullptr; })) {
        if (!m_changed.wait_for(lock, stop, std::min(limit, std::chrono::seconds(15)), is_idle))
            continue;
        std::unique_ptr<State> ended = std::move(m_state);
        log::info(TARGET, "Evicted idle local GGUF llama-server runtime to reclaim memory");
        lock.unlock();
        ended.reset();
        lock.lock();
    }
}

} // namespace vembra::llm
