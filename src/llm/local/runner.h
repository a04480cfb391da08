#pragma once

#include "base/result.h"
#include "net/endpoints.h"

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace vembra::net {
class HttpClient;
}
namespace vembra::platform {
class SecretProtector;
}

// The program that runs model files. It is started only when it is known to be what was installed.
namespace vembra::llm {

inline constexpr std::string_view RUNNER_NAME = "llama-server";

std::filesystem::path runner_dir(); // where it is installed for this user; made when it is missing

// The one that came with the program, that was installed for this user, or that the system's own packages brought.
std::optional<std::filesystem::path> find_llama_server_binary();

// Where to get it, and the digest without which nothing is downloaded.
struct RunnerRelease {
    std::string url;
    std::string sha256;
    std::string listing {}; // where the digest is told, when none is known
};
RunnerRelease pinned_runner_archive(net::Endpoints const&);

// Finds it, unpacks the copy that came packed with the program, or downloads it.
Result<std::filesystem::path> locate_llama_server(
    net::HttpClient&, net::Endpoints const&, platform::SecretProtector&, std::stop_token = {});

Result<std::filesystem::path> download_runner_archive(net::HttpClient&, net::Endpoints const&,
    platform::SecretProtector&, std::filesystem::path const& folder, RunnerRelease const&, std::stop_token = {});

// Unpacks it beside its place, moves it there and seals what stands there then, or leaves all as it was.
Result<std::filesystem::path> install_runner(
    platform::SecretProtector&, std::filesystem::path const& archive, std::filesystem::path const& folder);

// Whether it may be started: a file that nobody has changed since it was installed, with the libraries of then and no
// others; or one that only the system's administrator can change.
Result<void> verify_runner_before_spawn(platform::SecretProtector&, std::filesystem::path const& executable);

} // namespace vembra::llm
