#include "vector/model_hub.h"

#include "base/hex.h"
#include "base/text.h"
#include "base/time.h"
#include "crypto/hash.h"
#include "net/download.h"
#include "platform/files.h"
#include "vector/onnx_model.h"

#include <array>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace vembra::vector {

fs::path network_file(fs::path const& model_folder)
{
    std::error_code ignored;
    fs::path const quantized = model_folder / "model_quantized.onnx";
    return fs::is_regular_file(quantized, ignored) ? quantized : model_folder / "model.onnx";
}

bool is_installed(fs::path const& model_folder)
{
    std::error_code ignored;
    return fs::is_regular_file(network_file(model_folder), ignored)
        && fs::is_regular_file(model_folder / "tokenizer.json", ignored);
}

// Files without one are small and are checked by their length.
static Result<void> check_digest(net::HttpResponse const& response, fs::path const& file)
{
    std::string_view const named = net::named_digest(response);
    if (named.empty())
        return {};
    std::string const found = hex_encode(TRY(crypto::sha256_file(file)));
    if (!text::equals_ignoring_ascii_case(named, found))
        return fail(ErrorCode::Unreadable, fmt::format("SHA-256 mismatch: expected {}, got {}", named, found));
    return {};
}

static Result<void> fetch(net::HttpClient& client, std::string const& url, fs::path const& target, std::stop_token stop)
{
    net::HttpRequest const request {
        .url = url,
        .time_limit = {}, // a slow line may take its time, as long as something comes
        .most_bytes = uint64_t(4) << 30,
    };
    net::HttpResponse const response = TRY(net::download(client, request, target, stop));
    if (!response.is_success()) {
        bool const is_busy = response.status == 429 || response.status >= 500;
        return fail(is_busy ? ErrorCode::Network : ErrorCode::NotFound, fmt::format("HTTP {}", response.status));
    }
    return check_digest(response, target);
}

Result<void> install_model(net::HttpClient& client, std::string const& hub, HubModel const& model,
    fs::path const& models_folder, std::stop_token stop)
{
    // Two programs may want the same model at the same time: the second waits and finds it there.
    TRY(platform::create_folders(models_folder));
    std::optional<platform::FileLock> lock;
    while (!lock) {
        auto acquired = platform::FileLock::acquire(models_folder / ".download.lock", std::chrono::seconds(1));
        if (acquired)
            lock.emplace(std::move(*acquired));
        else if (acquired.error().code != ErrorCode::Busy || stop.stop_requested())
            return fail(std::move(acquired).error());
    }
    fs::path const folder = models_folder / model.name;
    if (is_installed(folder))
        return {};

    fs::path const staging = models_folder / ("." + model.name + ".part");
    std::error_code ignored;
    fs::remove_all(staging, ignored);
    TRY(platform::create_folders(staging));
    std::array<std::string, 5> const files = {
        "tokenizer.json", "config.json", "special_tokens_map.json", "tokenizer_config.json", model.onnx_file};
    for (std::string const& file : files) {
        std::string const name = file == model.onnx_file ? "model.onnx" : file;
        std::string const url = fmt::format("{}/{}/resolve/main/{}", hub, model.repository, file);
        if (auto fetched = fetch(client, url, staging / name, stop); !fetched) {
            fs::remove_all(staging, ignored);
            return fail(std::move(fetched).error().prefixed(name + ": "));
        }
    }
    std::error_code error;
    fs::remove_all(folder, ignored); // a folder that isn't a whole model
    fs::rename(staging, folder, error);
    if (error)
        return fail(ErrorCode::Io, error.message());
    return {};
}

ModelDownloads::ModelDownloads(std::shared_ptr<net::HttpClient> client, std::string hub, fs::path models_folder)
    : m_client(std::move(client))
    , m_hub(std::move(hub))
    , m_models_folder(std::move(models_folder))
{
}

void ModelDownloads::on_installed(std::function<void()> callback)
{
    std::lock_guard const lock(m_mutex);
    m_on_installed = std::move(callback);
}

void ModelDownloads::stop()
{
    on_installed({});
    m_download.stop();
}

Error ModelDownloads::request(HubModel const& model)
{
    constexpr int64_t PATIENCE_MS = 10 * MINUTE_MS;
    std::lock_guard const lock(m_mutex);
    if (auto const failed = m_failed.find(model.name);
        failed != m_failed.end() && now_ms() - failed->second.at_ms < PATIENCE_MS)
        return failed->second.error;
    m_download.start([this, model](std::stop_token stop) { run(model, stop); });
    return {ErrorCode::Busy, "the model is being downloaded"};
}

void ModelDownloads::run(HubModel const& model, std::stop_token stop)
{
    Result<void> installed = OnnxModel::load_runtime(); // without it no model is worth its download
    if (installed)
        installed = install_model(*m_client, m_hub, model, m_models_folder, stop);
    std::function<void()> callback;
    {
        std::lock_guard const lock(m_mutex);
        m_failed.erase(model.name);
        if (!installed)
            m_failed.emplace(model.name, Failed {installed.error(), now_ms()});
        else
            callback = m_on_installed;
    }
    if (callback)
        callback();
}

} // namespace vembra::vector
