#include "llm/local/runner.h"

#include "base/identifiers.h"
#include "base/lists.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "llm/local/model_download.h"
#include "llm/local/runner_archive.h"
#include "net/download.h"
#include "net/url.h"
#include "platform/data_folders.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/secret_protector.h"
#include "platform/trusted_file.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <nlohmann/json.hpp>

namespace fs = std::filesystem;

namespace vembra::llm {

static constexpr std::string_view SEAL_NAME = ".llama_runner_manifest.seal";

fs::path runner_dir()
{
    std::error_code error;
    fs::path const temporary = fs::temp_directory_path(error);
    fs::path const folder = platform::local_data_folder().value_or(temporary) / "Vembra" / "bin";
    (void)platform::create_folders(folder); // whoever writes into it tells what is wrong
    return folder;
}

static bool is_file(fs::path const& path)
{
    std::error_code error;
    return fs::is_regular_file(path, error);
}

// Where things lie that came with the program.
static std::vector<fs::path> resource_folders()
{
    fs::path const program = platform::program_folder();
    if (program.empty())
        return {};
    return {program / "resources/bin", program / "resources", program / "bin", program, program / "../Resources/bin",
        program / "../Resources"};
}

std::optional<fs::path> find_llama_server_binary()
{
    std::vector<fs::path> folders = resource_folders();
    folders.push_back(runner_dir());
    for (fs::path const& folder : folders) { // one without a seal would only hide the next
        fs::path const candidate = folder / RUNNER_NAME;
        if (is_file(candidate) && (is_file(folder / SEAL_NAME) || platform::is_system_program(candidate)))
            return candidate;
    }
    for (std::string_view const folder : text::split(platform::environment("PATH"), ":")) {
        fs::path const candidate = fs::path(folder) / RUNNER_NAME;
        if (is_file(candidate) && platform::is_system_program(candidate))
            return candidate;
    }
    return std::nullopt;
}

namespace {
struct Manifest {
    std::string filename;
    std::string sha256;
    std::map<std::string, std::string> companions;
};

// The libraries and programs beside the server, with their digests.
Result<Manifest> describe(fs::path const& executable)
{
    Manifest manifest {executable.filename().string(), hex_encode(TRY(crypto::sha256_file(executable))), {}};
    std::error_code error;
    for (fs::directory_iterator entry(executable.parent_path(), error), end; !error && entry != end;
         entry.increment(error)) {
        std::string const name = entry->path().filename().string();
        if (name != manifest.filename && is_shared_library_name(name) && is_file(entry->path()))
            manifest.companions.emplace(name, hex_encode(TRY(crypto::sha256_file(entry->path()))));
    }
    if (error)
        return fail(ErrorCode::Io,
            fmt::format("Refusing to launch runner: its folder {} can't be listed: {}",
                executable.parent_path().string(), error.message()));
    return manifest;
}

Result<void> seal(platform::SecretProtector& protector, fs::path const& executable)
{
    Manifest const manifest = TRY(describe(executable));
    nlohmann::ordered_json const json = {
        {"filename", manifest.filename}, {"sha256", manifest.sha256}, {"companion_files", manifest.companions}};
    std::string const text = json.dump();
    return platform::replace_file(executable.parent_path() / SEAL_NAME, TRY(protector.protect(bytes_of(text))));
}

Result<Manifest> read_seal(platform::SecretProtector& protector, fs::path const& executable)
{
    fs::path const path = executable.parent_path() / SEAL_NAME;
    auto const sealed = TRY(platform::read_file(path));
    if (!sealed)
        return fail(ErrorCode::NotFound,
            fmt::format("Refusing to launch unverified llama-server binary ({}): sealed install manifest '{}' missing",
                executable.string(), path.string()));
    auto const opened = protector.unprotect(*sealed);
    if (!opened)
        return fail(opened.error().prefixed("Failed decrypting sealed runner manifest: "));
    try {
        auto const json = nlohmann::json::parse(text_of(opened->view()));
        return Manifest {json.at("filename"), json.at("sha256"),
            json.value("companion_files", std::map<std::string, std::string>())};
    } catch (nlohmann::json::exception const& error) {
        return fail(ErrorCode::Unreadable, fmt::format("Corrupted sealed runner manifest: {}", error.what()));
    }
}

Result<void> verify_sealed_runner_manifest(platform::SecretProtector& protector, fs::path const& executable)
{
    Manifest const sealed = TRY(read_seal(protector, executable));
    Manifest const found = TRY(describe(executable));
    auto const refuse = [](std::string message) { return fail(ErrorCode::Unreadable, std::move(message)); };
    if (sealed.filename != found.filename)
        return refuse(fmt::format("Runner filename mismatch against sealed manifest: expected '{}', got '{}'",
            sealed.filename, found.filename));
    if (sealed.sha256 != found.sha256)
        return refuse(fmt::format("Runner binary SHA-256 mismatch against sealed manifest: expected '{}', got '{}'",
            sealed.sha256, found.sha256));
    for (auto const& [name, digest] : sealed.companions) {
        auto const companion = found.companions.find(name);
        if (companion == found.companions.end())
            return refuse(fmt::format("Sealed companion library '{}' is missing from runner directory", name));
        if (companion->second != digest)
            return refuse(fmt::format("Companion library '{}' SHA-256 mismatch against sealed manifest", name));
    }
    for (auto const& [name, digest] : found.companions) {
        if (!sealed.companions.contains(name))
            return refuse(fmt::format("Refusing to launch runner: unsealed shared library '{}' found in {}", name,
                executable.parent_path().string()));
    }
    return {};
}
} // namespace

Result<void> verify_runner_before_spawn(platform::SecretProtector& protector, fs::path const& executable)
{
    std::error_code error;
    fs::path const path = fs::canonical(executable, error);
    if (error)
        return fail(
            ErrorCode::NotFound, fmt::format("Invalid llama-server path {}: {}", executable.string(), error.message()));
    if (!is_file(path) || fs::file_size(path, error) == 0 || error)
        return fail(ErrorCode::Invalid,
            fmt::format("Refusing to spawn invalid or empty llama-server binary: {}", path.string()));
    if (platform::is_system_program(path))
        return {};
    return verify_sealed_runner_manifest(protector, path);
}

Result<fs::path> install_runner(platform::SecretProtector& protector, fs::path const& archive, fs::path const& folder)
{
    TRY(platform::create_folders(folder));
    platform::FileLock const lock = TRY(platform::FileLock::acquire(folder / ".install.lock"));
    struct Staging {
        fs::path path;
        ~Staging()
        {
            std::error_code ignored;
            fs::remove_all(path, ignored);
        }
    } const staging {folder / (".staging_" + random_uuid())};
    TRY(platform::create_folders(staging.path));
    TRY(unpack_runner(archive, staging.path));
    if (!is_file(staging.path / RUNNER_NAME))
        return fail(ErrorCode::NotFound,
            fmt::format("Downloaded runner archive did not contain llama-server binary in {}", folder.string()));

    // From here on the old server is no longer the sealed one, until the new one is.
    std::error_code error;
    fs::remove(folder / SEAL_NAME, error);
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code ignored;
        if (is_shared_library_name(entry->path().filename().string()))
            fs::remove(entry->path(), ignored); // of an earlier release
    }
    for (fs::directory_iterator entry(staging.path, error), end; !error && entry != end; entry.increment(error))
        fs::rename(entry->path(), folder / entry->path().filename(), error);
    if (error)
        return fail(ErrorCode::Io,
            fmt::format("The model server can't be moved into {}: {}", folder.string(), error.message()));
    TRY(seal(protector, folder / RUNNER_NAME));
    return folder / RUNNER_NAME;
}

RunnerRelease pinned_runner_archive(net::Endpoints const& endpoints)
{
    constexpr std::string_view RELEASE = "b12211";
    constexpr std::string_view DIGEST = ""; // named by the build that is published
    return {fmt::format("{0}/ggml-org/llama.cpp/releases/download/{1}/llama-{1}-bin-ubuntu-x64.tar.gz",
                endpoints.runner_releases, RELEASE),
        std::string(DIGEST), fmt::format("{}/ggml-org/llama.cpp/releases/tags/{}", endpoints.runner_listing, RELEASE)};
}

// As the release's own listing names it; empty when it can't be had.
static std::string listed_digest(net::HttpClient& client, RunnerRelease const& release, std::stop_token stop)
{
    constexpr std::string_view KIND = "sha256:";
    auto const response = client.send(
        {.url = release.listing, .headers = {{"User-Agent", "Vembra"}}, .time_limit = std::chrono::seconds(30)}, stop);
    if (!response || !response->is_success())
        return {};
    auto const listing = nlohmann::json::parse(response->body, nullptr, false);
    auto const assets = listing.is_object() ? listing.value("assets", nlohmann::json()) : nlohmann::json();
    for (nlohmann::json const& asset : assets) {
        std::string const digest =
            asset.is_object() && asset.contains("digest") && asset["digest"].is_string() ? asset["digest"] : "";
        if (asset.is_object() && asset.value("name", nlohmann::json()) == text::file_name(release.url)
            && digest.starts_with(KIND))
            return digest.substr(KIND.size());
    }
    return {};
}

Result<fs::path> download_runner_archive(net::HttpClient& client, net::Endpoints const& endpoints,
    platform::SecretProtector& protector, fs::path const& folder, RunnerRelease const& release, std::stop_token stop)
{
    auto const url = net::parse_url(release.url);
    if (!url)
        return fail(ErrorCode::Invalid, "Invalid runner download URL: it has no scheme or host");
    if (url->scheme != "https")
        return fail(ErrorCode::Invalid, "Runner download URL must use HTTPS from the pinned release origin");
    if (!is_one_of(url->host, endpoints.runner_hosts))
        return fail(ErrorCode::Invalid,
            fmt::format("Runner download host '{}' is not on the pinned GitHub releases allowlist", url->host));
    auto const expected = hex_decode(release.sha256);
    if (!expected || expected->size() != 32)
        return fail(ErrorCode::Invalid,
            fmt::format("Refusing unverified llama-server download from '{}': expected 64-hex SHA-256 checksum is "
                        "required",
                release.url));

    TRY(platform::create_folders(folder));
    fs::path const archive = folder / fmt::format(".runner_download_{}.tar.gz", random_uuid());
    struct Remove {
        fs::path const& path;
        ~Remove()
        {
            std::error_code ignored;
            fs::remove(path, ignored);
        }
    } const removal {archive};
    auto const response = net::download(client, download_request(release.url), archive, stop);
    if (!response)
        return fail(response.error().prefixed("Failed to initiate runner binary download: "));
    if (!response->is_success())
        return fail(
            ErrorCode::Network, "Runner download failed with HTTP status: " + net::status_text(response->status));
    std::string const computed = hex_encode(TRY(crypto::sha256_file(archive)));
    if (computed != hex_encode(*expected))
        return fail(ErrorCode::Unreadable,
            fmt::format(
                "Runner archive SHA-256 checksum mismatch! Expected: {}, Computed: {}", release.sha256, computed));
    return install_runner(protector, archive, folder);
}

Result<fs::path> locate_llama_server(net::HttpClient& client, net::Endpoints const& endpoints,
    platform::SecretProtector& protector, std::stop_token stop)
{
    if (auto found = find_llama_server_binary())
        return *found;
    constexpr std::string_view PACKED[] = {
        "llama-runner.zst", "llama-runner.zip", "llama-server.zst", "llama-server.zip", "runner.zst", "runner.zip"};
    for (fs::path const& folder : resource_folders()) {
        for (std::string_view const name : PACKED) {
            if (!is_file(folder / name))
                continue;
            if (auto installed = install_runner(protector, folder / name, runner_dir()))
                return installed;
        }
    }
    RunnerRelease release = pinned_runner_archive(endpoints);
    if (release.sha256.empty())
        release.sha256 = listed_digest(client, release, stop);
    return download_runner_archive(client, endpoints, protector, runner_dir(), release, stop);
}

} // namespace vembra::llm
