#pragma once

#include "llm/local/model_presets.h"
#include "net/http_client.h"

#include <functional>
#include <stop_token>

namespace vembra::llm {

net::HttpRequest download_request(std::string url); // of a large file, as it lies there

// How far a download is, as the user interface hears it.
struct GgufDownloadProgress {
    std::string filename;
    uint64_t downloaded_bytes = 0;
    std::optional<uint64_t> total_bytes;
    float percentage = 0; // 0 to 100
    float percent = 0; // the same
    float progress_fraction = 0; // 0 to 1

    GgufDownloadProgress() = default;
    GgufDownloadProgress(std::string filename, uint64_t downloaded, std::optional<uint64_t> total, double percentage);
    static records::RecordTable const& record();
};
using OnProgress = std::function<void(GgufDownloadProgress const&)>;

// Only https, and only from the model hub or the mirror that VEMBRA_GGUF_MIRROR_PREFIX names.
Result<void> validate_gguf_download_url(std::string_view url, net::Endpoints const&);

struct GgufDownload {
    std::string url;
    std::string filename;
    std::optional<std::string> sha256; // that of the preset when none is given, or else that which the hub names
};

// Downloads a model file into the models folder and gives its path. It gets its name only once it is whole and has the
// expected digest. ErrorCode::Busy while the same file is on its way already.
Result<std::string> download_gguf_model_file(net::HttpClient&, net::Endpoints const&, ModelCatalogue const&,
    GgufDownload const&, OnProgress const& = {}, std::stop_token = {});

} // namespace vembra::llm
