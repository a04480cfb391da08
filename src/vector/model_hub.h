#pragma once

#include "base/background_job.h"
#include "net/http_client.h"

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

namespace vembra::vector {

// The files of one model on the hub, and the folder that they get here.
struct HubModel {
    std::string name;
    std::string repository;
    std::string onnx_file;
};

// Whether a folder holds a whole model. Folders get their name only when they do.
bool is_installed(std::filesystem::path const& model_folder);
std::filesystem::path network_file(std::filesystem::path const& model_folder); // the smaller one, where there are two

// Downloads a model in front of the caller. Nothing of it is seen until every file has arrived and has the digest that
// the hub names for it.
Result<void> install_model(net::HttpClient&, std::string const& hub, HubModel const&,
    std::filesystem::path const& models_folder, std::stop_token);

// Downloads models behind the caller's back, one at a time.
class ModelDownloads {
public:
    ModelDownloads(std::shared_ptr<net::HttpClient>, std::string hub, std::filesystem::path models_folder);

    // Sees to it that a missing model comes, and tells why it isn't there: Busy while it is on its way, otherwise the
    // error of the last attempt, which stands for a while before the next one is made.
    Error request(HubModel const&);
    // Called on the thread that has just installed a model.
    void on_installed(std::function<void()>);
    void wait_until_idle() { m_download.wait(); }
    void stop(); // afterwards nobody is called any more

private:
    struct Failed {
        Error error;
        int64_t at_ms;
    };
    void run(HubModel const&, std::stop_token);

    std::shared_ptr<net::HttpClient> const m_client;
    std::string const m_hub;
    std::filesystem::path const m_models_folder;

    std::mutex m_mutex;
    std::map<std::string, Failed> m_failed;
    std::function<void()> m_on_installed;
    BackgroundJob m_download;
};

} // namespace vembra::vector
